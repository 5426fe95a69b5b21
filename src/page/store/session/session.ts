import { type Signal, signal } from "@preact/signals";
import type {
  PermissionRequest,
  QuestionRequest,
} from "../../../shared/interactions/interaction-requests.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { RuleOffer } from "../../../shared/permissions/rule-offer.ts";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type { TurnStatus } from "../../../shared/protocol/agent-events.ts";
import type { Chapter } from "../../../shared/sessions/chapters.ts";
import type { TranscriptHit } from "../../../shared/sessions/session-search.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { PlanStep } from "../../../shared/todo-plan/todo-plan.ts";
import type { Choices } from "../kept/kept-drafts.ts";
import { hasContent, joinWritings, NOTHING_WRITTEN, type Writing } from "../writing/writing.ts";
import { Growing } from "./growing.ts";
import { nothingShown, type Shown } from "./items.ts";
import type { Arrival } from "./join-history.ts";
import type { Item, TextItem, Turn } from "./turn.ts";

export type Card =
  | { kind: "permission"; request: PermissionRequest; offer?: RuleOffer }
  | { kind: "question"; request: QuestionRequest };

/** Files being sent to the host, which stores them for the agent. */
interface Attaching {
  names: readonly string[];
  /** False when one of them could not be added. */
  done: Promise<boolean>;
}

/** A turn, and its distance from the upper edge. */
interface ReadingPlace {
  turn: Turn;
  offset: number;
}

/** A match of a search in a conversation. */
export interface Found {
  turn: Turn;
  /** Absent for the request itself. */
  item?: Item;
  /** The number of the match in this text. */
  nth: number;
}

/**
 * A conversation, which is the same object from its first draft on: the host gives the session an id only after the
 * start, and events with the old id may still arrive.
 */
export interface Session {
  draftId: string;
  readonly id: Signal<string | null>;
  /** "" without a project: the host then creates a folder. */
  readonly folder: Signal<string>;
  /** Whether the folder of a new session is decided. Until then, one is suggested. */
  isPlaced: boolean;
  readonly turns: Signal<readonly Turn[]>;
  readonly history: Signal<"unread" | "reading" | "read" | "unavailable">;
  /** The host's reason why the history could not be read. */
  readonly historyProblem: Signal<string>;
  readonly status: Signal<TurnStatus>;
  readonly startedAt: Signal<number | null>;
  /** The number of runs that the page has seen begin. */
  begunRuns: number;
  readonly compacting: Signal<boolean>;
  readonly cards: Signal<readonly Card[]>;
  readonly plan: Signal<readonly PlanStep[]>;
  readonly usage: Signal<TokenUsage | null>;
  /** Runs of subagents by id. */
  readonly runs: Growing<ReadonlyMap<string, SubagentRun>, SubagentRun>;
  readonly marks: Signal<readonly Chapter[]>;
  /** Why the last action failed, if no turn shows it. */
  readonly problem: Signal<string | null>;

  /**
   * Whether the view follows the end of the conversation: until the person scrolls up, and again after sending
   * something.
   */
  readonly atEnd: Signal<boolean>;
  /** The scroll position when the person left the session, if not at the end. */
  readingPlace?: ReadingPlace;

  /** The document shown beside the conversation, with an absolute path or one inside the folder. */
  readonly document: Signal<string | null>;

  /** The text searched in the conversation; `hit` is the match found by a search in all sessions. */
  readonly search: Signal<{ query: string; hit?: TranscriptHit } | null>;
  /** The match that is shown. */
  readonly found: Signal<Found | null>;

  readonly writing: Signal<Writing>;
  /** When an earlier page stored the text; until the history tells whether it was sent. */
  writtenAt?: number;
  /** The requests that the host has given back, by number and text; it repeats them for a while. */
  readonly returned: Set<string>;
  /** The request being sent to the host. Stored like unsent text, so that it survives if the window closes before. */
  readonly sent: Signal<Writing | null>;
  readonly attaching: Signal<readonly Attaching[]>;
  /** Messages written during a turn, to be sent after it. */
  readonly followUps: Signal<readonly Writing[]>;
  /** Messages for the running turn that the agent has not read yet, which can take as long as a subagent's work. */
  readonly delivering: Signal<readonly Writing[]>;
  readonly mode: Signal<AgentMode>;
  /** Undefined for the mode in the settings. */
  readonly permissionMode: Signal<PermissionMode | undefined>;
  /** The model chosen for a new session. */
  readonly model: Signal<string | undefined>;
  /** What else was chosen for the first request, by the area that offers it; checked there. */
  readonly choices: Signal<Choices>;

  /** The modes of the running turn; unknown when the page was loaded during it. */
  runsWith?: { mode: AgentMode; permissionMode: PermissionMode };
  /** The modes that the person has chosen and the host doesn't have yet: it tells earlier ones. */
  readonly unstoredModes: Signal<{ mode?: AgentMode; permissionMode?: PermissionMode }>;
  /**
   * The person has gone back to an earlier request, and the session is listed under a new id that the page does not
   * know yet.
   */
  isRewinding?: boolean;
  /** Turns and items added by events since the running turn began. */
  arrived: Arrival[];
  /** Texts that are still growing, by part id. */
  readonly parts: Map<string, TextItem>;
  readonly shown: Shown;
}

const byId = (runs: Iterable<SubagentRun>): ReadonlyMap<string, SubagentRun> =>
  new Map(Array.from(runs, (run) => [run.id, run]));

export function newSession(draftId: string, id: string | null, folder: string): Session {
  return {
    draftId,
    id: signal(id),
    folder: signal(folder),
    isPlaced: false,
    turns: signal([]),
    history: signal(id ? "unread" : "read"),
    historyProblem: signal(""),
    status: signal("idle"),
    startedAt: signal(null),
    begunRuns: 0,
    compacting: signal(false),
    cards: signal([]),
    plan: signal([]),
    usage: signal(null),
    runs: new Growing(byId([]), (all, told) => byId([...all.values(), ...told])),
    marks: signal([]),
    problem: signal(null),
    atEnd: signal(true),
    document: signal(null),
    search: signal(null),
    found: signal(null),
    writing: signal(NOTHING_WRITTEN),
    returned: new Set(),
    sent: signal(null),
    attaching: signal([]),
    followUps: signal([]),
    delivering: signal([]),
    mode: signal("build"),
    permissionMode: signal(undefined),
    model: signal(undefined),
    choices: signal({}),
    unstoredModes: signal({}),
    arrived: [],
    parts: new Map(),
    shown: nothingShown(),
  };
}

/** Keeps what an area lets the person choose with the unsent text; undefined when nothing is chosen. */
export function keepChoice(session: Session, area: string, chosen: object | undefined): void {
  const { [area]: _, ...others } = session.choices.peek();
  session.choices.value = chosen ? { ...others, [area]: chosen } : others;
}

/** The mode of the next request, as the menu shows it. */
export const nextMode = ({ mode, writing }: Session): AgentMode => writing.value.mode ?? mode.value;

/** Returns an unsent text to the console, before anything written there meanwhile. */
export function giveBack(session: Session, writing: Writing): void {
  session.writing.value = joinWritings([writing, session.writing.peek()]);
}

/** Takes a text out of the console that was sent: the page before had ended without noting that. */
export function takeOut(session: Session, sent: Writing): void {
  const { text, attachments, ...others } = session.writing.peek();
  const [written, gone] = [text.trim(), sent.text.trim()];
  // The text may have been stored before it was finished.
  const left = gone.startsWith(written)
    ? ""
    : `\n\n${written}\n\n`.replace(`\n\n${gone}\n\n`, () => "\n\n").trim();
  const isSent = ({ path }: AttachmentReference) => sent.attachments.some((other) => other.path === path);
  const writing = {
    ...others,
    text: left === written ? text : left,
    attachments: attachments.filter((attachment) => !isSent(attachment)),
  };
  const isLeft = hasContent(writing);
  session.writing.value = isLeft ? writing : NOTHING_WRITTEN;
  if (session.id.peek() !== null || isLeft) return;
  // The next new session is not for what this one was.
  session.isPlaced = false;
  session.mode.value = "build";
  session.model.value = undefined;
  session.choices.value = {};
}

/** Changes when a run of the agent begins, ends or is undone: all of these change the session's files. */
export const filesAsOf = ({ status, turns }: Session): string =>
  [status.value, ...turns.value.map((turn) => turn.isUndone.value)].join(" ");

/** The number of the next request. */
export function nextTurnIndex(session: Session): number {
  return (session.turns.peek().findLast((turn) => turn.request)?.request?.turnIndex ?? -1) + 1;
}
