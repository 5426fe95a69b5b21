import { dirname, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import { changedBetween, isKnown, type Pair, presentTree } from "../../git/checkpoints/compare-snapshots.ts";
import { databaseOf } from "../../git/checkpoints/files-in-use.ts";
import { ignoredPaths, liesInOtherRepository } from "../../git/checkpoints/git-paths.ts";
import { withLaterFiles } from "../../git/checkpoints/later-files.ts";
import { isLeftOut } from "../../git/checkpoints/new-files.ts";
import type { WorkingTree } from "../../git/checkpoints/working-tree.ts";
import {
  type RepositoryFolders,
  repositoryAround,
  repositoryFolders,
  repositoryOfSession,
} from "../../git/repository.ts";
import { commitsEnded } from "../../git/selective-commit/leftovers.ts";
import { checkAccess } from "../memory/project-memory-guard.ts";
import { harnessTurn, stretches, type TurnRecord, type TurnRecords } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { driveClock } from "../turn/drive-clock.ts";
import { liesOutside, realLocation, repositoryPath } from "../turn/tool-paths.ts";

/** The files, as full paths, that the recorded turn or a later one has changed and not taken back. */
export async function changedSinceTurn(
  { registry, turns }: Engine,
  sessionId: string,
  recordedTurn: number,
): Promise<string[]> {
  const cwd = registry.getEntry(sessionId)?.cwd ?? "";
  const repository = await repositoryOfSession(cwd);
  if (!repository) return [];
  const since = [...turns.read(sessionId)].flatMap(([turn, record]) => (turn < recordedTurn ? [] : [record]));
  const paths = await notTakenBack(repository.root, cwd, since);
  return paths.map((path) => resolve(repository.root, path));
}

/** The files, as git names them, that the session's turns have changed and not taken back. */
export async function changedFiles(engine: Engine, sessionId: string): Promise<string[]> {
  const { registry, turns, snapshots, table, workBetween } = engine;
  checkAccess(engine, sessionId);
  await snapshots.settled(sessionId);
  const cwd = registry.getEntry(sessionId)?.cwd ?? "";
  const repository = await repositoryOfSession(cwd);
  if (!repository) return [];
  const { root } = repository;
  // What is being written now is not on record yet.
  const written = [table.current(sessionId)?.run?.work, workBetween.get(sessionId)]
    .flatMap((work) => [...(work?.paths ?? [])])
    .map((path) => repositoryPath(root, realLocation(cwd, path)));
  const recorded = await notTakenBack(root, cwd, [...turns.read(sessionId).values()]);
  return [...new Set([...written, ...recorded])].filter((path) => !liesOutside(path));
}

async function notTakenBack(root: string, cwd: string, records: readonly TurnRecord[]): Promise<string[]> {
  const kept = records.filter(({ undone }) => !undone);
  const changed = await changedPaths(root, cwd, await knownStretches(root, kept), null);
  const inUse = records.flatMap((record) => record.inUse ?? []);
  const ofReplaced = records.flatMap((record) => record.keptPaths ?? []);
  const located = ofReplaced.map((path) => repositoryPath(root, realLocation(cwd, path)));
  return [...new Set([...changed.keys(), ...inUse, ...located])];
}

interface PathChange {
  /** The index of the first piece of work that changed the path. */
  first: number;
  /** When the last one began; 0 if unknown. */
  lastBegun: number;
}

/** What an undo goes by. */
export interface FoundCheckpoint {
  /** The session's folder. */
  cwd: string;
  /** The records from the turn on; `all` lists the same one by one, together with the work of withdrawn requests. */
  records: TurnRecords;
  all: TurnRecord[];
  checkpoint: CapturedCheckpoint;
  /** Every path that the turn or a later one changed. */
  paths: ReadonlyMap<string, PathChange>;
  present: WorkingTree | null;
  /** When the present files began to be stored, by the drive's clock. */
  lookedAt: number;
  /** How far the drive's clock is ahead: the times of files are its own. */
  ahead: number;
}

/** Finds the files as they were before the shown turn, and what has been done to them since. */
export async function findCheckpoint(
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
  const records = new Map([...all].filter(([turn]) => turn >= first));
  // A request in plan mode has no snapshot: it changes nothing, so the next one shows the same files.
  const isPlan = ({ commit, mode }: TurnRecord) => commit === undefined && mode === "plan";
  const snapshotOf = (record: TurnRecord) => (isPlan(record) ? record.between?.[0]?.[0] : record.commit);
  const isBegun = (record: TurnRecord) => !isPlan(record) || snapshotOf(record) !== undefined;
  const begun = all.has(first) ? stretches(records.values()).find(isBegun) : undefined;
  const [commit, leftOut] = [begun && snapshotOf(begun), begun?.leftOut];
  if (cwd === undefined) return "no-checkpoint";
  // After a restart, only the folders above still tell. Above a linked worktree lies another one, or none.
  const nearest =
    (await repositoryOfSession(cwd)) ?? (begun?.mainGitDir ? null : await repositoryAround(cwd));
  if (!nearest) return "no-repo";
  const repository = commit && (await repositoryWith(commit, nearest));
  if (!repository) return "no-checkpoint";
  const { root, gitDir } = repository;

  if (!(await commitsEnded(gitDir))) {
    throw new Error(
      t(
        "Há um commit em andamento nesta pasta. Espere ele terminar ou pare-o, e tente de novo.",
        "A commit is in progress in this folder. Wait until it ends, or stop it, and try again.",
      ),
    );
  }
  const began = Date.now();
  // On a full disk, the clock can't be read.
  const { ahead } = await driveClock(root).catch(() => ({ ahead: 0 }));
  const present = await presentTree(root);
  const done = await knownStretches(root, records.values());
  if (!present) assertEndsKnown(done);
  const paths = await changedPaths(root, cwd, done, present);
  const before = await withLaterFiles(root, commit, laterFiles(commit, done, paths));
  // Then all files go back to the first snapshot, with what others have changed since.
  if (!before) for (const change of paths.values()) change.first = 0;
  return {
    ...{ cwd, records, all: done, paths, present, lookedAt: began + ahead, ahead },
    checkpoint: { commit: before ?? commit, repoRoot: root, ...(leftOut && { leftOut: [...leftOut] }) },
  };
}

/** Without the present files, only a later snapshot tells what a piece of work has changed. */
function assertEndsKnown(all: readonly TurnRecord[]): void {
  if (all.every(({ commit, endCommit }, index) => !commit || (endCommit ?? startAfter(all, index)))) return;
  throw new Error(
    t(
      "Não foi possível saber o que mudou desde este pedido. Tente de novo.",
      "Couldn't find out what has changed since this request. Try again.",
    ),
  );
}

/**
 * The files that the work only got to after the first snapshot, by the one from just before that. What others had
 * changed in them until then is not the work's, so it stays.
 */
function laterFiles(
  first: string,
  all: readonly TurnRecord[],
  paths: FoundCheckpoint["paths"],
): Map<string, string[]> {
  const later = new Map<string, string[]>();
  for (const [path, change] of paths) {
    const commit = all[change.first]?.commit ?? first;
    if (commit === first || liesOutside(path)) continue;
    const files = later.get(commit) ?? [];
    files.push(path);
    later.set(commit, files);
  }
  return later;
}

/** The repository that has the snapshot. The work may have made another one around the session's folder since. */
async function repositoryWith(commit: string, nearest: RepositoryFolders): Promise<RepositoryFolders | null> {
  if (await isKnown(nearest.root, commit)) return nearest;
  const around =
    dirname(nearest.root) === nearest.root ? null : await repositoryFolders(dirname(nearest.root));
  return around && repositoryWith(commit, around);
}

/** The pieces of work, without snapshots that git has cleaned up or that are in another repository. */
async function knownStretches(root: string, records: Iterable<TurnRecord>): Promise<TurnRecord[]> {
  const all = stretches(records);
  const pairs = all.flatMap(({ commit, endCommit }): Pair[] => [
    [commit, commit],
    [endCommit, endCommit],
  ]);
  const known = await changedBetween(root, pairs);
  return all.map(({ commit, endCommit, ...record }, index) => ({
    ...record,
    ...(commit && known[2 * index] && { commit }),
    ...(endCommit && known[2 * index + 1] && { endCommit }),
  }));
}

/**
 * The paths that changed during these turns. A turn whose end is unknown counts until the next one began, or until
 * now.
 */
async function changedPaths(
  root: string,
  cwd: string,
  all: readonly TurnRecord[],
  present: WorkingTree | null,
): Promise<Map<string, PathChange>> {
  const changed = new Map<string, PathChange>();
  // A database and the files beside it only fit together as they were at the same moment.
  const firstOf = new Map<string, number>();
  const note = (path: string, index: number, begun = 0) => {
    const first = firstOf.get(databaseOf(path)) ?? index;
    firstOf.set(databaseOf(path), first);
    changed.set(path, { first, lastBegun: Math.max(changed.get(path)?.lastBegun ?? 0, begun) });
  };
  const pairs = all.map(({ commit, endCommit }, index): Pair => {
    return [commit, endCommit ?? startAfter(all, index) ?? present?.tree];
  });
  const differences = await changedBetween(root, pairs);
  const located = (paths: readonly string[] = []) =>
    paths.map((path) => repositoryPath(root, realLocation(cwd, path)));
  const written = all.map(({ paths }) => located(paths));
  const seen = new Set(differences.flat());
  const ignored = await ignoredPaths(
    root,
    [...new Set(written.flat())].filter((path) => !seen.has(path) && !liesOutside(path)),
  );
  const leftOut = new Set(present?.leftOut);
  const wasAllTakenBack = all.every(({ undone }) => undone);
  let known = 0;
  for (const [index, { replacedPaths, others = [], startedAt, undone, inUse }] of all.entries()) {
    const told = differences[index];
    // Of a turn without snapshots, only an earlier one tells what was there before.
    if (told) known = index;
    for (const path of written[index] ?? []) {
      // The snapshots tell whether a file changed, unless it lies outside of them.
      const isUnseen = ignored.has(path) || isLeftOut(path, leftOut) || liesInOtherRepository(root, path);
      if (!told || isUnseen || liesOutside(path)) note(path, known);
    }
    // What was taken back is no longer the work's, unless just that is to be taken back again.
    const left = undone && !wasAllTakenBack ? new Set(inUse) : undefined;
    const isOwn = (path: string) => left?.has(path) ?? true;
    for (const path of located(replacedPaths).filter(isOwn)) note(path, known);
    const theirs = new Set(others);
    for (const path of told ?? []) if (!theirs.has(path) && isOwn(path)) note(path, known, startedAt);
  }
  return changed;
}

/** The next snapshot from before a turn. */
export const startAfter = (all: readonly TurnRecord[], index: number) =>
  all.slice(index + 1).find(({ commit }) => commit)?.commit;
