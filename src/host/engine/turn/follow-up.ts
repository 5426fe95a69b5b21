import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../environment/harness-errors.ts";
import type { AgentStartResult } from "../../harness/agent-harness.ts";
import { ensureSession } from "../children/open-session.ts";
import { seedUsage } from "../history/usage-seed.ts";
import { sessionNotFound } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { SessionPermit } from "../state/session-authority.ts";
import { MODE_KEY, PERMISSION_MODE_KEY, rawWithTurnMode, recordedTurnIndex } from "../turn-records.ts";
import { displayRecord } from "./compose-prompt.ts";
import type { TurnRequest } from "./launch-turn.ts";
import { launchTurn } from "./launch-turn.ts";
import { selectModel } from "./session-model.ts";

export interface FollowUpRequest extends TurnRequest {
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
  const turnIndex = recordFollowUp(engine, id, request, model);

  let session = await readySession(engine, id, request, model, permit);
  // An idle child may be replaced at any time: the message must not be lost with it.
  if (table.running(id) !== session) session = await readySession(engine, id, request, model, permit);
  permit.check();
  ensureIdle(engine, id);
  if (table.running(id) !== session) throw new InactiveTurnError();
  launchTurn(engine, session, { ...request, turnIndex });
  engine.sessionsChanged();
  return { sessionId: id, model: session.model };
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
  const session = await ensureSession(engine, id, { mode, permissionMode });
  permit.check();
  // The prompt waits for it.
  if (model && model !== session.model) void selectModel(engine, session, model);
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
      throw new Error(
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

function ensureIdle(engine: Engine, id: string): void {
  const { table } = engine;
  if (table.current(id)?.run) throw new ScheduledSessionBusyError();
}

/**
 * Records the turn before its child is there. The entry is read here, with no wait before it is written, or the
 * record that the last turn left meanwhile would be lost. Answers the turn's index.
 */
function recordFollowUp(
  engine: Engine,
  id: string,
  request: FollowUpRequest,
  model: string | undefined,
): number | undefined {
  const { registry } = engine;
  const { prompt, mode, permissionMode } = request;
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const turnIndex = recordedTurnIndex(entry, request.turnIndex);
  const raw =
    turnIndex === undefined
      ? entry.raw
      : rawWithTurnMode(entry.raw, turnIndex, mode, displayRecord(engine, prompt));
  registry.saveRegistry({
    [id]: {
      ...entry,
      updatedAt: Date.now(),
      raw: { ...raw, [MODE_KEY]: mode, [PERMISSION_MODE_KEY]: permissionMode },
      ...(model && { model }),
      ...(entry.title === sessionTitle("") && { title: sessionTitle(prompt) }),
    },
  });
  return turnIndex;
}
