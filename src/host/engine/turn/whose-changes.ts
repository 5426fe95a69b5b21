import { basename, dirname, join } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { repoFileAt } from "../../git/review-queries.ts";
import { inTurns } from "../../waiting/in-turns.ts";
import type { TurnRecord } from "../records/turn-records.ts";
import type { TurnWork, WorkStep } from "../state/turns/turn-work.ts";
import { COARSE_MS, driveClock, TICK_MS } from "./drive-clock.ts";
import { changedBeforeEdits, digestsIn, isAsLeft } from "./found-by-edits.ts";
import { realLocation, repositoryPath } from "./tool-paths.ts";

/** How late the host may learn that a step has begun, on a busy machine. */
const LATE_MS = 1000;

/** While a command runs for longer, a person may save the very file that it names. */
const QUICK_MS = 3000;

const isQuick = ({ startedAt, endedAt = 0 }: Pick<WorkStep, "startedAt" | "endedAt">) =>
  endedAt - startedAt < QUICK_MS;

type Whose = Pick<TurnRecord, "others" | "mayBeOthers" | "besideCommand">;

/**
 * Finds the files changed during a turn that the person or another program changed, or may have changed. Only what a
 * tool has written, or what a command names as written, is certainly the agent's: people save files at any moment.
 */
export async function changesOfOthers(
  root: string,
  cwd: string,
  changed: readonly string[],
  work: TurnWork,
  /** The snapshot from before the turn. */
  commit: string,
): Promise<Whose> {
  const namesakes = new Map<string, string[]>();
  for (const path of changed) {
    const alike = namesakes.get(basename(path)) ?? [];
    alike.push(path);
    namesakes.set(basename(path), alike);
  }
  const located = (paths?: readonly string[]) => {
    const all = paths?.map((path) => repositoryPath(root, realLocation(cwd, path)));
    // What a step has written may have been moved since, alone or with its folder.
    const moved = all?.filter((path) => !entryAt(join(root, path))) ?? [];
    return all && new Set([...all, ...moved.flatMap((path) => namesakes.get(basename(path)) ?? [])]);
  };
  const steps = work.steps.map(({ only, names, edits, ...step }) => ({
    ...{ ...step, only: located(only) },
    written: located(only ?? (isQuick(step) ? names : undefined)),
    edits: edits && new Map(edits.map((edit) => [repositoryPath(root, realLocation(cwd, edit.path)), edit])),
  }));
  const elsewhere = work.elsewhere.map((step) => ({ ...step, only: located(step.only) }));
  const commands = steps.filter(({ only }) => !only);
  const savedBefore = steps.flatMap(({ savedBefore: saved = [] }) =>
    saved.map(([path, at]) => ({ path: repositoryPath(root, realLocation(cwd, path)), at })),
  );
  const edited = new Set(steps.flatMap(({ edits }) => [...(edits?.keys() ?? [])]));
  const atStart = await digestsIn(
    root,
    commit,
    changed.filter((path) => edited.has(path)),
  );
  const { ahead, tick } =
    changed.length > 0 && steps.length > 0 ? await driveClock(root) : { ahead: 0, tick: TICK_MS };
  const others: string[] = [];
  const mayBeOthers: string[] = [];
  const besideCommand: string[] = [];
  const takeTurns = inTurns();
  for (const path of changed) {
    await takeTurns();
    const able = steps.filter(({ only }) => !only || only.has(path));
    const at = able.length > 0 ? changedAt(root, path, work.since + ahead) : 0;
    // A deleted file counts as the turn's: restoring it does no harm.
    if (at === undefined) continue;
    const time = Math.floor(at - ahead);
    const meanwhile = able.filter(ranAt(time, tick));
    // A file that was moved or added to keeps the times at which it was made or written: then somebody else was at work.
    const { mtimeMs = 0, birthtimeMs = 0, ctimeMs = 0 } = entryAt(join(root, path)) ?? {};
    // The work has renamed its folder, and nobody has touched the file itself.
    if (meanwhile.length > 0 && ctimeMs < work.since + ahead - tick) continue;
    const saved = savedBefore.flatMap((file) => (file.path === path ? [file.at] : []));
    const isGiven = [mtimeMs, birthtimeMs, ...saved]
      .map((moment) => Math.floor(moment - ahead))
      .some((moment) => moment >= work.since && !steps.some(ranAt(moment, tick)));
    const isBefore = time >= work.since && able.every(({ notBefore }) => time < notBefore - COARSE_MS);
    const isAfter = work.overAt !== undefined && time > work.overAt;
    const isOfOtherSession =
      elsewhere.filter(ranAt(time, tick)).some(({ only }) => only?.has(path)) &&
      !able.some(({ written }) => written?.has(path));
    if (able.length === 0 || isBefore || isAfter || isOfOtherSession) {
      others.push(path);
      continue;
    }
    const edits = able.flatMap(({ only, edits: told, startedAt, endedAt }) => {
      const edit = told ? told.get(path) : {};
      return only && edit ? [{ startedAt, ...(endedAt && { endedAt }), ...edit }] : [];
    });
    const before = await changedBeforeEdits(edits, work.since, atStart.get(path), () =>
      repoFileAt(root, commit, path),
    );
    // Who may have made each change: the last one, and those that the agent's edits found.
    const makers = [
      meanwhile,
      ...before.map(({ from, to }) =>
        commands.filter(({ startedAt, endedAt = to }) => startedAt <= to && endedAt >= from),
      ),
    ];
    // Within a second, the time can't tell an edit from what somebody wrote right after it.
    const isClear = tick === TICK_MS || meanwhile.some(({ only }) => !only);
    const isTheirs = !isClear && !(await isAsLeft(join(root, path), edits));
    if (isTheirs || isGiven || makers.some((possible) => possible.length === 0)) mayBeOthers.push(path);
    else if (!makers.every((possible) => possible.some(({ written }) => written?.has(path)))) {
      besideCommand.push(path);
    }
  }
  return {
    ...(others.length > 0 && { others }),
    ...(mayBeOthers.length > 0 && { mayBeOthers }),
    ...(besideCommand.length > 0 && { besideCommand }),
  };
}

/** Whether a step was at work in this moment, of which the drive's `tick` is the precision. */
const ranAt =
  (moment: number, tick: number) =>
  ({ notBefore, startedAt, endedAt = 0 }: Pick<WorkStep, "notBefore" | "startedAt" | "endedAt">) =>
    moment >= Math.max(notBefore, startedAt - LATE_MS) - tick && moment <= endedAt;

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
