import { batch } from "@preact/signals";
import type { GitPrep } from "../../../shared/git/repo-info.ts";
import { CLOUD_FOLDER } from "../../../shared/places/place.ts";
import type { ParamsOf } from "../../../shared/protocol/requests.ts";
import type { Host } from "../../host/bridge.ts";
import { firstModel } from "../account/models.ts";
import type { Settings } from "../account/settings.ts";
import { dropTurns, lastTurn } from "../session/items.ts";
import { nextMode, nextTurnIndex, type Session } from "../session/session.ts";
import type { Turn } from "../session/turn.ts";
import { beginRun, showRequest } from "../session/turn-run.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { promptOf } from "../writing/prompt.ts";
import { requestOf } from "../writing/references.ts";
import { isWithin, joinWritings, type Writing, type WrittenRequest } from "../writing/writing.ts";
import type { Attempts } from "./attempt.ts";

export interface StartOptions {
  git?: GitPrep | Promise<GitPrep | undefined>;
}

/** The places where new sessions can begin. */
export interface Places {
  /** Prepares the session's place; fails when the person stops that. */
  settle(session: Session, stopped: AbortSignal): Promise<unknown>;
}

export interface SendingOptions {
  host: Host;
  sessions: Sessions;
  settings: Settings;
  places: Places;
  attempt: Attempts["attempt"];
  now: () => number;
}

/** Starts turns, and stops them for the person. */
export interface Starting {
  /**
   * Starts the next turn. A text that can't be started returns to the console; if the agent has just begun to work by
   * itself, it waits for the end of that.
   */
  start(session: Session, writing: Writing, options?: StartOptions): Promise<void>;
  stop(session: Session): Promise<void>;
}

export function createStarting(options: SendingOptions): Starting {
  const { host, sessions, settings, places, attempt, now } = options;
  /**
   * The turn that each session began last, until the person stops it. They know why an earlier or a stopped one did not
   * begin, so no error is shown.
   */
  const wanted = new WeakMap<Session, Turn>();
  /** Sessions whose place is being prepared: there is no agent to stop yet. */
  const settling = new Map<Session, AbortController>();

  const settle = async (session: Session, { git }: StartOptions) => {
    const stop = new AbortController();
    settling.set(session, stop);
    try {
      const prepared = Promise.all([git, places.settle(session, stop.signal)]);
      const [prep] = await Promise.race([prepared, stopOf(stop.signal)]);
      return prep;
    } finally {
      settling.delete(session);
    }
  };
  /** While a session is being prepared, the host knows it by its draft's id. */
  const cancel = (session: Session) =>
    host.request("agent/cancel", { sessionId: session.id.peek() ?? session.draftId });

  const start: Starting["start"] = async (session, writing, startOptions = {}) => {
    const isNew = session.id.peek() === null;
    const modes = modesFor(writing, session, settings);
    const turnIndex = nextTurnIndex(session);
    const request = requestOf(writing);
    const plan = session.plan.peek();
    const turn = batch(() => {
      // A new session's request is stored under the draft's id instead.
      if (!isNew) session.sent.value = writing;
      if (isNew) sessions.starting.value = [...sessions.starting.peek(), session];
      session.atEnd.value = true;
      const shown = showRequest(session, { ...request, turnIndex, mode: modes.mode, at: now() }, now());
      beginRun(session, now());
      return shown;
    });
    session.runsWith = modes;
    wanted.set(session, turn);
    const isWanted = () => wanted.get(session) === turn;
    let isAtWork = false;
    let chosenModel: string | undefined;
    const begin = async () => {
      // The place may exist already although the first attempt was stopped.
      const git = await settle(session, startOptions);
      chosenModel = session.model.peek();
      const model = isNew ? firstModel(session, settings) : "";
      isAtWork = await startAgent(options, session, request, {
        ...(model && { model }),
        ...(git && { git }),
        ...(writing.intent && { intent: writing.intent }),
        ...modes,
        ...(session.history.peek() === "read" && { turnIndex }),
      });
    };
    const hasAnswered = await attempt(session, begin, () => !isWanted());
    session.sent.value = null;
    if (hasAnswered && !isAtWork) {
      session.unstoredModes.value = {};
      // The host may have received the person's stop before it began with this request.
      if (!wanted.has(session)) await attempt(session, () => cancel(session));
      // What the person has chosen since could not be stored before the session had an id, or the host has stored these
      // over it.
      const chosen = modesOf(session, settings);
      const isOther = chosen.mode !== modes.mode || chosen.permissionMode !== modes.permissionMode;
      if (isOther) {
        session.unstoredModes.value = chosen;
        await attempt(session, () => storeModes(host, session, chosen));
      }
      const model = session.model.peek() ?? "";
      const sessionId = session.id.peek() ?? "";
      if (isNew && model !== (chosenModel ?? "")) {
        await attempt(session, () => host.request("sessions/setModel", { sessionId, model }));
      }
      return;
    }
    // Deliver the host's events about the failed attempt first, so that they are removed together with it.
    host.settle();
    if (isAtWork && isWanted()) {
      leaveToOther(session, turn, now());
      return startAfterOther(session, writing, startOptions);
    }
    takeStartBack(sessions, session, turn, writing);
    session.plan.value = plan;
    // The host may have refused because another program works on the session.
    if (!isNew) void sessions.refresh(false).catch(() => undefined);
  };
  /** The message waits for the end of the other turn. If that has ended meanwhile, it is sent again at once. */
  const startAfterOther: Starting["start"] = async (session, writing, startOptions) => {
    // That may be about a request of its own, such as a scheduled one. Only the history has it, and its number.
    session.history.value = "unread";
    const isRead = sessions.readHistory(session);
    session.followUps.value = [writing, ...session.followUps.peek()];
    const isRunning = () => session.status.peek() === "running";
    if (isRunning()) return;
    await isRead;
    const waiting = session.followUps.peek();
    if (isRunning() || !waiting.includes(writing)) return;
    session.followUps.value = waiting.filter((other) => other !== writing);
    return start(session, writing, startOptions);
  };
  return {
    start,
    async stop(session) {
      wanted.delete(session);
      const place = settling.get(session);
      if (place) {
        place.abort();
        return;
      }
      await attempt(session, () => cancel(session));
    },
  };
}

export const modesOf = (session: Session, settings: Settings, mode = nextMode(session)) => ({
  // The agent in the cloud can't only plan. The mode may have been chosen before the place.
  mode: session.folder.peek() === CLOUD_FOLDER ? ("build" as const) : mode,
  permissionMode: session.permissionMode.peek() ?? settings.current.peek().permissionMode,
});

/** The modes for a message that may have waited, while the person chose others for the next one. */
export const modesFor = ({ mode }: Writing, session: Session, settings: Settings) =>
  modesOf(session, settings, mode);

/** Stores the modes at the host, since it may start the next turn itself, for instance for a subagent's result. */
export async function storeModes(host: Host, session: Session, modes: ReturnType<typeof modesOf>) {
  const unstored = session.unstoredModes.peek();
  await host.request("sessions/setModes", { sessionId: session.id.peek() ?? "", ...modes });
  if (session.unstoredModes.peek() === unstored) session.unstoredModes.value = {};
}

/** Fails as soon as the signal is aborted. */
const stopOf = (signal: AbortSignal) =>
  new Promise<never>((_, fail) => {
    signal.addEventListener("abort", () => fail(signal.reason), { once: true });
  });

/** Sends the request to the agent. Answers whether that works on something else. A new session gets its id by that. */
async function startAgent(
  { host, sessions }: SendingOptions,
  session: Session,
  request: WrittenRequest,
  choices: Pick<
    ParamsOf<"agent/start">,
    "mode" | "permissionMode" | "model" | "turnIndex" | "intent" | keyof StartOptions
  >,
): Promise<boolean> {
  const known = session.id.peek();
  const { sessionId, isAtWork } = await host.request("agent/start", {
    draftId: known ?? session.draftId,
    ...(known !== null && { sessionId: known }),
    cwd: session.folder.peek(),
    ...(await promptOf(host, session.folder.peek(), request)),
    ...choices,
  });
  if (isAtWork) return true;
  // The host has forgotten what it had given back: the same text may come back once more.
  session.returned.clear();
  const isNamed = session.id.peek() === sessionId && !sessions.starting.peek().includes(session);
  if (!isNamed) sessions.name(session, sessionId);
  return false;
}

/** Removes a turn that was not begun. What came under it belongs to the one that the agent works on. */
function leaveToOther(session: Session, turn: Turn, now: number): void {
  batch(() => {
    session.turns.value = session.turns.peek().filter((other) => other !== turn);
    session.arrived = session.arrived.filter((arrival) => !("turn" in arrival && arrival.turn === turn));
    const last = lastTurn(session);
    last.items.value = [...last.items.peek(), ...turn.items.peek()];
    if (session.status.peek() === "running") beginRun(session, now);
  });
}

/**
 * Nothing has run: removes the turn and returns the text to the console, unless the host has done so. What was added to
 * a new session's first request returns with it.
 */
function takeStartBack(sessions: Sessions, session: Session, turn: Turn, writing: Writing): void {
  batch(() => {
    // After a stop, the person may have sent another request already, which is starting now.
    const isStarting = session.turns.peek().some((other) => other !== turn && other.running.peek());
    if (session.id.peek() === null && !isStarting && sessions.joinNext(session)) return;
    const isShown = session.turns.peek().includes(turn);
    dropTurns(session, (other) => other === turn);
    if (!isStarting) {
      session.arrived = [];
      session.status.value = "idle";
      sessions.starting.value = sessions.starting.peek().filter((other) => other !== session);
    }
    // Messages can only wait for a session that exists.
    const added = session.id.peek() === null && !isStarting ? session.followUps.peek() : [];
    session.followUps.value = session.followUps.peek().slice(added.length);
    const written = session.writing.peek();
    const isBack = !isShown && isWithin(written, writing);
    // A remote host of an earlier version doesn't say that the text was to be planned.
    const back: Writing = writing.mode === "plan" ? { ...written, mode: "plan" } : written;
    session.writing.value = joinWritings(isBack ? [back, ...added] : [writing, ...added, written]);
  });
}
