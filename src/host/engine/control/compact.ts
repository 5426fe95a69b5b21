/*
 * Compacts a session's conversation at the user's request. `compactSession` first refuses what
 * can't be compacted now, then takes the exclusive hold, gets a live child and hands over to
 * `compact`. That sends the request and tells the outcome twice: as an event for those who watch
 * the session, and as the result for the caller. Refusals throw before the "started" event, so
 * they leave no compaction open on the page.
 */
import { t } from "../../../shared/language/ui-language.ts";
import type { CompactResult } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asNumber } from "../../../shared/text/json-values.ts";
import { REQUEST_TIMEOUT_CODE, RpcError } from "../../harness/child/pending-commands.ts";
import { stopChild } from "../children/child-exit.ts";
import { ensureSession } from "../children/open-session.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { sessionNotFound, subagentsBelongToParent } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { compactionDetail, completedCompaction, contextTokens } from "../stream/compaction-events.ts";
import { foldUsage } from "../stream/session-usage.ts";
import { ensureNotWorkedOn } from "../turn/start/follow-up.ts";
import { withExclusive } from "./exclusive.ts";

/**
 * Has the child summarise the earlier conversation. A failure after that has begun is reported in the answer, not
 * thrown.
 */
export async function compactSession(engine: Engine, sessionId: string): Promise<CompactResult> {
  const entry = engine.registry.getEntry(sessionId);
  if (!entry) throw new Error(sessionNotFound());
  if (entry.subagent || engine.childOnly) throw new Error(subagentsBelongToParent());
  // Checked before the hold is asked for, so that the caller hears of a running turn at once.
  refuseWhileBusy(engine, sessionId);
  ensureNotWorkedOn(engine, sessionId);
  // `withExclusive` would wait for an earlier holder. Without this check, a second request would
  // queue and compact the fresh summary again. Holds of another kind than these two are waited
  // for.
  const hold = engine.holds.kind(sessionId);
  if (hold === "compaction") throw new Error(alreadyCompacting());
  if (hold === "rewind") throw new Error(waitForRewind());
  return withExclusive(engine, sessionId, "compaction", async () => {
    await engine.authority.retirement(sessionId);
    const session = await ensureSession(engine, sessionId);
    // Checked again, because a turn may have begun during the waits for the hold, the retirement
    // and the child.
    refuseWhileBusy(engine, sessionId);
    if (session.readers > 0) throw new Error(waitForHistory());
    return compact(engine, session);
  });
}

async function compact(engine: Engine, session: LiveSession): Promise<CompactResult> {
  const { emit, table } = engine;
  emit(session.id, { type: "compaction", phase: "started", trigger: "manual" });
  try {
    assertCurrentMemory(engine, session);
    const answer = await session.child.request("compact");
    // The request can take long, so the memory is checked on both sides of it. If this second
    // check throws, the compaction is reported as failed although the child has answered.
    assertCurrentMemory(engine, session);
    const tokensAfter = await contextTokens(session);
    foldUsage(session, tokensAfter);
    emit(session.id, completedCompaction("manual", asNumber(answer.tokensBefore), tokensAfter));
    return { compacted: true };
  } catch (error) {
    // The child may still be compacting, so the next turn gets another one.
    const timedOut = error instanceof RpcError && error.code === REQUEST_TIMEOUT_CODE;
    // Stops the child only if this call took the session out of the table. After any other error
    // the child stays in use.
    if (timedOut && table.remove(session)) stopChild(engine, session.child);
    const message = compactionDetail(errorMessage(error));
    emit(session.id, { type: "compaction", phase: "failed", trigger: "manual", message });
    return { compacted: false, message };
  }
}

function refuseWhileBusy(engine: Engine, sessionId: string): void {
  const { table, holds } = engine;
  // Either one is enough to refuse: a run in the table, or a request that is still being admitted.
  if (!table.current(sessionId)?.run && !holds.isAdmitting(sessionId)) return;
  throw new Error(
    t(
      "Aguarde o turno atual terminar antes de compactar.",
      "Wait for the current turn to finish before compacting.",
    ),
  );
}

/**
 * A function, so that the language is chosen when the error is thrown, not when the module loads.
 */
const alreadyCompacting = () =>
  t("A sessão já está sendo compactada.", "The session is already being compacted.");

const waitForRewind = () =>
  t("Aguarde o retrocesso terminar antes de compactar.", "Wait for the rewind to finish before compacting.");

const waitForHistory = () =>
  t("Aguarde o histórico carregar antes de compactar.", "Wait for the history to load before compacting.");
