import { readdir, rm, stat } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import type { RepositoryFolders } from "../repository.ts";

const ABANDONED_AFTER_MS = 10_000;
const ABANDONED_INDEX_MS = 60 * 60 * 1000;

/** Removes what killed hosts have left. */
export async function removeAbandoned({ gitDir, commonGitDir }: RepositoryFolders): Promise<void> {
  const own = await entriesOf(gitDir, /^vorq-checkpoint-.*\.(index(\.lock)?|plain)$/);
  for (const place of [...own, ...(await entriesOf(join(commonGitDir, "objects"), NEW_OBJECTS))]) {
    const stats = await stat(place).catch(() => undefined);
    const isOld = stats !== undefined && Date.now() - stats.ctimeMs > ABANDONED_INDEX_MS;
    if (isOld) await rm(place, { recursive: true, force: true }).catch(() => {});
  }
}

/** Where git collects new objects until all are written. */
const NEW_OBJECTS = /^tmp_objdir-bulk-fsync-/;

const entriesOf = async (folder: string, names: RegExp) =>
  (await readdir(folder).catch(() => [])).flatMap((name) => (names.test(name) ? join(folder, name) : []));

/** Removes what a git that was stopped has stored by then, but nothing that another one is still writing. */
export async function removeUnfinished(objects: string, since: number): Promise<void> {
  const places = [
    ...(await entriesOf(join(objects, "pack"), /^tmp_pack_/)),
    ...(await entriesOf(objects, NEW_OBJECTS)),
  ];
  const before = await Promise.all(places.map(lastChange));
  await delay(ABANDONED_AFTER_MS, undefined, { ref: false });
  for (const [index, place] of places.entries()) {
    const { birthtimeMs = 0 } = (await stat(place).catch(() => undefined)) ?? {};
    const isOurs = birthtimeMs >= since && before[index] === (await lastChange(place));
    if (isOurs) await rm(place, { recursive: true, force: true }).catch(() => {});
  }
}

/** The last change of a file, or of a folder and what lies in it. */
async function lastChange(place: string): Promise<number> {
  const all = [place, ...(await entriesOf(place, /./))];
  const times = await Promise.all(all.map((path) => stat(path).catch(() => undefined)));
  return Math.max(...times.map((stats) => stats?.mtimeMs ?? 0));
}
