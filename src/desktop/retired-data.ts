import { existsSync, rmSync } from "node:fs";
import { join } from "node:path";
import { scrubRegistryRawField } from "../host/sessions/registry-store.ts";
import { removeUnfinishedWrites, storeRoot } from "../host/state/state-directory.ts";

/**
 * Removes what earlier versions kept and no version reads any more, and what was never finished. Failures are tried
 * again at the next start.
 */
export function removeRetiredData(): void {
  try {
    removeUnfinishedWrites();
    // A folder of this name that holds anything else is somebody else's.
    const signIn = join(storeRoot(), "codex");
    if (existsSync(join(signIn, "auth.json"))) rmSync(signIn, { recursive: true, force: true });
  } catch {
    console.error("[desktop] could not remove retired ChatGPT authentication credentials");
  }
  if (!scrubRegistryRawField("vorqCloudClone")) {
    console.error("[desktop] could not migrate retired cloud repository metadata");
  }
}
