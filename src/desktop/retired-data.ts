import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { carryOverPracticeMemory } from "../host/memory/carried-memory.ts";
import { scrubRegistryRawField } from "../host/sessions/registry-store.ts";
import { removeUnfinishedWrites, storeRoot } from "../host/state/state-directory.ts";
import { errorMessage } from "../shared/text/error-message.ts";

/**
 * Removes files that no version uses any more, and unfinished ones. What can't be removed is tried again at the next
 * start.
 */
export function removeRetiredData(): void {
  try {
    removeUnfinishedWrites();
    // A folder of this name with other content belongs to another program.
    const signIn = join(storeRoot(), "codex");
    if (existsSync(join(signIn, "auth.json"))) rmSync(signIn, { recursive: true, force: true });
  } catch {
    console.error("[desktop] could not remove retired ChatGPT authentication credentials");
  }
  try {
    carryOverPracticeMemory();
  } catch (error) {
    console.error("[desktop] could not carry over project memories:", errorMessage(error));
  }
  if (!scrubRegistryRawField("vorqCloudClone")) {
    console.error("[desktop] could not migrate retired cloud repository metadata");
  }
}
