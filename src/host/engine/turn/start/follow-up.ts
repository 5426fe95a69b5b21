import { t } from "../../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../../environment/harness-errors.ts";
import type { AgentStartResult } from "../../../harness/agent-harness.ts";
import { ensureSession } from "../../children/open-session.ts";
import { replaceChild, retireOutrun } from "../../children/retire-idle.ts";
import { seedUsage } from "../../history/usage-seed.ts";
import { accountSettled } from "../../memory/project-memory-guard.ts";
import { sessionNotFound } from "../../messages.ts";
import { lastRecorded, recordMessage } from "../../records/message-record.ts";
import { MODE_KEY, PERMISSION_MODE_KEY } from "../../records/stored-modes.ts";
import type { Engine } from "../../state/engine.ts";
import type { LiveSession } from "../../state/sessions/live-session.ts";
import type { SessionPermit } from "../../state/sessions/session-authority.ts";
import type { TurnRequest } from "../launch-turn.ts";
import { launchTurn } from "../launch-turn.ts";
import { selectModel } from "../session-model.ts";

interface FollowUpRequest extends Omit<TurnRequest, "recordedTurn"> {
  /** As the page counts. */
  shownTurn: number | undefined;
  mode: AgentMode;
  permissionMode: PermissionMode;
  model: string | undefined;
}

/** Admits one more turn to a stored session. The session is taken before the first wait, so a second one is refused. */
export async function startFollowUp(
  engine: Engine,
  sessionId: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  if (engine.holds.isAdmitting(sessionId)) throw new ScheduledSessionBusyError();
  ensureNotWorkedOn(engine, sessionId);
  ensureIdle(engine, sessionId);
  const release = engine.holds.admit(sessionId, request.turnId);
  try {
    return await admitFollowUp(engine, sessionId, request);
  } finally {
    release();
  }
}

async function admitFollowUp(
  engine: Engine,
  id: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  const { authority, table, registry } = engine;
  const permit = authority.permit(id);
  await untilFree(engine, id, permit);
  if (!registry.getEntry(id)) throw new Error(sessionNotFound());
  ensureIdle(engine, id);
  const wanted = request.model?.trim();
  const model = wanted ? await engine.resolveModel(wanted) : undefined;
  permit.check();
  // Another program may have begun meanwhile; from here on it sees that this one has.
  ensureNotWorkedOn(engine, id);
  // First: the list of sessions remembers only who worked there last.
  retireOutrun(engine, id);
  registry.touchSession(id, engine.worker);
  const isRecorded = recordFollowUp(engine, id, request, model);
  try {
    await accountSettled(engine);
    let session = await readySession(engine, id, request, model, permit);
    // An idle child may be replaced at any time: the message must not be lost with it.
    if (table.running(id) !== session) session = await readySession(engine, id, request, model, permit);
    permit.check();
    ensureIdle(engine, id);
    if (table.running(id) !== session) throw new InactiveTurnError();
    // Looked up again: a child without the old conversation has begun a new one.
    const recordedTurn = isRecorded ? lastRecorded(engine, id) : undefined;
    launchTurn(engine, session, { ...request, recordedTurn });
    engine.sessionsChanged();
    return { sessionId: id, model: session.model };
  } catch (error) {
    const recordedTurn = lastRecorded(engine, id);
    // A host that ends can't give the text back: it stays on record for the next start.
    const isReturned = isRecorded && !authority.disposed;
    if (isReturned && recordedTurn !== undefined) engine.turns.withdraw(id, recordedTurn);
    registry.touchSession(id);
    throw error;
  }
}

/** The session with a child that has the wished modes and model, and with its usage counted. */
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
    // It was started before the model was on offer; a new one has it, or tells that it is gone.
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

/** A compaction is refused, everything else that has the session to itself is waited for. */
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

/** Two agents in one conversation would each miss what the other writes. */
export function ensureNotWorkedOn({ registry, worker }: Engine, id: string): void {
  if (!registry.workedOnBesides(worker).includes(id)) return;
  throw new ScheduledSessionBusyError(
    t(
      "Outra janela do aplicativo está trabalhando nesta sessão. Aguarde a execução terminar.",
      "Another window of the app is working on this session. Wait for the run to finish.",
    ),
  );
}

function ensureIdle(engine: Engine, id: string): void {
  const { table } = engine;
  if (table.current(id)?.run) throw new ScheduledSessionBusyError();
}

/**
 * Records the turn before its child is there. The entry is read here, with no wait before it is written, or what
 * the last turn left meanwhile would be lost. Answers whether the message is on record.
 */
function recordFollowUp(
  engine: Engine,
  id: string,
  request: FollowUpRequest,
  model: string | undefined,
): boolean {
  const { registry } = engine;
  const { prompt, mode, permissionMode, shownTurn, scheduledRunId } = request;
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const { raw = {} } = entry;
  const isNamed = entry.title !== sessionTitle("");
  const isAsBefore =
    raw[MODE_KEY] === mode &&
    raw[PERMISSION_MODE_KEY] === permissionMode &&
    (model ?? entry.model) === entry.model;
  // The list is written for what it doesn't say yet: it is long.
  if (!isNamed || !isAsBefore) {
    registry.saveRegistry({
      [id]: {
        ...entry,
        raw: { ...raw, [MODE_KEY]: mode, [PERMISSION_MODE_KEY]: permissionMode },
        ...(model && { model }),
        ...(!isNamed && { title: sessionTitle(prompt) }),
      },
    });
  }
  const message = { prompt, mode, shownTurn, fromPerson: scheduledRunId === undefined };
  return recordMessage(engine, id, message) !== undefined;
}
