import { resolve } from "node:path";
import type { TurnRestorePreview, TurnRestoreResult } from "../../../shared/protocol/agent-events.ts";
import { entryAt } from "../../files/entry-at.ts";
import { isInsideProject } from "../../files/path-containment.ts";
import { hasTrash } from "../../files/trash-folder.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import { applyRestore } from "../../git/checkpoints/checkpoint-restore.ts";
import { changedBetween, isKnown, type Pair, presentTree } from "../../git/checkpoints/compare-snapshots.ts";
import { ignoredPaths, liesInOtherRepository } from "../../git/checkpoints/git-paths.ts";
import { isLeftOut } from "../../git/checkpoints/new-files.ts";
import type { WorkTimes } from "../../git/checkpoints/path-facts.ts";
import { planRestore, type RestorePlan } from "../../git/checkpoints/restore-plan.ts";
import { standingAt } from "../../git/checkpoints/standing-files.ts";
import type { WorkingTree } from "../../git/checkpoints/working-tree.ts";
import { repositoryAround, repositoryOfSession } from "../../git/repository.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import { checkAccess } from "../memory/project-memory-guard.ts";
import { harnessTurn, stretches, type TurnRecord, type TurnRecords } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { driveClock, liesOutside, realLocation, repositoryPath } from "../turn/whose-changes.ts";

/** Tells which files would change if they were taken back to the start of the shown turn. */
export async function planTurnRestore(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
): Promise<TurnRestorePreview> {
  const found = await resolveCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { available: false, reason: found, restored: [], deleted: [] };
  return describe(engine, sessionId, found, await planOf(found));
}

async function planOf(found: FoundCheckpoint): Promise<RestorePlan> {
  const { checkpoint, paths, present, all, ahead } = found;
  const since = all[0]?.startedAt ?? 0;
  const times = { ...workTimes(found), movedIn: new Set(all.flatMap((work) => work.movedIn ?? [])) };
  const plan = await planRestore(checkpoint, [...paths.keys()], present, since + ahead, times);
  return { ...plan, leftOut: [...plan.leftOut, ...changedOutside(checkpoint.repoRoot, paths.keys(), since)] };
}

/** When the work went on, by the drive's clock. */
function workTimes({ all, paths, present, ahead, cwd, checkpoint }: FoundCheckpoint): WorkTimes {
  const written = all.map(
    ({ paths: own = [] }) =>
      new Set(own.map((path) => repositoryPath(checkpoint.repoRoot, realLocation(cwd, path)))),
  );
  return {
    workAt: (time, path) =>
      all.flatMap(({ startedAt = 0, endCommit }, index) => {
        const wentOn = startedAt <= time - ahead && time - ahead <= endOf(all, index);
        const isMeant = wentOn && (path === undefined || written[index]?.has(path));
        return isMeant ? [endCommit ?? startAfter(all, index) ?? present?.tree ?? ""] : [];
      }),
    lastBegun: (path) => (paths.get(path) ?? 0) + ahead,
  };
}

/** The files outside of the repository that the work has changed; those that it has made there are of no interest. */
const changedOutside = (root: string, paths: Iterable<string>, since: number) =>
  [...paths].flatMap((path) => {
    if (!liesOutside(path)) return [];
    const file = entryAt(resolve(root, path));
    return file?.isFile() && file.birthtimeMs < since ? resolve(root, path) : [];
  });

/**
 * When a turn's work was over; unless that is on record, at the latest when the next one began. Without a snapshot
 * there was no work of its own: the request was planned only, or added to a turn that was running.
 */
function endOf(all: readonly TurnRecord[], index: number): number {
  const { commit, endedAt } = all[index] ?? {};
  return endedAt ?? (commit ? (all[index + 1]?.startedAt ?? Number.POSITIVE_INFINITY) : 0);
}

async function describe(
  engine: Engine,
  sessionId: string,
  found: FoundCheckpoint,
  plan: RestorePlan,
): Promise<TurnRestorePreview> {
  const { restored, deleted, leftOut } = plan;
  const available = restored.length + deleted.length > 0;
  const since = available ? await changedByOthers(engine, sessionId, found) : new Set();
  const doubtful = new Set(found.all.flatMap(({ besideCommand = [] }) => besideCommand));
  const changed = [...restored, ...deleted];
  // If the present files could not be stored, nobody knows what has changed, and what an undo replaces is gone.
  const changedSince = found.present ? changed.filter((path) => since.has(path)) : changed;
  const besideCommand = changed.filter((path) => doubtful.has(path) && !changedSince.includes(path));
  const { repoRoot } = found.checkpoint;
  const isReplacing =
    (await filterInTurns(changed, (path) => standingAt(repoRoot, path) !== undefined)).length > 0;
  return {
    available,
    ...(!available && { reason: "nothing-to-do" }),
    restored,
    deleted,
    ...(changedSince.length > 0 && { changedSince }),
    ...(besideCommand.length > 0 && { besideCommand }),
    ...(leftOut.length > 0 && { leftOut }),
    ...(isReplacing && { replacedGo: hasTrash(repoRoot) ? "to-trash" : "nowhere" }),
    ...(found.present && { asOf: found.present.commit }),
  };
}

/** `asOf` is that of the preview which the person saw: what has changed since is not taken from them unasked. */
export async function restoreTurn(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  asOf?: string,
): Promise<TurnRestoreResult> {
  const found = await resolveCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { restored: [], deleted: [], failed: [], reason: found };
  const { checkpoint, present, records } = found;
  const plan = await planOf(found);
  const since = asOf === undefined ? [] : await changedAfter(asOf, found, plan);
  if (since.length > 0) {
    const changed = await describe(engine, sessionId, found, plan);
    const perhapsTheirs = [...(changed.changedSince ?? []), ...(changed.besideCommand ?? [])];
    if (since.some((path) => perhapsTheirs.includes(path))) {
      return { restored: [], deleted: [], failed: [], changed };
    }
  }
  const { failed } = await applyRestore(checkpoint, plan, found.lookedAt);
  const { restored, deleted } = plan;
  if (restored.length + deleted.length > failed.length) {
    // Recorded, so that the undo's own changes don't count as other people's work.
    const undone = await presentTree(checkpoint.repoRoot);
    // After failures the turns are not marked as undone, so that the rest can be tried again.
    for (const [turn, { waiting, movedIn }] of failed.length === 0 ? records : []) {
      // What was moved there has made room for what was there before.
      const stayed = movedIn?.filter((path) => !restored.includes(path));
      if (waiting) engine.turns.withdraw(sessionId, turn);
      else engine.turns.add(sessionId, turn, { undone: true, ...(stayed && { movedIn: stayed }) });
    }
    const [last, { between = [], mayBeOthers = [] } = {}] = [...engine.turns.read(sessionId)].at(-1) ?? [];
    if (last !== undefined && present && undone) {
      engine.turns.add(sessionId, last, {
        between: [...between, [present.commit, undone.commit]],
        // With the rules that are back, git may see them again: the next undo names them before it touches them.
        ...(plan.leftOut.length > 0 && { mayBeOthers: [...new Set([...mayBeOthers, ...plan.leftOut])] }),
      });
    }
    // Makes other windows that show the session read it again.
    engine.registry.touchSession(sessionId);
    engine.sessionsChanged();
  }
  return { restored, deleted, failed: [...failed, ...plan.leftOut] };
}

/** The planned files that are no longer what they were in an earlier snapshot. All, if nobody can tell. */
async function changedAfter(
  asOf: string,
  { checkpoint, present }: FoundCheckpoint,
  { restored, deleted }: RestorePlan,
): Promise<string[]> {
  const known = /^[0-9a-f]{40,64}$/.test(asOf) ? asOf : undefined;
  const [since] = await changedBetween(checkpoint.repoRoot, [[known, present?.commit]]);
  const changed = since && new Set(since);
  return [...restored, ...deleted].filter((path) => changed?.has(path) ?? true);
}

/** The files, as full paths, that the recorded turn or a later one changed. */
export async function changedSinceTurn(
  { registry, turns }: Engine,
  sessionId: string,
  recordedTurn: number,
): Promise<string[]> {
  const cwd = registry.getEntry(sessionId)?.cwd ?? "";
  const repository = await repositoryOfSession(cwd);
  if (!repository) return [];
  const since = [...turns.read(sessionId)].flatMap(([turn, record]) => (turn < recordedTurn ? [] : [record]));
  const paths = await changedPaths(repository.root, cwd, await knownStretches(repository.root, since), null);
  return [...paths.keys()].map((path) => resolve(repository.root, path));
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
  const kept = [...turns.read(sessionId).values()].filter(({ undone }) => !undone);
  // What is being written now is not on record yet.
  const written = [table.current(sessionId)?.run?.work, workBetween.get(sessionId)]
    .flatMap((work) => [...(work?.paths ?? [])])
    .map((path) => repositoryPath(root, realLocation(cwd, path)));
  const recorded = await changedPaths(root, cwd, await knownStretches(root, kept), null);
  return [...new Set([...written, ...recorded.keys()])].filter((path) => !liesOutside(path));
}

interface FoundCheckpoint {
  /** The session's folder. */
  cwd: string;
  /** The records from the turn on; `all` lists the same one by one, together with the work of withdrawn requests. */
  records: TurnRecords;
  all: TurnRecord[];
  checkpoint: CapturedCheckpoint;
  /** Every path that the turn or a later one changed, as `changedPaths` answers them. */
  paths: ReadonlyMap<string, number>;
  present: WorkingTree | null;
  /** When the present files began to be stored, by the drive's clock. */
  lookedAt: number;
  /** How far the drive's clock is ahead: the times of files are its own. */
  ahead: number;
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
  const records = new Map([...all].filter(([turn]) => turn >= first));
  // A request in plan mode has no snapshot: it changes nothing, so the next one shows the same files.
  const isPlan = ({ commit, mode }: TurnRecord) => commit === undefined && mode === "plan";
  const snapshotOf = (record: TurnRecord) => (isPlan(record) ? record.between?.[0]?.[0] : record.commit);
  const isBegun = (record: TurnRecord) => !isPlan(record) || snapshotOf(record) !== undefined;
  const begun = all.has(first) ? stretches(records.values()).find(isBegun) : undefined;
  const [commit, leftOut] = [begun && snapshotOf(begun), begun?.leftOut];
  if (cwd === undefined) return "no-checkpoint";
  // After a restart, only the folders above still tell. Above a linked worktree lies another one, or none.
  const repository =
    (await repositoryOfSession(cwd)) ?? (begun?.mainGitDir ? null : await repositoryAround(cwd));
  if (!repository) return "no-repo";
  const { root } = repository;
  if (!commit || !(await isKnown(root, commit))) return "no-checkpoint";

  const began = Date.now();
  // On a full disk, the clock can't be read.
  const { ahead } = await driveClock(root).catch(() => ({ ahead: 0 }));
  const present = await presentTree(root);
  const done = await knownStretches(root, records.values());
  return {
    ...{ cwd, records, all: done, present, lookedAt: began + ahead, ahead },
    checkpoint: { commit, repoRoot: root, ...(leftOut && { leftOut: [...leftOut] }) },
    paths: await changedPaths(root, cwd, done, present),
  };
}

/** The pieces of work, without ends whose snapshot git has cleaned up. */
async function knownStretches(root: string, records: Iterable<TurnRecord>): Promise<TurnRecord[]> {
  const all = stretches(records);
  const known = await changedBetween(
    root,
    all.map(({ endCommit }): Pair => [endCommit, endCommit]),
  );
  return all.map(({ endCommit, ...record }, index) => ({
    ...record,
    ...(endCommit && known[index] && { endCommit }),
  }));
}

/**
 * The paths that changed during these turns, and when the last turn began that changed them (0 if unknown). A turn
 * whose end is unknown counts until the next one began, or until now.
 */
async function changedPaths(
  root: string,
  cwd: string,
  all: readonly TurnRecord[],
  present: WorkingTree | null,
): Promise<Map<string, number>> {
  const paths = new Set<string>();
  const changed = new Map<string, number>();
  const pairs = all.map(({ commit, endCommit }, index): Pair => {
    return [commit, endCommit ?? startAfter(all, index) ?? present?.tree];
  });
  const differences = await changedBetween(root, pairs);
  const places = all.map(({ paths: written = [] }) => written.map((path) => realLocation(cwd, path)));
  const seen = new Set(differences.flat());
  const unseen = new Set(places.flat().map((location) => repositoryPath(root, location)));
  const ignored = await ignoredPaths(
    root,
    [...unseen].filter((path) => !seen.has(path) && !liesOutside(path)),
  );
  const leftOut = new Set(present?.leftOut);
  for (const [index, { replacedPaths = [], others = [], startedAt = 0 }] of all.entries()) {
    const told = differences[index];
    for (const path of replacedPaths) paths.add(realLocation(cwd, path));
    for (const location of places[index] ?? []) {
      const path = repositoryPath(root, location);
      // The snapshots tell whether a file changed, unless it lies outside of them.
      const isUnseen = ignored.has(path) || isLeftOut(path, leftOut) || liesInOtherRepository(root, path);
      if (!told || isUnseen || liesOutside(path)) paths.add(location);
    }
    const theirs = new Set(others);
    for (const path of told ?? []) if (!theirs.has(path)) changed.set(path, startedAt);
  }
  const unknown = [...paths].map((path): [string, number] => [repositoryPath(root, path), 0]);
  return new Map([...unknown, ...changed]);
}

const startAfter = (all: readonly TurnRecord[], index: number) =>
  all.slice(index + 1).find(({ commit }) => commit)?.commit;

/**
 * The paths that others have changed or may have changed: between the session's turns or during them, and those that
 * other sessions wrote meanwhile.
 */
async function changedByOthers(
  engine: Engine,
  sessionId: string,
  found: FoundCheckpoint,
): Promise<Set<string>> {
  const { all, present, checkpoint } = found;
  const { repoRoot } = checkpoint;
  const gaps = all.map(({ commit, endCommit, between = [] }, index): Pair[] => {
    // Without a known end, the gap after the turn counts from the turn's beginning.
    const places = [endCommit ?? commit, ...between.flat(), startAfter(all, index) ?? present?.tree];
    const parts = places.flatMap((from, place): Pair[] =>
      place % 2 === 0 ? [[from, places[place + 1]]] : [],
    );
    return [[places[0], places.at(-1)], ...parts];
  });
  const since = all[0]?.startedAt ?? Number.POSITIVE_INFINITY;
  // A branch shares the turns from before it with this session; their changes are not others' work.
  const own = new Set(all.map(({ startedAt }) => startedAt));
  const others = engine.table
    .all()
    .filter(({ id, cwd }) => id !== sessionId && isInsideProject(cwd, repoRoot));
  // What a turn has written is on record once it has ended, also when its end is just being recorded.
  const byRunning = others.flatMap(({ id, cwd, run }) =>
    [run?.work, engine.workBetween.get(id)]
      .flatMap((work) => [...(work?.paths ?? [])])
      .map((path) => realLocation(cwd, path)),
  );
  await Promise.all(others.map(({ id }) => engine.snapshots.settled(id)));
  const byEnded = [...engine.registry.readRegistry()]
    .filter(
      ([id, entry]) => id !== sessionId && entry.updatedAt >= since && isInsideProject(entry.cwd, repoRoot),
    )
    .flatMap(([id, entry]) =>
      stretches(engine.turns.read(id).values())
        .filter(({ startedAt, endedAt = 0 }) => endedAt >= since && !own.has(startedAt))
        .flatMap(({ paths = [] }) => paths.map((path) => realLocation(entry.cwd, path))),
    );
  const differences = (await changedBetween(repoRoot, gaps.flat())).values();
  const inGaps = gaps.map((pairs) => {
    const [whole = [], ...parts] = pairs.map(() => differences.next().value);
    const known = parts.filter((part) => part !== undefined);
    // Git may have cleaned up a snapshot in between: then only the whole gap can be compared.
    return known.length === parts.length ? known.flat() : whole;
  });
  return new Set([
    ...inGaps.flat(),
    ...all.flatMap(({ others = [], mayBeOthers = [] }) => [...others, ...mayBeOthers]),
    ...[...byRunning, ...byEnded].map((path) => repositoryPath(repoRoot, path)),
  ]);
}
