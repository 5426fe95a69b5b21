import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { replayUsage } from "../../harness/history/usage.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import type { Engine } from "../state/engine.ts";
import { contextWindow, type LiveSession } from "../state/sessions/live-session.ts";
import { readHistory } from "./read-history.ts";

/** Counts the session's usage so far from its history. A turn that starts meanwhile counts its own. */
export async function seedUsage(engine: Engine, session: LiveSession): Promise<void> {
  if (session.run) return;
  session.usage.seedSkipped = false;
  const unchanged = watchForTurns(session);
  try {
    const records = await readHistory(session, { guard: () => assertCurrentMemory(engine, session) });
    if (!unchanged()) return;
    session.usage.last = replayUsage(records, session.model, contextWindow(session));
    session.usage.totalKnown = true;
  } catch (error) {
    if (unchanged()) {
      session.usage.last = undefined;
      session.usage.totalKnown = false;
    }
    log("omp", "Could not load session token totals:", errorMessage(error));
  }
}

/** Answers a function that tells whether the session has been idle ever since. */
export function watchForTurns(session: LiveSession): () => boolean {
  const { assistantSeq, run } = session;
  return () => !run && !session.run && session.assistantSeq === assistantSeq;
}
