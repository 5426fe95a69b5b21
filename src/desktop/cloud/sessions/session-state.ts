import { ToldElsewhere } from "../../../host/runners/told-elsewhere.ts";
import { isRegistryId, type SessionRegistryEntry } from "../../../host/sessions/registry-entry.ts";
import { getEntry, saveRegistry } from "../../../host/sessions/registry-store.ts";
import { Pace } from "../../../host/streams/pace.ts";
import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import type { AgentEvent } from "../../../shared/protocol/agent-events.ts";
import { asString } from "../../../shared/text/json-values.ts";

/** Where a session's record keeps the id of its conversation; only a hint, since the service may have lost it. */
const CONVERSATION_KEY = "vorqCloudInnerSession";
/** Where the record says that the agent was at work when this program last heard of it. */
const AT_WORK_KEY = "vorqCloudAtWork";

/** A turn that this program started. */
export interface TurnRun {
  cancelled: boolean;
  model?: string;
  /** The agent has the prompt: only from then on can an end be this turn's. */
  isHandedOver?: true;
  /** The agent was seen at work on it: the next end is this turn's. */
  isUnderWay?: true;
  /** A possible end that came before the agent had the prompt. */
  doubt?: EndDoubt;
  /** The run that this one replaced; needed only until the agent has the prompt. */
  earlier?: TurnRun | undefined;
}

/** Why a turn may have ended: the agent said so (`isTold`), or the stream was interrupted. */
export interface EndDoubt {
  isTold: boolean;
  failure?: unknown;
}

/** What is known of one conversation of the agent; another conversation begins with a new one. */
interface ConversationView {
  /** The text of each part as it was shown. */
  readonly texts: Map<string, string>;
  /** Parts that still grow. */
  readonly open: Set<string>;
  /** The person's messages. */
  readonly requests: Set<string>;
  readonly callsStarted: Set<string>;
  readonly callsEnded: Set<string>;
  /** Messages of which nothing is left to be shown. */
  readonly shownMessages: Set<string>;
  /** The last failure that the person was told. */
  reportedFailure?: string;

  /** What each message used; the first value stays. */
  readonly usageOf: Map<string, TokenUsage>;
  /** Messages whose usage was announced, or that were there before. */
  readonly announced: Set<string>;
  totalTokens: number;
  /** The total counts the earlier messages too. */
  isUsageWhole: boolean;
  lastUsage?: TokenUsage;
}

/** One workbench session, whose agent holds its conversations on a computer in the cloud. */
export interface CloudSession {
  readonly id: string;
  /** False once it was closed here or in another window, and after the end of the program. */
  isCurrent(): boolean;
  emit(event: AgentEvent): void;
  readonly told: ToldElsewhere;
  /** Slows this session's stream down to what the windows can take. */
  readonly pace: Pace;
  /** The list of sessions must be updated. */
  listChanged(): void;
  /** The turn that was started last. */
  turnId: string;

  /** The conversation in use; unconfirmed until the agent has named it in this process. */
  conversationId: string | null;
  isConfirmed: boolean;
  /** Only one search or start at a time, shared by all callers. */
  finding?: Promise<string>;
  waking?: Promise<void>;
  view: ConversationView;

  /** The standing stream of events. */
  stream?: AbortController;
  /** An earlier stream has ended, so events may have been missed. */
  hasGap?: boolean;
  run?: TurnRun;
  /** What the stream has missed of the last turn is being read: the next one's events wait for that. */
  finishing?: Promise<void>;
  /** The agent says that it works, possibly for another client. */
  isBusy: boolean;
  /** Prompts on their way to the agent, which a stop keeps from it. */
  readonly preparations: Set<AbortController>;
  /** Increases with each beginning and end of a turn: an answer to an earlier question is out of date. */
  epoch: number;
  /** Moves on with each usage that is announced. */
  usageRevision: number;
}

type Surroundings = Pick<CloudSession, "id" | "isCurrent" | "listChanged"> & {
  /** Answers a promise while the windows can take no more. */
  tell(event: AgentEvent, turnId: string): unknown;
};

export function cloudSession({ tell, ...surroundings }: Surroundings): CloudSession {
  const session: CloudSession = {
    ...surroundings,
    emit: (event) => session.pace.note(tell(event, session.turnId), JSON.stringify(event).length),
    told: new ToldElsewhere(),
    pace: new Pace(),
    turnId: "",
    conversationId: asString(getEntry(surroundings.id)?.raw?.[CONVERSATION_KEY]),
    isConfirmed: false,
    view: emptyView(),
    isBusy: false,
    preparations: new Set(),
    epoch: 0,
    usageRevision: 0,
  };
  return session;
}

function emptyView(): ConversationView {
  return {
    texts: new Map(),
    open: new Set(),
    requests: new Set(),
    callsStarted: new Set(),
    callsEnded: new Set(),
    shownMessages: new Set(),
    usageOf: new Map(),
    announced: new Set(),
    totalTokens: 0,
    isUsageWhole: false,
  };
}

/** No conversation has more. An agent may name any number of messages in which there is nothing to show. */
const MOST_REQUESTS = 10_000;

/** Notes who wrote a message: the texts in the person's own are not the agent's. */
export function noteAuthor({ view: { requests } }: CloudSession, id: string, role: string): void {
  if (role !== "user" || !isRegistryId(id)) return;
  requests.add(id);
  const [oldest = id] = requests;
  if (requests.size > MOST_REQUESTS) requests.delete(oldest);
}

export const hasTurn = ({ run, isBusy }: CloudSession) => run !== undefined || isBusy;

/** Removes the run of a prompt that did not reach the agent. What the agent was at work on before goes on. */
export function withdraw(session: CloudSession, run: TurnRun): void {
  const { earlier } = run;
  if (session.run === run) {
    if (earlier) earlier.cancelled ||= run.cancelled;
    if (earlier) session.run = earlier;
    else delete session.run;
    return;
  }
  // A later prompt that fails too must not bring this one back.
  for (let later = session.run; later; later = later.earlier) {
    if (later.earlier === run) later.earlier = earlier;
  }
}

/** From now on the session goes on in this conversation. */
export function useConversation(session: CloudSession, id: string): void {
  session.conversationId = id;
  session.isConfirmed = true;
  keepHint(session.id, id);
}

/** The conversation is gone, and with it everything that was known of it. */
export function forgetConversation(session: CloudSession): void {
  session.conversationId = null;
  session.isConfirmed = false;
  session.view = emptyView();
  session.epoch++;
  session.usageRevision++;
  keepHint(session.id, null);
}

/** Whether the agent was at work when this program ended, so that its turn is followed after the next start. */
export const wasAtWork = ({ harness, raw }: SessionRegistryEntry) =>
  harness === "vorq-cloud" && raw?.[AT_WORK_KEY] === true;

export function keepAtWork(session: CloudSession): void {
  const isAtWork = hasTurn(session) && !session.run?.cancelled;
  const entry = getEntry(session.id);
  if (!entry || wasAtWork(entry) === isAtWork) return;
  changeEntry(session.id, ({ raw }) => ({ raw: { ...raw, [AT_WORK_KEY]: isAtWork || undefined } }));
}

function keepHint(sessionId: string, conversationId: string | null): void {
  // A key without a value is not written.
  changeEntry(sessionId, ({ raw }) => ({ raw: { ...raw, [CONVERSATION_KEY]: conversationId ?? undefined } }));
}

/** Writes a change over the record as it is now; a session that is gone stays so. */
export function changeEntry(
  sessionId: string,
  change: (entry: SessionRegistryEntry) => Partial<SessionRegistryEntry>,
): void {
  const entry = getEntry(sessionId);
  if (entry) saveRegistry({ [sessionId]: { ...entry, ...change(entry) } });
}

/** The time of a prompt or a choice of model, and the model when one was chosen; an empty one removes it. */
export const usedWith = (model?: string): Partial<SessionRegistryEntry> => ({
  updatedAt: Date.now(),
  harness: "vorq-cloud",
  ...(model !== undefined && { model: model.trim() }),
});
