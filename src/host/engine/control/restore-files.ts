import { resolve } from "node:path";
import type { TurnRestorePreview, TurnRestoreResult } from "../../../shared/protocol/agent-events.ts";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { canonicalPath, isWithin } from "../../files/path-containment.ts";
import { hasTrash } from "../../files/trash-folder.ts";
import { applyRestore } from "../../git/checkpoints/checkpoint-restore.ts";
import { changedBetween, presentTree } from "../../git/checkpoints/compare-snapshots.ts";
import { isLeftOut } from "../../git/checkpoints/new-files.ts";
import type { WorkTimes } from "../../git/checkpoints/path-facts.ts";
import { planRestore, type RestorePlan } from "../../git/checkpoints/restore-plan.ts";
import { unstageUndone } from "../../git/checkpoints/staged-work.ts";
import { standingAt } from "../../git/checkpoints/standing-files.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import type { TurnRecord } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { movedInByNow } from "../turn/moved-files.ts";
import { liesOutside, realLocation, repositoryPath } from "../turn/tool-paths.ts";
import { changedByOthers } from "./changed-by-others.ts";
import { type FoundCheckpoint, findCheckpoint, startAfter } from "./found-checkpoint.ts";

/** Tells which files would change if they were taken back to the start of the shown turn. */
export async function planTurnRestore(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
): Promise<TurnRestorePreview> {
  const found = await findCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { available: false, reason: found, restored: [], deleted: [] };
  return describe(engine, sessionId, found, await planOf(found));
}

async function planOf(found: FoundCheckpoint): Promise<RestorePlan> {
  const { checkpoint, paths, present, all, ahead } = found;
  const since = all[0]?.startedAt ?? 0;
  const times = { ...workTimes(found), movedIn: await movedInByNow(checkpoint.repoRoot, all, present) };
  const plan = await planRestore(checkpoint, [...paths.keys()], present, since + ahead, times);
  const { repoRoot } = checkpoint;
  const outside = [...changedOutside(repoRoot, paths.keys(), since), ...movedOutside(repoRoot, plan)];
  return { ...plan, leftOut: [...plan.leftOut, ...outside] };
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
    lastBegun: (path) => (paths.get(path)?.lastBegun ?? 0) + ahead,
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
 * The folders outside of the repository to which links lead that the work has put in the place of its folders. What git
 * ignored in these is there now, and doesn't come back with the rest.
 */
function movedOutside(root: string, { restored, deleted }: RestorePlan): string[] {
  const folders = new Set(restored.flatMap(foldersAbove));
  return deleted
    .filter((path) => folders.has(path))
    .map((path) => canonicalPath(resolve(root, path)))
    .filter((place) => !isWithin(root, place) && isDirectory(place));
}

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
  // If the present files could not be stored, nobody knows what has changed.
  const changedSince = found.present ? changed.filter((path) => since.has(path)) : changed;
  const besideCommand = changed.filter((path) => doubtful.has(path) && !changedSince.includes(path));
  const { repoRoot } = found.checkpoint;
  const gone = await filterInTurns(leftOut, (path) => entryAt(resolve(repoRoot, path)) === undefined);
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
    ...(gone.length > 0 && { gone }),
    ...(isReplacing && { replacedGo: hasTrash(repoRoot) ? "to-trash" : "nowhere" }),
    ...(found.present && { asOf: found.present.commit }),
  };
}

/** Begins the `asOf` of a preview that the person got because files had changed since the one before. */
const ONCE_MORE = "once more ";

/**
 * `asOf` is that of the preview which the person saw: what has changed since is not taken from them unasked. They are
 * asked again once. What changes even then stays, since a server may be writing to it all the time.
 */
export async function restoreTurn(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  asOf?: string,
): Promise<TurnRestoreResult> {
  const found = await findCheckpoint(engine, sessionId, shownTurn);
  if (typeof found === "string") return { restored: [], deleted: [], failed: [], reason: found };
  const { checkpoint, present, records } = found;
  const plan = await planOf(found);
  let since = asOf === undefined ? [] : await changedAfter(asOf.replace(ONCE_MORE, ""), found, plan);
  if (since.length > 0) {
    const changed = await describe(engine, sessionId, found, plan);
    const perhapsTheirs = new Set([...(changed.changedSince ?? []), ...(changed.besideCommand ?? [])]);
    since = since.filter((path) => perhapsTheirs.has(path));
    if (since.length > 0 && !asOf?.startsWith(ONCE_MORE)) {
      const next = changed.asOf && { asOf: ONCE_MORE + changed.asOf };
      return { restored: [], deleted: [], failed: [], changed: { ...changed, ...next } };
    }
  }
  const { failed } = await applyRestore(checkpoint, plan, found.lookedAt, since);
  const { restored, deleted, unchanged, inUse = [] } = plan;
  const stay = new Set([...failed, ...plan.leftOut]);
  const isUnstaged = await unstageUndone(checkpoint.repoRoot, {
    work: found.all,
    firstWork: (path) => found.paths.get(path)?.first ?? Number.POSITIVE_INFINITY,
    paths: [...restored, ...deleted, ...unchanged].filter((path) => !isLeftOut(path, stay)),
  });
  if (restored.length + deleted.length > failed.length) {
    // Recorded, so that the undo's own changes don't count as other people's work.
    const undone = await presentTree(checkpoint.repoRoot);
    for (const [turn, { waiting, movedIn }] of records) {
      // What was moved there has made room for what was there before.
      const stayed = movedIn?.filter((path) => !restored.includes(path));
      // Not undone yet, so that the person can try the rest again.
      if (failed.length > 0) engine.turns.add(sessionId, turn, { partlyUndone: true });
      else if (waiting) engine.turns.withdraw(sessionId, turn);
      else engine.turns.add(sessionId, turn, { undone: true, inUse, ...(stayed && { movedIn: stayed }) });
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
  // The next commit would take what the agent has staged.
  const staysStaged = isUnstaged ? [] : [".git/index"];
  return { restored, deleted, failed: [...failed, ...plan.leftOut, ...staysStaged] };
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
