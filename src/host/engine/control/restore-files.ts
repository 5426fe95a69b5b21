import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import type { TurnRestorePreview, TurnRestoreResult } from "../../../shared/protocol/agent-events.ts";
import { canonicalPath, isInsideProject } from "../../files/path-containment.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import {
  applyRestore,
  changedBetween,
  liesInOtherRepository,
  planRestore,
  presentTree,
} from "../../git/checkpoints/checkpoint-restore.ts";
import type { WorkingTree } from "../../git/checkpoints/working-tree.ts";
import { runGit } from "../../git/command/run-git.ts";
import { repositoryFolders } from "../../git/repository.ts";
import { harnessTurn, type TurnRecord, type TurnRecords } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";

/** What bringing the files back to the start of the shown turn would change. */
export async function planTurnRestore(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
): Promise<TurnRestorePreview> {
  const found = await resolveCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { available: false, reason: found, restored: [], deleted: [] };
  const { checkpoint, paths, present } = found;
  const { restored, deleted, leftOut } = await planRestore(checkpoint, paths, present);
  const available = restored.length + deleted.length > 0;
  const since = available ? await changedByOthers(engine, sessionId, found) : new Set();
  const changedSince = [...restored, ...deleted].filter((path) => since.has(path));
  return {
    available,
    ...(!available && { reason: "nothing-to-do" }),
    restored,
    deleted,
    ...(changedSince.length > 0 && { changedSince }),
    ...(leftOut.length > 0 && { leftOut }),
  };
}

export async function restoreTurn(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
): Promise<TurnRestoreResult> {
  const found = await resolveCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { restored: [], deleted: [], failed: [], reason: found };
  const plan = await planRestore(found.checkpoint, found.paths, found.present);
  const { failed, skipped } = await applyRestore(found.checkpoint, plan);
  const deleted = plan.deleted.filter((path) => !skipped.includes(path));
  if (plan.restored.length + deleted.length > failed.length) {
    for (const turn of found.records.keys()) engine.turns.add(sessionId, turn, { undone: true });
  }
  return {
    restored: plan.restored,
    deleted,
    failed: [...failed, ...plan.leftOut],
  };
}

/** The files, as full paths, that the recorded turn or a later one changed. */
export async function changedSinceTurn(
  { registry, turns }: Engine,
  sessionId: string,
  recordedTurn: number,
): Promise<string[]> {
  const cwd = registry.getEntry(sessionId)?.cwd ?? "";
  const repository = await repositoryFolders(cwd);
  if (!repository) return [];
  const since = [...turns.read(sessionId)].filter(([turn]) => turn >= recordedTurn);
  const paths = await changedPaths(repository.root, cwd, new Map(since), null);
  return paths.map((path) => join(repository.root, path));
}

interface FoundCheckpoint {
  /** The records from the turn on. */
  records: TurnRecords;
  checkpoint: CapturedCheckpoint;
  /** Every path that the turn or a later one changed. */
  paths: string[];
  present: WorkingTree | null;
}

async function resolveCheckpoint(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
): Promise<FoundCheckpoint | "no-checkpoint" | "no-repo"> {
  const { registry, turns, authority, snapshots } = engine;
  await authority.retirement(sessionId);
  await snapshots.settled(sessionId);
  const cwd = registry.getEntry(sessionId)?.cwd;
  const all = turns.read(sessionId);
  const first = harnessTurn(all, shownTurn);
  const { commit, leftOut } = all.get(first) ?? {};
  if (cwd === undefined || !commit) return "no-checkpoint";
  const repository = await repositoryFolders(cwd);
  if (!repository) return "no-repo";
  const { root } = repository;
  if (!(await runGit(["cat-file", "-e", `${commit}^{commit}`], root)).ok) return "no-checkpoint";

  const records = new Map([...all].filter(([turn]) => turn >= first));
  const present = await presentTree(root);
  return {
    ...{ records, present },
    checkpoint: { commit, repoRoot: root, ...(leftOut && { leftOut: [...leftOut] }) },
    paths: await changedPaths(root, cwd, records, present),
  };
}

/** What these turns changed. One that was cut off lasted until the next one began, or until now. */
async function changedPaths(
  root: string,
  cwd: string,
  records: TurnRecords,
  present: WorkingTree | null,
): Promise<string[]> {
  const paths = new Set<string>();
  const pairs: [string, string][] = [];
  const all = [...records.values()];
  for (const [index, record] of all.entries()) {
    const { commit, paths: written = [], replacedPaths = [] } = record;
    const end = record.endCommit ?? startAfter(all, index) ?? present?.tree;
    if (commit && end) pairs.push([commit, end]);
    for (const path of replacedPaths) paths.add(realLocation(cwd, path));
    for (const location of written.map((path) => realLocation(cwd, path))) {
      // The snapshots tell the others.
      const isTold = commit && end && !liesInOtherRepository(root, repositoryPath(root, location));
      if (!isTold) paths.add(location);
    }
  }
  const changed = await changedBetween(root, pairs);
  return [...new Set([...[...paths].map((path) => repositoryPath(root, path)), ...changed.flat()])];
}

const startAfter = (records: readonly TurnRecord[], index: number) =>
  records.slice(index + 1).find(({ commit }) => commit)?.commit;

/**
 * The paths that changed while none of the session's turns ran, by the person or anybody else, and those that other
 * sessions wrote meanwhile.
 */
async function changedByOthers(
  engine: Engine,
  sessionId: string,
  { records, present, checkpoint: { repoRoot } }: FoundCheckpoint,
): Promise<Set<string>> {
  const all = [...records.values()];
  const gaps = all.flatMap(({ endCommit }, index): [string, string][] => {
    const next = startAfter(all, index) ?? present?.tree;
    return endCommit && next ? [[endCommit, next]] : [];
  });
  const since = all[0]?.startedAt ?? Number.POSITIVE_INFINITY;
  // A branch has the turns from before it too: they are no work of somebody else.
  const own = new Set(all.map(({ startedAt }) => startedAt));
  const byOthers = [...engine.registry.readRegistry()]
    .filter(
      ([id, entry]) => id !== sessionId && entry.updatedAt >= since && isInsideProject(entry.cwd, repoRoot),
    )
    .flatMap(([id, entry]) =>
      [...engine.turns.read(id).values()]
        .filter(({ startedAt, endedAt = 0 }) => endedAt >= since && !own.has(startedAt))
        .flatMap(({ paths = [] }) => paths.map((path) => realLocation(entry.cwd, path))),
    );
  const inGaps = await changedBetween(repoRoot, gaps);
  return new Set([...inGaps.flat(), ...byOthers.map((path) => repositoryPath(repoRoot, path))]);
}

/** Tools name files as seen from the session's folder, and maybe through links; git goes by the real folders. */
function realLocation(cwd: string, path: string): string {
  const absolute = isAbsolute(path) ? path : join(cwd, path);
  return join(canonicalPath(dirname(absolute)), basename(absolute));
}

const repositoryPath = (root: string, path: string) => relative(root, path).split(sep).join("/");
