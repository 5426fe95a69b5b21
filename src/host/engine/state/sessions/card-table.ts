import type {
  PermissionRequest,
  QuestionAnswers,
  QuestionRequest,
} from "../../../../shared/interactions/interaction-requests.ts";
import { INTERACTION_LIMITS } from "../../../../shared/interactions/interaction-requests.ts";
import type { RuleOffer } from "../../../../shared/permissions/rule-offer.ts";
import type { PermissionPattern } from "../../../permissions/patterns/permission-pattern.ts";

export interface QuestionAsk {
  /** "host": a question of the host's own tool, answered here and not by a frame. */
  method: "select" | "confirm" | "input" | "host";
  request: QuestionRequest;
  turnId: string;
  /** Of a "host" question; without answers it was refused. Throws when the answers don't fit. */
  respond?(answers?: QuestionAnswers): void;
}

export interface PermissionAsk {
  request: PermissionRequest;
  method: "confirm" | "select";
  /** Absent when the card belongs to an app's view and not to a turn. */
  turnId?: string;
  /** The options of a "select", as the child offered them, that mean yes and no. */
  approveValue?: string;
  denyValue?: string;
  /** What an answer is journaled against. */
  rule?: { pattern: PermissionPattern; repoRoot: string };
  offer?: RuleOffer;
  /** Of an action of the host's own; the child's asks are answered by a frame. */
  respond?(approved: boolean): void;
  lifetime?: "view";
}

/** The open cards of one session, in the order they were opened. */
export class CardTable {
  readonly questions = new Map<string, QuestionAsk>();
  readonly permissions = new Map<string, PermissionAsk>();

  get full(): boolean {
    return this.questions.size + this.permissions.size >= INTERACTION_LIMITS.pendingRequestCount;
  }

  get empty(): boolean {
    return this.questions.size + this.permissions.size === 0;
  }

  clear(): void {
    this.questions.clear();
    this.permissions.clear();
  }
}
