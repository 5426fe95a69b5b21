import { randomUUID } from "node:crypto";
import { rm, stat, writeFile } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { canonicalPath } from "../../files/path-containment.ts";
import { entryAt } from "../../git/checkpoints/checkpoint-restore.ts";
import { repositoryFolders } from "../../git/repository.ts";
import type { TurnRecord } from "../records/turn-records.ts";
import type { TurnWork } from "../state/turns/turn-work.ts";

/** The precision of file times on some drives, and the largest difference between clocks. */
const COARSE_MS = 2000;
/** A file's time can be this much earlier than the moment of writing. */
const TICK_MS = 20;
/** How late the host may learn that a step has begun, on a busy machine. */
const LATE_MS = 1000;
/** People hardly ever save a file just while such a short command runs. */
const SHORT_MS = 5000;

/**
 * Finds the files changed during a turn that the person or another program changed. A file that no step of the turn
 * may have written is certainly theirs; for the others the time of the last change decides.
 */
export async function changesOfOthers(
  root: string,
  cwd: string,
  changed: readonly string[],
  work: TurnWork,
): Promise<Pick<TurnRecord, "others" | "mayBeOthers">> {
  const steps = work.steps.map(({ only, ...step }) => ({
    ...step,
    only: only && new Set(only.map((path) => repositoryPath(root, realLocation(cwd, path)))),
  }));
  const ahead = changed.length > 0 && steps.length > 0 ? await clockAhead(root) : 0;
  const others: string[] = [];
  const mayBeOthers: string[] = [];
  for (const [index, path] of changed.entries()) {
    // Lets the host do other work in between.
    if (index % 2000 === 1999) await new Promise((resolve) => setImmediate(resolve));
    const able = steps.filter(({ only }) => !only || only.has(path));
    const at = able.length > 0 ? changedAt(root, path, work.since + ahead) : 0;
    // A deleted file counts as the turn's: restoring it does no harm.
    if (at === undefined) continue;
    const time = Math.floor(at - ahead);
    const isOurs = able.some(
      ({ only, notBefore, startedAt, endedAt = Number.POSITIVE_INFINITY }) =>
        (only || endedAt - startedAt <= SHORT_MS) &&
        time >= Math.max(notBefore, startedAt - LATE_MS) - TICK_MS &&
        time <= endedAt,
    );
    const isBefore = time >= work.since && able.every(({ notBefore }) => time < notBefore - COARSE_MS);
    const isAfter = work.overAt !== undefined && time > work.overAt;
    if (able.length === 0 || isBefore || isAfter) others.push(path);
    else if (!isOurs) mayBeOthers.push(path);
  }
  return { ...(others.length > 0 && { others }), ...(mayBeOthers.length > 0 && { mayBeOthers }) };
}

/** When the file was last written or moved, possibly together with its folder. Undefined when it is gone. */
function changedAt(root: string, path: string, since: number): number | undefined {
  const timeOf = (place: string) => entryAt(join(root, place))?.ctimeMs;
  const own = timeOf(path);
  let time = own;
  for (let folder = dirname(path); time !== undefined && time < since && folder !== "."; ) {
    time = timeOf(folder);
    folder = dirname(folder);
  }
  return own && (time ?? own);
}

/** How far the file system's clock is ahead: network drives and folders shared by virtual machines have their own. */
async function clockAhead(root: string): Promise<number> {
  const { gitDir = root } = (await repositoryFolders(root)) ?? {};
  const probe = join(gitDir, `vorq-checkpoint-${randomUUID()}.index`);
  try {
    await writeFile(probe, "", { flag: "wx" });
    const difference = (await stat(probe)).mtimeMs - Date.now();
    return Math.abs(difference) > COARSE_MS ? difference : 0;
  } finally {
    await rm(probe, { force: true });
  }
}

/**
 * The file's real path, as git uses it; tools name files relative to the session's folder and possibly through links.
 */
export function realLocation(cwd: string, path: string): string {
  const absolute = isAbsolute(path) ? path : join(cwd, path);
  return join(canonicalPath(dirname(absolute)), basename(absolute));
}

export const repositoryPath = (root: string, path: string) => relative(root, path).split(sep).join("/");
