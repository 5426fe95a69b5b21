import { isInsideProject } from "../../files/path-containment.ts";
import { changedBetween, type Pair } from "../../git/checkpoints/compare-snapshots.ts";
import { stretches } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { realLocation, repositoryPath } from "../turn/tool-paths.ts";
import { type FoundCheckpoint, startAfter } from "./found-checkpoint.ts";

/**
 * The paths that others have changed or may have changed since the work first changed them: between the session's turns
 * or during them, and those that other sessions wrote meanwhile.
 */
export async function changedByOthers(
  engine: Engine,
  sessionId: string,
  found: FoundCheckpoint,
): Promise<Set<string>> {
  const { all, paths, present, checkpoint } = found;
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
  const beside = all.flatMap(({ others = [], mayBeOthers = [] }, index) => {
    const theirs = [...(inGaps[index] ?? []), ...others, ...mayBeOthers];
    return theirs.filter((path) => (paths.get(path)?.first ?? 0) <= index);
  });
  return new Set([...beside, ...[...byRunning, ...byEnded].map((path) => repositoryPath(repoRoot, path))]);
}
