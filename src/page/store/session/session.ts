import { type Signal, signal } from "@preact/signals";
import type {
  PermissionRequest,
  QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { RuleOffer } from "../../../shared/permissions/rule-offer.ts";
import type { TurnStatus } from "../../../shared/protocol/agent-events.ts";
import type { Chapter } from "../../../shared/sessions/chapters.ts";
import type { TranscriptHit } from "../../../shared/sessions/session-search.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { PlanStep } from "../../../shared/todo-plan/todo-plan.ts";
import { joinWritings, NOTHING_WRITTEN, type Writing } from "../writing/writing.ts";
import type { Arrival } from "./join-history.ts";
import type { Item, TextItem, Turn } from "./turn.ts";

export type Card =
  | { kind: "permission"; request: PermissionRequest; offer?: RuleOffer }
  | { kind: "question"; request: QuestionRequest };

/** Files that are on their way to the host, which keeps them for the agent. */
interface Attaching {
  names: readonly string[];
  /** False when one of them could not be taken. */
  done: Promise<boolean>;
}

/** A turn, and how far below the upper edge it begins. */
interface ReadingPlace {
  turn: Turn;
  offset: number;
}

/** A place in a conversation that holds what is searched. */
export interface Found {
  turn: Turn;
  /** Absent: the request itself. */
  item?: Item;
  /** Which of the places in this text. */
  nth: number;
}

/**
 * One conversation, the same object from its first draft on: the host names the session only after it has started,
 * and events that still come under the old key belong here too.
 */
export interface Session {
  readonly draftId: string;
  readonly id: Signal<string | null>;
  /** "" is no project: the host makes a folder for the session. */
  readonly folder: Signal<string>;
  readonly turns: Signal<readonly Turn[]>;
  readonly history: Signal<"unread" | "reading" | "read" | "unavailable">;
  /** Why it could not be read, if the host said so. */
  readonly historyProblem: Signal<string>;
  readonly status: Signal<TurnStatus>;
  readonly startedAt: Signal<number | null>;
  readonly compacting: Signal<boolean>;
  readonly cards: Signal<readonly Card[]>;
  readonly plan: Signal<readonly PlanStep[]>;
  readonly usage: Signal<TokenUsage | null>;
  /** Delegated work by its id. */
  readonly runs: Signal<ReadonlyMap<string, SubagentRun>>;
  readonly marks: Signal<readonly Chapter[]>;
  /** Why the last thing asked for did not happen, when no turn can tell it. */
  readonly problem: Signal<string | null>;

  /** The end of the conversation stays in sight: until the person scrolls up, and again when they send something. */
  readonly atEnd: Signal<boolean>;
  /** Where else they were reading when they went elsewhere. */
  readingPlace?: ReadingPlace;

  /** The document beside the conversation, from the folder on or absolute. */
  readonly document: Signal<string | null>;

  /** What is searched in the conversation; `hit` is where a search in all sessions found it. */
  readonly search: Signal<{ query: string; hit?: TranscriptHit } | null>;
  /** The place of it that is shown. */
  readonly found: Signal<Found | null>;

  readonly writing: Signal<Writing>;
  readonly attaching: Signal<readonly Attaching[]>;
  /** Written while a turn ran, to be sent when it ends. */
  readonly followUps: Signal<readonly Writing[]>;
  /** Written into the running turn, until its agent has it: that can take as long as a subagent works before. */
  readonly delivering: Signal<readonly Writing[]>;
  readonly mode: Signal<AgentMode>;
  /** Absent: as the settings say. */
  readonly permissionMode: Signal<PermissionMode | undefined>;
  /** The model chosen for a session that does not exist yet. */
  readonly model: Signal<string | undefined>;

  /** How the running turn was started. Unknown when the page was loaded in its middle. */
  runsWith?: { mode: AgentMode; permissionMode: PermissionMode };
  /** A rewind is on its way: the host lists the session under a name that the page does not know yet. */
  isRewinding?: boolean;
  /** What events brought since the running turn began. */
  arrived: Arrival[];
  /** Texts that still grow, by the part they are. */
  readonly parts: Map<string, TextItem>;
}

export function newSession(draftId: string, id: string | null, folder: string): Session {
  return {
    draftId,
    id: signal(id),
    folder: signal(folder),
    turns: signal([]),
    history: signal(id ? "unread" : "read"),
    historyProblem: signal(""),
    status: signal("idle"),
    startedAt: signal(null),
    compacting: signal(false),
    cards: signal([]),
    plan: signal([]),
    usage: signal(null),
    runs: signal(new Map()),
    marks: signal([]),
    problem: signal(null),
    atEnd: signal(true),
    document: signal(null),
    search: signal(null),
    found: signal(null),
    writing: signal(NOTHING_WRITTEN),
    attaching: signal([]),
    followUps: signal([]),
    delivering: signal([]),
    mode: signal("build"),
    permissionMode: signal(undefined),
    model: signal(undefined),
    arrived: [],
    parts: new Map(),
  };
}

/** A text that was not sent: back into the console, before what has been written there since. */
export function giveBack(session: Session, writing: Writing): void {
  session.writing.value = joinWritings([writing, session.writing.peek()]);
}

/** The number that the next request gets. */
export function nextTurnIndex(session: Session): number {
  return (session.turns.peek().findLast((turn) => turn.request)?.request?.turnIndex ?? -1) + 1;
}
