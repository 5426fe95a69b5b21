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
  /** Passes on the answer to a "host" question; without answers it was refused. Throws when the answers don't fit. */
  respond?(answers?: QuestionAnswers): void;
}

export interface PermissionAsk {
  request: PermissionRequest;
  method: "confirm" | "select";
  /** Absent when the card belongs to an app's view and not to a turn. */
  turnId?: string;
  /** The child's own options of a "select" that mean yes and no. */
  approveValue?: string;
  denyValue?: string;
  /** What the answer is logged under. */
  rule?: { pattern: PermissionPattern; repoRoot: string };
  offer?: RuleOffer;
  /** Passes on the answer to an action of the host; other requests are answered by a frame to the child. */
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
