import { t } from "../../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";
import type { AgentStartResult } from "../../../runners/session-runner.ts";
import { InactiveTurnError, OwnTurnError, ScheduledSessionBusyError } from "../../../runners/turn-errors.ts";
import { NAMED_KEY } from "../../../sessions/transcripts/transcript-file.ts";
import { ensureSession } from "../../children/open-session.ts";
import { replaceChild, retireOutrun } from "../../children/retire-idle.ts";
import { assertFolder } from "../../children/spawn-child.ts";
import { withExclusive } from "../../control/exclusive.ts";
import { readTimeline } from "../../history/timeline.ts";
import { seedUsage } from "../../history/usage-seed.ts";
import { accountSettled } from "../../memory/project-memory-guard.ts";
import { sessionNotFound } from "../../messages.ts";
import { lastRecorded, mayLackMessages, recordMessage } from "../../records/message-record.ts";
import { MODE_KEY, PERMISSION_MODE_KEY } from "../../records/stored-modes.ts";
import { harnessTurn, lastAtWork } from "../../records/turn-records.ts";
import type { Engine } from "../../state/engine.ts";
import type { LiveSession } from "../../state/sessions/live-session.ts";
import type { SessionPermit } from "../../state/sessions/session-authority.ts";
import type { TurnRequest } from "../launch-turn.ts";
import { launchTurn } from "../launch-turn.ts";
import { selectModel } from "../session-model.ts";
import { assertNotLedOut } from "./led-out.ts";

interface FollowUpRequest extends Omit<TurnRequest, "recordedTurn"> {
  /** The place that the page expects for the message. */
  shownTurn: number | undefined;
  mode: AgentMode;
  permissionMode: PermissionMode;
  model: string | undefined;
}

/**
 * Starts another turn in a stored session. If another one is about to begin, it is refused only once that has begun:
 * pages then send the message again at the end of that turn, and of a turn that never began no end is told.
 */
export async function startFollowUp(
  engine: Engine,
  sessionId: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  const { authority, holds } = engine;
  const permit = authority.permit(sessionId);
  await takeBackLost(engine, sessionId, request);
  permit.check();
  while (holds.isAdmitting(sessionId)) {
    await holds.admitted(sessionId);
    permit.check();
  }
  ensureFree(engine, sessionId);
  const release = holds.admit(sessionId);
  try {
    return await admitFollowUp(engine, sessionId, request);
  } finally {
    release();
  }
}

/**
 * Looks for messages that the agent never wrote down before it or the host ended. The new message would otherwise get
 * the number of the first, and that would count as sent. A page has to read them before it sends; the host's own messages
 * leave them to the next page.
 */
async function takeBackLost(engine: Engine, id: string, request: FollowUpRequest): Promise<void> {
  const { holds, returned, table } = engine;
  if (table.current(id)?.run || holds.isAdmitting(id) || !mayLackMessages(engine, id)) return;
  // What another program is about to give its agent isn't lost.
  ensureNotWorkedOn(engine, id);
  const { unsent = [] } = await withExclusive(engine, id, "read", () => readTimeline(engine, id));
  if (unsent.length === 0) return;
  if (request.shownTurn !== undefined) askToRead(engine, id, request);
  returned.set(id, unsent);
}

async function admitFollowUp(
  engine: Engine,
  id: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  const { authority, table, registry } = engine;
  const permit = authority.permit(id);
  await untilFree(engine, id, permit);
  const [, last] = lastAtWork(engine.turns.read(id)) ?? [];
  // This turn takes over the work of a withdrawn request, or the number of one that was cut off with the last host. What
  // these have changed has to be recorded first.
  const isCutOff = last?.commit && !last.endCommit && !last.over;
  if (last?.waiting || isCutOff) await engine.snapshots.settled(id);
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  // Checked here, since a running agent would only notice a missing folder in the middle of its work.
  assertFolder(entry.cwd);
  await assertNotLedOut(entry.cwd);
  ensureIdle(engine, id);
  await ensureSeen(engine, id, request);
  permit.check();
  const wanted = request.model?.trim();
  const model = wanted ? await engine.resolveModel(wanted) : undefined;
  permit.check();
  // Another program may have started a turn meanwhile; from here on it sees that this one has.
  ensureNotWorkedOn(engine, id);
  // Before `touchSession`, which overwrites who worked on the session last.
  retireOutrun(engine, id);
  registry.touchSession(id, engine.worker);
  const isRecorded = recordFollowUp(engine, id, request, model);
  try {
    await accountSettled(engine);
    let session = await readySession(engine, id, request, model, permit);
    // An idle child may have been replaced meanwhile: prepare the session again rather than lose the message.
    if (table.running(id) !== session) session = await readySession(engine, id, request, model, permit);
    permit.check();
    ensureIdle(engine, id);
    if (table.running(id) !== session) throw new InactiveTurnError();
    // Read again, since a child without the old conversation has begun a new one with new numbers.
    const recordedTurn = isRecorded ? lastRecorded(engine, id) : undefined;
    launchTurn(engine, session, { ...request, recordedTurn });
    engine.sessionsChanged();
    return { sessionId: id, model: session.model };
  } catch (error) {
    const recordedTurn = lastRecorded(engine, id);
    // When the host ends, no page can take the text back: it stays on record for the next start.
    const isReturned = isRecorded && !authority.disposed;
    if (isReturned && recordedTurn !== undefined) engine.turns.withdraw(id, recordedTurn);
    registry.touchSession(id);
    throw error;
  }
}

/** The session, with a child that has the wanted modes and model, and with its usage counted. */
async function readySession(
  engine: Engine,
  id: string,
  { mode, permissionMode }: FollowUpRequest,
  model: string | undefined,
  permit: SessionPermit,
): Promise<LiveSession> {
  permit.check();
  const before = engine.table.current(id);
  let session = await ensureSession(engine, id, { mode, permissionMode });
  if (model && model !== session.model) void selectModel(engine, session, model);
  if (!(await session.modelSwitch)) {
    // The child was started before the model was available; a new one has it, or reports that it is gone.
    replaceChild(engine, session);
    session = await ensureSession(engine, id, { mode, permissionMode });
  }
  permit.check();
  const { usage } = session;
  if (!usage.totalKnown && (session === before || usage.seedSkipped)) {
    await seedUsage(engine, session);
  }
  return session;
}

/** Waits for exclusive operations on the session to end, except that a compaction is refused. */
async function untilFree(engine: Engine, id: string, permit: SessionPermit): Promise<void> {
  const { holds, authority } = engine;
  for (;;) {
    permit.check();
    if (holds.kind(id) === "compaction") {
      throw new ScheduledSessionBusyError(
        t(
          "Aguarde a compactação terminar antes de enviar.",
          "Wait for the compaction to finish before sending.",
        ),
      );
    }
    const busy = holds.released(id) ?? authority.retirement(id);
    if (!busy) return;
    await busy;
  }
}

/** Throws when the session can't take another turn now. */
export function ensureFree(engine: Engine, id: string): void {
  if (engine.holds.isAdmitting(id)) throw new ScheduledSessionBusyError();
  ensureNotWorkedOn(engine, id);
  ensureIdle(engine, id);
}

/**
 * Throws when another program works on the session: two agents in one conversation would each miss what the other
 * writes.
 */
export function ensureNotWorkedOn({ registry, table, worker }: Engine, id: string): void {
  if (table.current(id)?.run || !registry.workedOnBesides(worker).includes(id)) return;
  throw new ScheduledSessionBusyError(
    t(
      "Outra janela do aplicativo está trabalhando nesta sessão. Aguarde a execução terminar.",
      "Another window of the app is working on this session. Wait for the run to finish.",
    ),
  );
}

/**
 * Throws when another window has gone on with the conversation since the page read it: the message would take the place
 * of one that the page doesn't show.
 */
async function ensureSeen(engine: Engine, id: string, request: FollowUpRequest): Promise<void> {
  const { shownTurn } = request;
  if (shownTurn === undefined) return;
  const records = engine.turns.read(id);
  const there = records.get(harnessTurn(records, shownTurn));
  if (!there || there.waiting || there.unsent !== undefined) return;
  // The records may be longer than the conversation.
  const { entries } = await readTimeline(engine, id);
  if (!entries.some((entry) => entry.kind === "user" && entry.turnIndex >= shownTurn)) return;
  askToRead(engine, id, request);
}

/** Tells the page that the session rests: it then reads what is new, and sends the message again. */
function askToRead({ emit }: Engine, id: string, { turnId }: FollowUpRequest): never {
  emit(id, { type: "status", status: "idle" }, turnId);
  throw new OwnTurnError();
}

function ensureIdle(engine: Engine, id: string): void {
  const { table } = engine;
  if (table.current(id)?.run) throw new OwnTurnError();
}

/**
 * Records the turn before its child exists; answers whether the message is on record. Reads and writes the entry
 * without a wait in between, so that changes by the last turn are not lost.
 */
function recordFollowUp(
  engine: Engine,
  id: string,
  request: FollowUpRequest,
  model: string | undefined,
): boolean {
  const { registry, turns } = engine;
  const { prompt, mode, permissionMode, shownTurn, scheduledRunId } = request;
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const { raw = {} } = entry;
  const fromPerson = scheduledRunId === undefined;
  // A scheduled run's model and modes are for that run only.
  const chosen = fromPerson ? model : undefined;
  const modes = fromPerson ? { [MODE_KEY]: mode, [PERMISSION_MODE_KEY]: permissionMode } : {};
  // Whoever edits the first request may ask for something else: the name of the old one no longer fits.
  const isFirst = shownTurn === 0 && [...turns.read(id).values()].every(({ waiting }) => waiting);
  const isNamed = entry.title !== sessionTitle("") && !isFirst;
  const isAsBefore =
    Object.entries(modes).every(([key, value]) => raw[key] === value) &&
    (chosen ?? entry.model) === entry.model;
  // The list is long, so it is written only when something has changed.
  if (!isNamed || !isAsBefore) {
    registry.saveRegistry({
      [id]: {
        ...entry,
        raw: { ...raw, ...modes, ...(!isNamed && { [NAMED_KEY]: false }) },
        ...(chosen && { model: chosen }),
        ...(!isNamed && { title: sessionTitle(prompt) }),
      },
    });
  }
  const message = { prompt, mode, shownTurn, fromPerson };
  return recordMessage(engine, id, message) !== undefined;
}
