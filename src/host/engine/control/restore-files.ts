import { basename, dirname, isAbsolute, join } from "node:path";
import type { TurnRestorePreview, TurnRestoreResult } from "../../../shared/protocol/agent-events.ts";
import { canonicalPath } from "../../files/path-containment.ts";
import type { CapturedCheckpoint } from "../../git/checkpoint-capture.ts";
import { applyRestore, changedBetween, planRestore } from "../../git/checkpoint-restore.ts";
import { repoInfo } from "../../git/repository.ts";
import { runGit } from "../../git/run-git.ts";
import type { Engine } from "../state/engine.ts";
import { harnessTurnIndex, turnCheckpointsFromRaw } from "../turn-records.ts";

/** What bringing the files back to the start of the shown turn would change. */
export async function planTurnRestore(
  engine: Engine,
  sessionId: string,
  shownIndex: number,
): Promise<TurnRestorePreview> {
  const found = await resolveCheckpoint(engine, sessionId, shownIndex);
  if (typeof found === "string") return { available: false, reason: found, restored: [], deleted: [] };
  const { restored, deleted } = await planRestore(found.checkpoint, found.paths);
  const available = restored.length + deleted.length > 0;
  return { available, ...(!available && { reason: "nothing-to-do" }), restored, deleted };
}

export async function restoreTurn(
  engine: Engine,
  sessionId: string,
  shownIndex: number,
): Promise<TurnRestoreResult> {
  const found = await resolveCheckpoint(engine, sessionId, shownIndex);
  if (typeof found === "string") return { restored: [], deleted: [], failed: [], reason: found };
  const plan = await planRestore(found.checkpoint, found.paths);
  const { failed, skipped } = await applyRestore(found.checkpoint, plan);
  return { restored: plan.restored, deleted: plan.deleted.filter((path) => !skipped.includes(path)), failed };
}

/** The snapshot from the start of the turn, and every path that this turn or a later one changed. */
async function resolveCheckpoint(
  engine: Engine,
  sessionId: string,
  shownIndex: number,
): Promise<{ checkpoint: CapturedCheckpoint; paths: string[] } | "no-checkpoint" | "no-repo"> {
  const { registry } = engine;
  await engine.snapshots.settled(sessionId);
  const entry = registry.getEntry(sessionId);
  const records = turnCheckpointsFromRaw(entry?.raw);
  const turnIndex = harnessTurnIndex(entry?.raw, shownIndex);
  const commit = records.get(turnIndex)?.commit;
  if (!entry || !commit) return "no-checkpoint";
  const repository = await repoInfo(entry.cwd);
  if (!repository) return "no-repo";
  const { repoRoot } = repository;
  const exists = await runGit(["cat-file", "-e", `${commit}^{commit}`], repoRoot);
  if (!exists.ok) return "no-checkpoint";

  const paths = new Set<string>();
  for (const [index, record] of records) {
    if (index < turnIndex) continue;
    const changed =
      record.commit && record.endCommit
        ? await changedBetween(repoRoot, record.commit, record.endCommit)
        : record.paths.map((path) => realLocation(entry.cwd, path));
    for (const path of changed) paths.add(path);
  }
  return { checkpoint: { commit, repoRoot }, paths: [...paths] };
}

/** Tools name files as seen from the session's folder, and maybe through links; git goes by the real folders. */
function realLocation(cwd: string, path: string): string {
  const absolute = isAbsolute(path) ? path : join(cwd, path);
  return join(canonicalPath(dirname(absolute)), basename(absolute));
}
