import { giveBack, nextTurnIndex, type Session } from "../session/session.ts";
import { showRequest } from "../session/turn-run.ts";
import { until } from "../until.ts";
import { promptOf } from "../writing/prompt.ts";
import { requestOf } from "../writing/references.ts";
import { hasContent, type Writing } from "../writing/writing.ts";
import {
  createStarting,
  modesFor,
  type SendingOptions,
  type Starting,
  type StartOptions,
} from "./starting.ts";

/** Sends texts to the agent. */
export interface Sending extends Starting {
  /** Sends a text: as a new turn, into the running one, or after it, depending on the settings. */
  send(session: Session, writing: Writing, options?: StartOptions): Promise<void>;
  /** Removes a message that waits for the end of the turn. */
  drop(session: Session, followUp: Writing): void;
  sendNow(session: Session, followUp: Writing): Promise<void>;
}

export function createSending(options: SendingOptions): Sending {
  const { host, sessions, settings } = options;
  const { start, stop } = createStarting(options);
  const withMode = (writing: Writing, session: Session): Writing => ({
    ...writing,
    mode: modesFor(writing, session, settings).mode,
  });

  /** Settles before any further read, during which later messages would overtake those that wait. */
  const firstRead = (session: Session) =>
    Promise.race([sessions.readHistory(session), until(session.history, (history) => history === "read")]);

  const send = async (session: Session, written: Writing, startOptions: StartOptions = {}) => {
    if (!hasContent(written)) return;
    // The number of the next request is only known from the history, which a remote host may send late or never.
    const isUnread = session.id.peek() !== null && session.history.peek() !== "read";
    // The session's mode comes with it, too, unless the person has chosen one.
    const hasMode = !isUnread || session.unstoredModes.peek().mode !== undefined;
    let writing = hasMode ? withMode(written, session) : written;
    // The host takes no request while it has the conversation summarised.
    const isBusy = session.compacting.peek() && !isRunning(session);
    if (isUnread || isBusy) {
      queue(session, writing);
      await (isUnread ? firstRead(session) : until(session.compacting, (goesOn) => !goesOn));
      // The person has removed the message meanwhile.
      if (!session.followUps.peek().includes(writing)) return;
      drop(session, writing);
      writing = withMode(writing, session);
    }
    // It follows the request that replaces an earlier one. If that can't begin, the person decides.
    if (session.isRewinding) return queue(session, writing);
    const isAtOnce = settings.current.peek().followUpBehavior === "interrupt";
    if (!isRunning(session)) {
      const earlier = session.followUps.peek();
      await start(session, writing, startOptions);
      // The agent could take no messages yet, or had just begun to work by itself. Later ones must not overtake these.
      const waiting = session.followUps.peek().filter((followUp) => !earlier.includes(followUp));
      if (isAtOnce && isRunning(session))
        await Promise.all(waiting.map((followUp) => sendNow(session, followUp)));
      return;
    }
    // A session without an id can't take messages yet.
    if (isAtOnce && session.id.peek() !== null) {
      const sent = { ...writing, sentAt: options.now() };
      session.delivering.value = [...session.delivering.peek(), sent];
      try {
        await steer(options, session, writing);
        return;
      } catch {
        // The turn has just ended or takes no more messages: start a new turn.
        if (session.status.peek() === "done") return send(session, writing, startOptions);
      } finally {
        session.delivering.value = session.delivering.peek().filter((other) => other !== sent);
      }
    }
    queue(session, writing);
  };
  const sendNow = async (session: Session, followUp: Writing) => {
    drop(session, followUp);
    await send(session, followUp);
  };

  /** After a stop or a failure, the person decides whether to send the text. */
  const sendNext = async (session: Session, hasSucceeded: boolean) => {
    if (!hasSucceeded) return;
    // Only the history tells whether the agent has got a message that the page before was still sending.
    if (session.followUps.peek()[0]?.sentAt) await sessions.readHistory(session);
    const next = session.followUps.peek()[0];
    if (next) await sendNow(session, next);
  };
  host.onPush((push) => {
    if (push.kind !== "agent-event" || push.event.type !== "done") return;
    const session = sessions.byKey(push.key);
    if (session) void sendNext(session, session.status.peek() === "done");
  });
  sessions.onMissedEnd((session) => {
    void sendNext(session, session.status.peek() === "idle" && !isBroken(session));
  });

  return { start, stop, send, drop, sendNow };
}

const isRunning = (session: Session) => session.status.peek() === "running";

/** Whether the last turn was stopped or has failed, as its history tells. */
const isBroken = (session: Session) =>
  session.turns
    .peek()
    .at(-1)
    ?.items.peek()
    .some((item) => item.kind === "note" && ["cancelled", "failed"].includes(item.note.type));

function queue(session: Session, followUp: Writing): void {
  session.followUps.value = [...session.followUps.peek(), followUp];
}

function drop(session: Session, followUp: Writing): void {
  session.followUps.value = session.followUps.peek().filter((other) => other !== followUp);
}

/** Sends a message into the running turn. */
async function steer({ host, settings, now }: SendingOptions, session: Session, writing: Writing) {
  const request = requestOf(writing);
  // The running turn keeps its modes, so the host refuses a message for others.
  const modes = modesFor(writing, session, settings);
  const { accepted } = await host.request("agent/steer", {
    sessionId: session.id.peek() ?? "",
    ...(await promptOf(host, session.folder.peek(), request)),
    ...modes,
    ...(writing.intent && { intent: writing.intent }),
    turnIndex: nextTurnIndex(session),
  });
  if (!accepted) {
    giveBack(session, writing);
    return;
  }
  session.atEnd.value = true;
  // Another message may have taken the number meanwhile.
  const turnIndex = nextTurnIndex(session);
  showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
}
