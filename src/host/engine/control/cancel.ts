import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { OpenCards } from "../cards/open-cards.ts";
import type { SessionOpener } from "../children/open-session.ts";
import { ABORT_TIMEOUT_MS } from "../limits.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import type { SessionTable } from "../state/session-table.ts";
import type { SubagentAccess } from "../state/subagent-access.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { isLive, type TurnRun } from "../state/turn-run.ts";

export interface CancelNeeds {
  authority: SessionAuthority;
  table: SessionTable;
  opener: Pick<SessionOpener, "abort">;
  cards: Pick<OpenCards, "declineAll">;
  control: TurnControl;
  registry: Pick<RegistryAccess, "getEntry">;
  subagents: SubagentAccess | undefined;
}

/** Ends the turn at once; settles when its child is gone. Without a turn it only releases the open cards. */
export async function cancelSession(needs: CancelNeeds, key: string): Promise<void> {
  const { authority, table } = needs;
  const sessionId = table.idOf(key);
  authority.noteCancellation(sessionId);
  cancelSubagents(needs, sessionId);
  void needs.opener.abort(sessionId);
  const retirement = authority.retirement(sessionId);
  if (retirement) return retirement;
  const session = table.current(sessionId);
  if (!session) return;
  const { run } = session;
  if (run && isLive(session, run)) await authority.retire(sessionId, () => retireTurn(needs, session, run));
  else needs.cards.declineAll(session);
}

export async function cancelScheduledRun(
  needs: CancelNeeds,
  sessionId: string,
  turnId: string,
): Promise<boolean> {
  const run = needs.table.current(sessionId)?.run;
  if (!run?.scheduledRunId || run.turnId !== turnId) return false;
  await cancelSession(needs, sessionId);
  return true;
}

function cancelSubagents({ registry, subagents }: CancelNeeds, sessionId: string): void {
  const entry = registry.getEntry(sessionId);
  // Runs of an earlier start of the host are on record only: whoever knows them may have to be made first.
  const runner = entry && !entry.subagent ? subagents?.obtain() : subagents?.existing();
  runner
    ?.cancelParent(sessionId)
    .catch((error) => log("subagents", "Could not cancel child runs:", errorMessage(error)));
}

/** Up to its first wait this ends the turn and takes the session off the table, so that nothing more joins it. */
async function retireTurn(
  { table, control }: CancelNeeds,
  session: LiveSession,
  run: TurnRun,
): Promise<void> {
  const { child } = session;
  const hooksEnded = run.hooks?.abort();
  run.cancelled = true;
  control.end(session, "cancelled");
  table.remove(session);
  try {
    if (child.alive) await acknowledgeAbort(child);
  } catch (error) {
    log("omp", "falha ao abortar; encerrando o processo:", errorMessage(error));
  }
  control.stopChild(child);
  await hooksEnded;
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
