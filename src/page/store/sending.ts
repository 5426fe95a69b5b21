import { batch } from "@preact/signals";
import type { GitPrep } from "../../shared/git/repo-info.ts";
import type { AgentIntent } from "../../shared/protocol/agent-events.ts";
import type { Host } from "../host/bridge.ts";
import { beginRun, showRequest } from "./agent-events.ts";
import type { Attempts } from "./attempt.ts";
import { firstModel } from "./models.ts";
import { promptOf } from "./prompt.ts";
import { writeReferences } from "./references.ts";
import { giveBack, hasContent, nextTurnIndex, type Session, type Writing } from "./session.ts";
import type { Sessions } from "./sessions.ts";
import type { Settings } from "./settings.ts";

interface StartOptions {
  git?: GitPrep;
  intent?: AgentIntent;
}

/** How a text reaches the agent. */
export interface Sending {
  /** As a turn of its own, into the running one, or after it, as the settings say. */
  send(session: Session, writing: Writing, options?: StartOptions): Promise<void>;
  /** As the next turn; a text that cannot start goes back into the console. */
  start(session: Session, writing: Writing, options?: StartOptions): Promise<void>;
  /** Takes back a text that waits for the end of the turn. */
  drop(session: Session, followUp: Writing): void;
  sendNow(session: Session, followUp: Writing): Promise<void>;
  stop(session: Session): Promise<void>;
}

/** Where new sessions begin. */
export interface Places {
  /** Makes the session's place ready, unless the person stops that. */
  settle(session: Session, stopped: AbortSignal): Promise<unknown>;
}

interface SendingOptions {
  host: Host;
  sessions: Sessions;
  settings: Settings;
  places: Places;
  attempt: Attempts["attempt"];
  now: () => number;
}

export function createSending({ host, sessions, settings, places, attempt, now }: SendingOptions): Sending {
  /** Whoever stops a request that is being prepared knows why it did not begin. */
  const stopped = new WeakSet<Session>();
  /** Sessions whose place is being made ready: their agent has nothing to stop yet. */
  const settling = new Map<Session, AbortController>();
  const isRunning = (session: Session) => session.status.peek() === "running";
  const modesOf = (session: Session) => ({
    mode: session.mode.peek(),
    permissionMode: session.permissionMode.peek() ?? settings.current.peek().permissionMode,
  });

  const settle = async (session: Session) => {
    const stop = new AbortController();
    settling.set(session, stop);
    try {
      await Promise.race([places.settle(session, stop.signal), stopOf(stop.signal)]);
    } finally {
      settling.delete(session);
    }
  };

  /** Nobody sees what goes on in the archive, not even that an agent waits for an answer there. */
  const unarchive = async (session: Session) => {
    const meta = sessions.metaOf(session);
    if (!meta?.archived) return;
    await host.request("sessions/setArchived", { sessionId: meta.id, archived: false });
    await sessions.readList();
  };

  const start = async (session: Session, writing: Writing, options: StartOptions = {}) => {
    const isNew = session.id.peek() === null;
    const isFirst = session.turns.peek().length === 0;
    const request = requestOf(writing);
    const modes = modesOf(session);
    const turnIndex = nextTurnIndex(session);
    const turn = batch(() => {
      if (isNew) sessions.starting.value = [...sessions.starting.peek(), session];
      session.atEnd.value = true;
      const shown = showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
      beginRun(session, now());
      return shown;
    });
    session.runsWith = modes;
    stopped.delete(session);
    const begin = async () => {
      // A place may exist before it is ready, when the first attempt was stopped.
      if (isNew || isFirst) await settle(session);
      await unarchive(session);
      const model = isNew ? firstModel(session, settings) : "";
      const known = session.id.peek();
      const { sessionId } = await host.request("agent/start", {
        draftId: known ?? session.draftId,
        ...(known !== null && { sessionId: known }),
        cwd: session.folder.peek(),
        ...(await promptOf(host, session.folder.peek(), request)),
        ...(model && { model }),
        ...options,
        ...modes,
        ...(session.history.peek() === "read" && { turnIndex }),
      });
      const isNamed = session.id.peek() === sessionId && !sessions.starting.peek().includes(session);
      if (!isNamed) sessions.name(session, sessionId);
    };
    if (await attempt(session, begin, () => stopped.has(session))) return;
    // What the host told of the attempt belongs to it, and goes with it.
    host.settle();
    batch(() => {
      const isShown = session.turns.peek().includes(turn);
      session.turns.value = session.turns.peek().filter((other) => other !== turn);
      session.arrived = [];
      session.status.value = "idle";
      sessions.starting.value = sessions.starting.peek().filter((other) => other !== session);
      // Nothing has run: the request goes back to where it was written, unless the host has seen to that.
      if (isShown) giveBack(session, writing);
    });
    // The host may have refused because something else runs there.
    if (!isNew) void sessions.refresh(false).catch(() => undefined);
  };

  const steer = async (session: Session, writing: Writing) => {
    const request = requestOf(writing);
    const turnIndex = nextTurnIndex(session);
    // The running turn takes nothing that would change its modes.
    const modes = session.runsWith ?? modesOf(session);
    await host.request("agent/steer", {
      sessionId: session.id.peek() ?? "",
      ...(await promptOf(host, session.folder.peek(), request)),
      ...modes,
      turnIndex,
    });
    session.atEnd.value = true;
    showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
  };

  const send = async (session: Session, writing: Writing, options: StartOptions = {}) => {
    if (!hasContent(writing)) return;
    // Only the history tells the number of the next request. Another host may take long to give it, or never do.
    if (session.id.peek() !== null && session.history.peek() !== "read") {
      session.followUps.value = [...session.followUps.peek(), writing];
      await sessions.readHistory(session);
      // The person has taken it back.
      if (!session.followUps.peek().includes(writing)) return;
      drop(session, writing);
    }
    if (!isRunning(session)) return start(session, writing, options);
    // A session without an id cannot be written into yet.
    if (settings.current.peek().followUpBehavior === "interrupt" && session.id.peek() !== null) {
      try {
        await steer(session, writing);
        return;
      } catch {
        // The turn has just ended, or takes nothing more: then the text comes after it.
        if (!isRunning(session)) return start(session, writing, options);
      }
    }
    session.followUps.value = [...session.followUps.peek(), writing];
  };

  const drop = (session: Session, followUp: Writing) => {
    session.followUps.value = session.followUps.peek().filter((other) => other !== followUp);
  };
  const sendNow = async (session: Session, followUp: Writing) => {
    drop(session, followUp);
    await send(session, followUp);
  };

  host.onPush((push) => {
    if (push.kind !== "agent-event" || push.event.type !== "done") return;
    const session = sessions.byKey(push.key);
    const next = session?.followUps.peek()[0];
    // After a stop or a failure the person decides whether the text still fits.
    if (session && next && session.status.peek() === "done") void sendNow(session, next);
  });

  return {
    send,
    start,
    drop,
    sendNow,
    async stop(session) {
      stopped.add(session);
      const place = settling.get(session);
      if (place) {
        place.abort();
        return;
      }
      // The host knows a session that is still being prepared by its draft.
      const sessionId = session.id.peek() ?? session.draftId;
      await attempt(session, () => host.request("agent/cancel", { sessionId }));
    },
  };
}

/** Fails as soon as the person has stopped it. */
const stopOf = (signal: AbortSignal) =>
  new Promise<never>((_, fail) => {
    signal.addEventListener("abort", () => fail(signal.reason), { once: true });
  });

function requestOf(writing: Writing) {
  const attachments = [...writing.attachments];
  return { text: writeReferences(writing), ...(attachments.length > 0 && { attachments }) };
}
