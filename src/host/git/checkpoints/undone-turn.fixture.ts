/*
 * Takes a test through a whole undo, where the paths that differ between two commits feed the plan
 * and the plan feeds the restore.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { captureCheckpoint } from "./checkpoint-capture.ts";
import { applyRestore } from "./checkpoint-restore.ts";
import { changedBetween } from "./compare-snapshots.ts";
import { planRestore } from "./restore-plan.ts";

/** Runs `turn` between two checkpoints, then undoes it. */
export async function undo(root: string, turn: () => void) {
  const since = Date.now();
  const before = await captureCheckpoint(root, "session", "1");
  // Not awaited, so `turn` must finish its writes synchronously to have them in the second
  // checkpoint.
  turn();
  const after = await captureCheckpoint(root, "session", "1-end", "after work");
  if (!before || !after) throw new Error("no checkpoint");
  // One pair of commits goes in, so one list is taken out; a missing one counts as empty.
  const [paths = []] = await changedBetween(root, [[before.commit, after.commit]]);
  const plan = await planRestore(before, paths, undefined, since);
  return { plan, paths, before, outcome: await applyRestore(before, plan) };
}

export const read = (root: string, path: string) => readFileSync(join(root, path), "utf8");
