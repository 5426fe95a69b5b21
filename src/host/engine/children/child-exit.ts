import { rmSync } from "node:fs";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { Engine } from "../state/engine.ts";

/** The exit of a child runs `childDied` before this returns. */
export function stopChild(engine: Engine, child: HarnessChild): void {
  const record = engine.children.of(child);
  if (record) removeMemoryPrompt(record.prepared, record.memory);
  child.kill();
}

/** Ends the runs of the session's subagents, if anything has started some. */
export function cancelChildRuns({ subagents }: Engine, sessionId: string): void {
  const running = subagents?.existing()?.cancelParent(sessionId);
  running?.catch((error) => log("subagents", "Could not cancel child runs:", errorMessage(error)));
}

/** Deletes the private file through which the child got the person's preferences. */
export function removeMemoryPrompt(prepared: HarnessSpawn, memory: ProjectMemorySnapshot | null): void {
  if (!memory?.prompt || !prepared.systemPromptFile) return;
  try {
    rmSync(prepared.systemPromptFile, { force: true });
  } catch (error) {
    log("omp", "Could not remove the private memory prompt:", errorMessage(error));
  }
}
