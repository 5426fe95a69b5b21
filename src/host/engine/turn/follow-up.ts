import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError, ScheduledSessionBusyError } from "../../environment/harness-errors.ts";
import type { AgentStartResult } from "../../harness/agent-harness.ts";
import type { SessionOpener } from "../children/open-session.ts";
import { sessionNotFound } from "../messages.ts";
import type { DeliveryLedger } from "../state/delivery-ledger.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority, SessionPermit } from "../state/session-authority.ts";
import type { SessionHolds } from "../state/session-holds.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import { MODE_KEY, PERMISSION_MODE_KEY, rawWithTurnMode, recordedTurnIndex } from "../turn-records.ts";
import { displayRecord } from "./compose-prompt.ts";
import type { TurnRequest } from "./launch-turn.ts";

export interface FollowUpNeeds {
  authority: SessionAuthority;
  holds: SessionHolds;
  table: SessionTable;
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  opener: Pick<SessionOpener, "ensure">;
  deliveries: DeliveryLedger;
  mentions: AgentMentions | undefined;
  /** Answers the selector of an available model; throws when it is none. */
  resolveModel(selector: string): Promise<string>;
  selectModel(session: LiveSession, selector: string): Promise<void>;
  seedUsage(session: LiveSession): Promise<void>;
  launch(session: LiveSession, request: TurnRequest): void;
  sessionsChanged(): void;
}

export interface FollowUpRequest extends TurnRequest {
  mode: AgentMode;
  permissionMode: PermissionMode;
  model: string | undefined;
}

/** Admits one more turn to a stored session. The session is taken before the first wait, so a second one is refused. */
export async function startFollowUp(
  needs: FollowUpNeeds,
  sessionId: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  if (needs.holds.isAdmitting(sessionId)) throw new ScheduledSessionBusyError();
  ensureIdle(needs, sessionId);
  const release = needs.holds.admit(sessionId, request.turnId);
  try {
    return await admitFollowUp(needs, sessionId, request);
  } finally {
    release();
  }
}

async function admitFollowUp(
  needs: FollowUpNeeds,
  id: string,
  request: FollowUpRequest,
): Promise<AgentStartResult> {
  const { authority, table, registry } = needs;
  const permit = authority.permit(id);
  await untilFree(needs, id, permit);
  if (!registry.getEntry(id)) throw new Error(sessionNotFound());
  ensureIdle(needs, id);
  const wanted = request.model?.trim();
  const model = wanted ? await needs.resolveModel(wanted) : undefined;
  permit.check();
  const turnIndex = recordFollowUp(needs, id, request, model);

  let session = await readySession(needs, id, request, model, permit);
  // An idle child may be replaced at any time: the message must not be lost with it.
  if (table.running(id) !== session) session = await readySession(needs, id, request, model, permit);
  permit.check();
  ensureIdle(needs, id);
  if (table.running(id) !== session) throw new InactiveTurnError();
  needs.launch(session, { ...request, turnIndex });
  needs.sessionsChanged();
  return { sessionId: id, model: session.model };
}

/** The session with a child that has the wished modes and model, and with its usage counted. */
async function readySession(
  needs: FollowUpNeeds,
  id: string,
  { mode, permissionMode }: FollowUpRequest,
  model: string | undefined,
  permit: SessionPermit,
): Promise<LiveSession> {
  permit.check();
  const before = needs.table.current(id);
  const session = await needs.opener.ensure(id, { mode, permissionMode });
  permit.check();
  // The prompt waits for it.
  if (model && model !== session.model) void needs.selectModel(session, model);
  const { usage } = session;
  if (!usage.totalKnown && (session === before || usage.seedSkipped)) {
    await needs.seedUsage(session);
  }
  return session;
}

/** A compaction is refused, everything else that has the session to itself is waited for. */
async function untilFree(
  { holds, authority }: FollowUpNeeds,
  id: string,
  permit: SessionPermit,
): Promise<void> {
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

function ensureIdle({ table }: FollowUpNeeds, id: string): void {
  if (table.current(id)?.run) throw new ScheduledSessionBusyError();
}

/**
 * Records the turn before its child is there. The entry is read here, with no wait before it is written, or the
 * record that the last turn left meanwhile would be lost. Answers the turn's index.
 */
function recordFollowUp(
  needs: FollowUpNeeds,
  id: string,
  request: FollowUpRequest,
  model: string | undefined,
): number | undefined {
  const { registry } = needs;
  const { prompt, mode, permissionMode } = request;
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const turnIndex = recordedTurnIndex(entry, request.turnIndex);
  const raw =
    turnIndex === undefined
      ? entry.raw
      : rawWithTurnMode(entry.raw, turnIndex, mode, displayRecord(needs, prompt));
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
