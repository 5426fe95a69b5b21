import { t } from "../../../shared/language/ui-language.ts";
import type { CompactResult } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asNumber } from "../../../shared/text/json-values.ts";
import { REQUEST_TIMEOUT_CODE, RpcError } from "../../harness/child/child-channel.ts";
import type { SessionOpener } from "../children/open-session.ts";
import type { MemoryGuard } from "../memory/project-memory-guard.ts";
import { sessionNotFound, subagentsBelongToParent } from "../messages.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import { compactionDetail, completedCompaction, contextTokens } from "../stream/compaction-events.ts";
import type { Emit } from "../stream/emit.ts";
import { foldUsage } from "../stream/session-usage.ts";
import { type ExclusiveNeeds, withExclusive } from "./exclusive.ts";

export interface CompactNeeds extends ExclusiveNeeds {
  emit: Emit;
  authority: SessionAuthority;
  registry: Pick<RegistryAccess, "getEntry">;
  opener: Pick<SessionOpener, "ensure">;
  memory: Pick<MemoryGuard, "assertCurrent" | "checkAccess">;
  childOnly: boolean;
}

/** Has the child summarise the earlier conversation. What goes wrong after it has begun is an answer, not a failure. */
export async function compactSession(needs: CompactNeeds, sessionId: string): Promise<CompactResult> {
  const entry = needs.registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  if (entry.subagent || needs.childOnly) throw new Error(subagentsBelongToParent());
  refuseWhileBusy(needs, sessionId);
  const hold = needs.holds.kind(sessionId);
  if (hold === "compaction") throw new Error(alreadyCompacting());
  if (hold === "rewind") throw new Error(waitForRewind());
  return withExclusive(needs, sessionId, "compaction", async () => {
    await needs.authority.retirement(sessionId);
    const session = await needs.opener.ensure(sessionId);
    refuseWhileBusy(needs, sessionId);
    if (session.readers > 0) throw new Error(waitForHistory());
    return compact(needs, session);
  });
}

async function compact(needs: CompactNeeds, session: LiveSession): Promise<CompactResult> {
  const { emit, memory, table, control } = needs;
  emit(session.id, { type: "compaction", phase: "started", trigger: "manual" });
  try {
    memory.assertCurrent(session);
    const answer = await session.child.request("compact");
    memory.assertCurrent(session);
    const tokensAfter = await contextTokens(session);
    foldUsage(session, tokensAfter);
    emit(session.id, completedCompaction("manual", asNumber(answer.tokensBefore), tokensAfter));
    return { compacted: true };
  } catch (error) {
    // It may still be folding: the next turn gets another child.
    const timedOut = error instanceof RpcError && error.code === REQUEST_TIMEOUT_CODE;
    if (timedOut && table.remove(session)) control.stopChild(session.child);
    const message = compactionDetail(errorMessage(error));
    emit(session.id, { type: "compaction", phase: "failed", trigger: "manual", message });
    return { compacted: false, message };
  }
}

function refuseWhileBusy({ table, holds }: CompactNeeds, sessionId: string): void {
  if (!table.current(sessionId)?.run && !holds.isAdmitting(sessionId)) return;
  throw new Error(
    t(
      "Aguarde o turno atual terminar antes de compactar.",
      "Wait for the current turn to finish before compacting.",
    ),
  );
}

const alreadyCompacting = () =>
  t("A sessão já está sendo compactada.", "The session is already being compacted.");

const waitForRewind = () =>
  t("Aguarde o retrocesso terminar antes de compactar.", "Wait for the rewind to finish before compacting.");

const waitForHistory = () =>
  t("Aguarde o histórico carregar antes de compactar.", "Wait for the history to load before compacting.");
