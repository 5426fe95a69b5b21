import { rmSync } from "node:fs";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { Engine } from "../state/engine.ts";

/** Stops the child; `childDied` has run when this returns. */
export function stopChild(engine: Engine, child: HarnessChild): void {
  const record = engine.children.of(child);
  if (record) removeMemoryPrompt(record.prepared, record.memory);
  child.kill();
}

/** Stops the session's subagents, if there are any. */
export function cancelChildRuns({ subagents }: Engine, sessionId: string): void {
  const running = subagents?.existing()?.cancelParent(sessionId);
  running?.catch((error) => log("subagents", "Could not cancel child runs:", errorMessage(error)));
}

/** Deletes the private file with the person's preferences for this child. */
export function removeMemoryPrompt(prepared: HarnessSpawn, memory: ProjectMemorySnapshot | null): void {
  if (!memory?.prompt || !prepared.systemPromptFile) return;
  try {
    rmSync(prepared.systemPromptFile, { force: true });
  } catch (error) {
    log("omp", "Could not remove the private memory prompt:", errorMessage(error));
  }
}
