import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import { RpcError } from "../../harness/child/pending-commands.ts";
import { declineAll } from "../cards/open-cards.ts";
import { stopChild } from "../children/child-exit.ts";
import { ABORT_TIMEOUT_MS } from "../limits.ts";
import { takeBackUnsent } from "../records/message-record.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import { isLive, type TurnRun } from "../state/turns/turn-run.ts";
import { composePrompt } from "../turn/compose-prompt.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { ensureNotWorkedOn } from "../turn/start/follow-up.ts";
import { finishCheckpoint } from "../turn/turn-checkpoint.ts";

/** Stops a session for the person, unless another program works on it, which this one can't stop. */
export async function stopSession(engine: Engine, key: string): Promise<void> {
  const sessionId = engine.table.idOf(key);
  ensureNotWorkedOn(engine, sessionId);
  await cancelSession(engine, sessionId);
}

/** Ends the turn at once and settles when its child is gone. Without a turn it only refuses the open cards. */
export async function cancelSession(engine: Engine, key: string): Promise<void> {
  const { authority, table } = engine;
  const sessionId = table.idOf(key);
  authority.noteCancellation(sessionId);
  const subagentsEnded = cancelSubagents(engine, sessionId);
  void engine.openings.abort(sessionId);
  const retirement = authority.retirement(sessionId);
  if (retirement) return retirement;
  const session = table.current(sessionId);
  if (!session) return;
  const { run } = session;
  if (run && isLive(session, run)) {
    await authority.retire(sessionId, () => retireTurn(engine, session, run, subagentsEnded));
  } else declineAll(engine, session);
}

export async function cancelScheduledRun(
  engine: Engine,
  sessionId: string,
  turnId: string,
): Promise<boolean> {
  const run = engine.table.current(sessionId)?.run;
  if (!run?.scheduledRunId || run.turnId !== turnId) return false;
  await cancelSession(engine, sessionId);
  return true;
}

/** Settles when the commands of the subagents have stopped; never rejects. */
async function cancelSubagents(engine: Engine, sessionId: string): Promise<void> {
  const { registry, subagents } = engine;
  const entry = registry.getEntry(sessionId);
  try {
    // Runs from an earlier start of the host are only on record: stopping them needs the manager, which may not exist
    // yet.
    const runner = entry && !entry.subagent ? subagents?.obtain() : subagents?.existing();
    await runner?.cancelParent(sessionId);
  } catch (error) {
    log("subagents", "Could not cancel child runs:", errorMessage(error));
  }
}

/**
 * Runs up to its first `await` without a break: that ends the turn and removes the session from the table, so that
 * nothing can join it.
 */
async function retireTurn(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  subagentsEnded: Promise<void>,
): Promise<void> {
  const { table, authority } = engine;
  const { child, id } = session;
  const hooksEnded = run.hooks?.abort();
  const isDelegatedOnly = run.delegated && !run.sent && !authority.isClosing(id);
  run.cancelled = true;
  session.stopped = run;
  // Its subagents' last steps count for it too.
  engine.workBetween.set(id, run.work);
  const abort = () => (child.alive ? acknowledgeAbort(child) : undefined);
  // The end of the turn refuses the open cards. An agent that isn't told first that it has to stop would then take the
  // next step.
  const aborted = isDelegatedOnly ? undefined : abort();
  finishTurn(engine, session, "cancelled");
  table.remove(session);
  try {
    if (isDelegatedOnly) handOver(engine, session, run);
    await (aborted ?? abort());
  } catch (error) {
    log("omp", "falha ao abortar; encerrando o processo:", errorMessage(error));
  }
  stopChild(engine, child);
  // Wait for the subagents' commands, since files that they write while stopping belong to the turn too.
  await subagentsEnded;
  engine.workBetween.delete(id);
  finishCheckpoint(engine, session, run);
  if (isDelegatedOnly) {
    takeBackUnsent(engine, session, run);
    // Readers of the conversation get the request back if the agent had no time to write it down.
    engine.emit(id, { type: "timeline-invalidated" });
  }
  await hooksEnded;
}

/**
 * Hands the agent the request although the turn was stopped: only a request in the conversation shows what its
 * subagents did and lets their changes be undone. An abort follows at once, so that the agent does not work on it.
 */
function handOver(engine: Engine, session: LiveSession, run: TurnRun): void {
  const { prompt, recordedTurn } = run;
  const message = composePrompt(engine, session, prompt, { explainReferences: false, recordedTurn });
  run.sent = true;
  session.child.request("prompt", { message }).catch((error) => {
    if (error instanceof RpcError) run.sent = false;
  });
}

async function acknowledgeAbort(child: HarnessChild): Promise<void> {
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    const message = t(
      "O cancelamento do agente excedeu o tempo limite.",
      "The agent cancellation timed out.",
    );
    timer = setTimeout(() => reject(new Error(message)), ABORT_TIMEOUT_MS).unref();
  });
  try {
    await Promise.race([child.request("abort"), timeout]);
  } finally {
    clearTimeout(timer);
  }
}
