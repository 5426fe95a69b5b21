import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { askAgent, isNotFound, isUnavailable, streamAgentEvents } from "../agent-client.ts";
import { showPart } from "./parts.ts";
import { type CloudSession, type EndDoubt, hasTurn, noteAuthor } from "./session-state.ts";
import { endFailedTurn, endTurn, noteBusy } from "./turn-end.ts";
import { announceUsage } from "./usage.ts";

const RECONNECT_BASE_MS = 1000;
const RECONNECT_MAX_MS = 30_000;
/** After so many refusals in a row the computer counts as off: it is not asked again until the session is used. */
const MAX_REFUSALS = 3;

/** Waits, or ends early when the signal says so. */
export type Sleep = (ms: number, signal: AbortSignal) => Promise<unknown>;

/** Follows the session's events from now on, unless a stream is open already. */
export function follow(session: CloudSession, sleep: Sleep): void {
  if (session.stream || !session.isCurrent()) return;
  const stream = new AbortController();
  session.stream = stream;
  void keepConnected(session, stream.signal, sleep).finally(() => {
    if (session.stream === stream) delete session.stream;
  });
}

export function stopFollowing(session: CloudSession): void {
  session.stream?.abort();
  delete session.stream;
  session.hasGap = true;
}

const isUnderWay = ({ run, isBusy }: CloudSession) => isBusy || run?.isHandedOver === true;

async function keepConnected(session: CloudSession, signal: AbortSignal, sleep: Sleep): Promise<void> {
  let failures = 0;
  let refusals = 0;
  while (!signal.aborted) {
    try {
      await streamAgentEvents({
        sessionId: session.id,
        signal,
        onConnected() {
          failures = 0;
          refusals = 0;
          // Missed steps belong before those that follow, so the page has to read the timeline again.
          if (session.hasGap && isUnderWay(session)) session.emit({ type: "timeline-invalidated" });
          session.hasGap = false;
          void askForMissedEnd(session, signal, sleep);
        },
        onEvent: (event) => handleEvent(session, event),
        room: () => session.pace.room() ?? session.finishing,
      });
    } catch (error) {
      // Where this program has not begun the turn itself, the service may have deleted the computer long ago.
      const isDeleted = isNotFound(error) && !session.run;
      refusals = isDeleted || isUnavailable(error) ? refusals + 1 : 0;
      if (refusals >= MAX_REFUSALS) {
        if (hasTurn(session) && isDeleted) endTurn(session, "error", errorMessage(error));
        else if (hasTurn(session)) endTurn(session);
        return;
      }
    }
    session.hasGap = true;
    failures++;
    await sleep(pauseAfter(failures), signal);
  }
}

const pauseAfter = (failures: number) =>
  Math.min(RECONNECT_MAX_MS, RECONNECT_BASE_MS * 2 ** Math.min(failures, 5));

/** Asks until the agent has answered, or until the stream breaks: the next one asks anew. */
async function askForMissedEnd(session: CloudSession, signal: AbortSignal, sleep: Sleep): Promise<void> {
  for (let failures = 1; !(await askForEnd(session, { isTold: false })); failures++) {
    await sleep(pauseAfter(failures), signal);
    if (signal.aborted || session.hasGap || !hasTurn(session)) return;
  }
}

/**
 * Ends the turn unless the agent is still at work on it. The agent is asked because an end that the stream missed is
 * never repeated, and one that it brought may belong to an earlier turn. Answers false when it can't be asked now.
 */
export async function askForEnd(session: CloudSession, doubt: EndDoubt): Promise<boolean> {
  const { run } = session;
  if (run && !run.cancelled && !run.isHandedOver) {
    // Before it has the prompt, the agent's status says nothing about this turn: keep the doubt for later.
    const isTold = doubt.isTold || run.doubt?.isTold === true;
    run.doubt = { isTold, failure: doubt.failure ?? run.doubt?.failure };
    return true;
  }
  const unreadable = {};
  const status = await statusOf(session, unreadable);
  // If the agent has announced an end and can't be asked, the announcement counts.
  if (status === unreadable && !doubt.isTold) return false;
  if (!status || isAtWork(status) || !hasTurn(session)) return true;
  const failure = doubt.failure ?? status.error;
  if (failure) endFailedTurn(session, failure);
  else endTurn(session);
  return true;
}

/**
 * The agent's status of the conversation; undefined when the session has moved on since the question. `unreadable`
 * stands in for a status that can't be read.
 */
export async function statusOf(
  session: CloudSession,
  unreadable?: JsonRecord,
): Promise<JsonRecord | undefined> {
  const { epoch, conversationId } = session;
  if (!conversationId) return undefined;
  const answer = await askAgent(session.id, "/session/status").catch(() => undefined);
  const isOutdated = session.epoch !== epoch || session.conversationId !== conversationId;
  if (isOutdated || !session.isCurrent()) return undefined;
  if (answer === undefined) return unreadable;
  return asRecord(asRecord(answer)?.[conversationId]) ?? {};
}

export const isAtWork = ({ type }: JsonRecord) => type === "busy" || type === "retry";

function handleEvent(session: CloudSession, event: JsonRecord): void {
  const properties = asRecord(event.properties) ?? {};
  const about = asString(properties.sessionID);
  if (about && about !== session.conversationId) return;
  switch (event.type) {
    case "message.updated": {
      const message = asRecord(properties.info);
      const [id, role] = [asString(message?.id), asString(message?.role)];
      if (id && role) noteAuthor(session, id, role);
      if (message) announceUsage(session, message);
      break;
    }
    case "message.part.updated": {
      const part = asRecord(properties.part);
      if (part) showPart(session, part);
      break;
    }
    case "session.status": {
      const status = asRecord(properties.status) ?? {};
      if (status.type === "busy") noteBusy(session);
      if (status.type === "idle") void hearEnd(session, status.error);
      break;
    }
    case "session.idle":
      void hearEnd(session);
      break;
    case "session.error":
      void hearEnd(session, properties.error ?? {});
      break;
  }
}

/** The agent announces each turn's end up to three times. One that comes late must not end the next turn. */
async function hearEnd(session: CloudSession, failure?: unknown): Promise<void> {
  const { run } = session;
  if (run && !run.cancelled && !run.isUnderWay) await askForEnd(session, { isTold: true, failure });
  else if (failure) endFailedTurn(session, failure);
  else endTurn(session);
}
