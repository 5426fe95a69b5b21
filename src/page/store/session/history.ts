import { batch } from "@preact/signals";
import { toolFamily } from "../../../shared/activity-texts/tool-texts.ts";
import { explicitAgentMentions } from "../../../shared/prompts/agent-mentions.ts";
import type { AttachmentReference } from "../../../shared/prompts/attachment-block.ts";
import type {
  SessionTimeline,
  UnsentRequest,
  WaitingMessage,
} from "../../../shared/protocol/agent-events.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { planFromTodoOutput } from "../../../shared/todo-plan/todo-plan.ts";
import type { Host } from "../../host/bridge.ts";
import { requestOf, writingOf } from "../writing/references.ts";
import { isWithin, joinWritings, NOTHING_WRITTEN } from "../writing/writing.ts";
import { showCards } from "./cards.ts";
import { hasStep, noteAllShown, noteShown } from "./items.ts";
import { joinHistory } from "./join-history.ts";
import { type Card, nextTurnIndex, type Session, takeOut } from "./session.ts";
import { newRun, type Turn, turnsOf } from "./turn.ts";
import { beginRun, showRequest } from "./turn-run.ts";

/**
 * A remote host may give back any number of requests, and the window stands still while the console takes in millions of
 * characters. What no longer fits stays in the conversation.
 */
const MOST_JOINED = 500_000;
/** A text is stored so much later than it was written, at most. */
export const STORED_AFTER_MS = 5000;

/**
 * Reads conversations from the host. A session is only read once at a time; requests during that lead to one more
 * read.
 */
export function createHistoryReader(host: Host, now: () => number): (session: Session) => Promise<void> {
  const reading = new Map<Session, { isWished: boolean; done: Promise<void> }>();

  /** Reads once; false when a run ended meanwhile and the answer may lack its end. */
  const readOnce = async (session: Session): Promise<boolean> => {
    const sessionId = session.id.peek();
    if (!sessionId) return true;
    if (session.history.peek() === "unread") session.history.value = "reading";
    const ended = endedRuns(session);
    const cards = session.cards.peek();
    const mode = session.mode.peek();
    const permissionMode = session.permissionMode.peek();
    const unstored = session.unstoredModes.peek();
    const timeline = await host.request("sessions/timeline", { sessionId, part: "steps" }).catch((error) => {
      session.historyProblem.value = errorMessage(error);
      return null;
    });
    // Deliver events that the host sent before its answer and that still wait for their frame.
    host.settle();
    takeUnsent(session, timeline);
    if (timeline && endedRuns(session) !== ended) return false;
    // When the person has gone back to an earlier request, the session has another id and another conversation.
    if (sessionId !== session.id.peek()) return true;
    batch(() => {
      showHistory(session, timeline, cards, now());
      // What the person has chosen during the read holds; the answer may still have what was chosen before.
      const told = { ...timeline, ...unstored, ...session.unstoredModes.peek() };
      if (told.mode && session.mode.peek() === mode) session.mode.value = told.mode;
      if (told.permissionMode && session.permissionMode.peek() === permissionMode) {
        session.permissionMode.value = told.permissionMode;
      }
    });
    return true;
  };

  return (session) => {
    const current = reading.get(session);
    if (current) {
      current.isWished = true;
      return current.done;
    }
    const wish = { isWished: true, done: Promise.resolve() };
    reading.set(session, wish);
    wish.done = (async () => {
      while (wish.isWished) {
        wish.isWished = false;
        if (!(await readOnce(session))) wish.isWished = true;
      }
      reading.delete(session);
    })();
    return wish.done;
  };
}

const endedRuns = ({ begunRuns, status }: Session) => begunRuns - Number(status.peek() === "running");

const nameOf = ({ turnIndex, text }: UnsentRequest) => `${turnIndex} ${text}`;

/** Takes back a request that the host has just returned. It also tells it with the history, for pages that missed it. */
export function takeReturned(session: Session, request: UnsentRequest): void {
  takeBack(session, [request]);
  session.returned.add(nameOf(request));
}

/** Once the host knows the requests to be stored, it forgets them: take them whatever else the answer contains. */
export function takeUnsent(session: Session, timeline: SessionTimeline | null): void {
  const unsent = timeline?.unsent ?? [];
  const isNew = (request: UnsentRequest) =>
    !session.returned.has(nameOf(request)) && !isThere(session, request);
  takeBack(session, unsent.filter(isNew));
  for (const request of unsent) session.returned.add(nameOf(request));
}

/**
 * Whether the page before had taken the request back already: it may have been added to since, be on its way, or wait
 * for this history, because the person has sent it at once.
 */
function isThere({ followUps, sent, writing }: Session, request: UnsentRequest): boolean {
  const there = joinWritings([sent.peek() ?? NOTHING_WRITTEN, ...followUps.peek(), writing.peek()]);
  return isWithin(there, writingOf(request));
}

/**
 * Returns requests that the agent never got to the console and removes their turns. Steps from before stay, since the
 * result of a plugin's hook may explain the refusal.
 */
function takeBack(session: Session, requests: readonly UnsentRequest[]): void {
  batch(() => {
    // The page before may have left a text in the console, or its beginning. What this page has there was typed since.
    if (session.writtenAt) for (const request of requests) takeOut(session, writingOf(request));
    // Each is put before what stands in the console, so the last one goes first.
    for (const request of requests.toReversed()) takeOneBack(session, request);
  });
}

function takeOneBack(session: Session, request: UnsentRequest): void {
  const writing = writingOf(request);
  const left = session.writing.peek();
  const isAttached = ({ path }: AttachmentReference) =>
    writing.attachments.some((file) => file.path === path);
  const others = left.attachments.filter((attachment) => !isAttached(attachment));
  // When a start fails, the page returns the text too.
  const isSame = writing.text.trim() === left.text.trim();
  const rest = isSame ? { ...NOTHING_WRITTEN, attachments: others } : left;
  const joined = joinWritings([writing, rest]);
  if (rest.text !== "" && joined.text.length > MOST_JOINED) return;
  const isIt = (turn: Turn) => turn.request?.turnIndex === request.turnIndex;
  session.turns.value = session.turns.peek().flatMap((turn) => {
    if (!isIt(turn)) return turn;
    return turn.items.peek().length > 0 ? { ...turn, request: null } : [];
  });
  session.arrived = session.arrived.filter((arrival) => !("turn" in arrival && isIt(arrival.turn)));
  session.writing.value = joined;
}

function showHistory(
  session: Session,
  timeline: SessionTimeline | null,
  cardsBefore: readonly Card[],
  now: number,
): void {
  if (!timeline || timeline.historyUnavailable) {
    if (timeline) session.historyProblem.value = timeline.historyProblem ?? "";
    if (session.history.peek() !== "read") session.history.value = "unavailable";
    return;
  }
  const isRunning = session.status.peek() === "running";
  // The host reads no conversation that is being summarised: that is over, even if the page has missed the end.
  if (!isRunning) session.compacting.value = false;
  const read = turnsOf(timeline.entries);
  session.turns.value = joinHistory(session.turns.peek(), read, isRunning ? session.arrived : []);
  for (const turn of session.turns.peek()) {
    if (timeline.undone?.includes(turn.request?.turnIndex ?? -1)) turn.isUndone.value = true;
  }
  session.plan.value = lastPlan(session.turns.peek().at(-1)) ?? (isRunning ? session.plan.peek() : []);
  if (isRunning) {
    beginRun(session, session.startedAt.peek() ?? now);
    showWaiting(session, timeline.waiting ?? [], now);
  }
  takeOutSent(session);
  session.history.value = "read";
  session.runs.value = new Map(timeline.runs?.map((run) => [run.id, run]));
  if (timeline.usage) session.usage.value = timeline.usage;
  showCards(session, timeline, cardsBefore);
  // Runs of a workflow are shown in its step.
  noteAllShown(session);
  for (const run of timeline.runs ?? []) if (!run.workflow) placeRun(session, run);
}

/** Shows messages that another window, or the page before, has sent into the running turn, as that page did. */
function showWaiting(session: Session, messages: readonly WaitingMessage[], now: number): void {
  const isOwn = ({ text }: WaitingMessage) =>
    session.delivering.peek().some((writing) => requestOf(writing).text.trim() === text.trim());
  for (const message of messages) {
    // The answer to this page's own message will show it, with the next number.
    if (isOwn(message)) return;
    if (message.turnIndex >= nextTurnIndex(session)) showRequest(session, message, message.at ?? now);
  }
}

/**
 * Requests may still stand in the console, or wait for the end of the turn, if the page before was ended right after
 * they were sent.
 */
function takeOutSent(session: Session): void {
  const requests = session.turns.peek().flatMap(({ request }) => request ?? []);
  const waiting = session.followUps.peek();
  const left = waiting.filter((writing) => {
    const { sentAt = Number.POSITIVE_INFINITY } = writing;
    const sent = requestOf(writing).text.trim();
    return !requests.some(({ text, at = 0 }) => at >= sentAt && text.trim() === sent);
  });
  if (left.length < waiting.length) session.followUps.value = left;
  const { writtenAt = Number.POSITIVE_INFINITY } = session;
  delete session.writtenAt;
  for (const request of requests) {
    if (request.at && request.at > writtenAt - STORED_AFTER_MS) takeOut(session, writingOf(request));
  }
}

/**
 * Shows a subagent's run without a tool call at the start of its turn: subagents named in a request work before the
 * agent gets it. If the agent never got the request, the run is at the end of the turn before.
 */
function placeRun(session: Session, run: SubagentRun): void {
  if (hasStep(session, run)) return;
  const turns = session.turns.peek();
  const { definition, createdAt } = run;
  const isNamed = ({ request }: Turn) =>
    (request?.at ?? 0) > createdAt &&
    explicitAgentMentions(request?.text ?? "", [definition.name]).includes(definition.name);
  const own = turns.find(isNamed);
  const step = newRun(run.id);
  if (own) own.items.value = [step, ...own.items.peek()];
  const before = own ? undefined : turns.findLast(({ request }) => (request?.at ?? 0) <= createdAt);
  before?.items.add(step);
  if (own || before) noteShown(session, step);
}

/** The last plan of a turn; it only applies to that turn's request. */
function lastPlan(turn: Turn | undefined) {
  const last = turn?.items
    .peek()
    .findLast((item) => item.kind === "tool" && toolFamily(item.name) === "todo");
  return last?.kind === "tool" ? planFromTodoOutput(last.result.peek()?.output ?? "") : null;
}
