import { resolve } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asString } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import type { CapturedCheckpoint } from "../../git/checkpoints/checkpoint-capture.ts";
import { changedBetween } from "../../git/checkpoints/compare-snapshots.ts";
import { READ_ONLY_TOOLS } from "../../harness/child/command/tool-policy.ts";
import { mayRunGit } from "../../permissions/repository-programs.ts";
import { ALIVE_MARKED_MS } from "../limits.ts";
import { keepNotedWriting } from "../records/told.ts";
import { lastAtWork, type TurnRecord } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { ActiveTool } from "../state/turns/active-tools.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { beginStep, newWork, noteNames, type TurnWork, type WorkStep } from "../state/turns/turn-work.ts";
import { broughtMeanwhile } from "./brought-files.ts";
import { filesNamedBy } from "./command-text.ts";
import { editsOf } from "./found-by-edits.ts";
import { filesMovedIn } from "./moved-files.ts";
import { realLocation } from "./tool-paths.ts";
import { changesOfOthers } from "./whose-changes.ts";

// Takes snapshots of the working tree before and after each turn and records what ran in between, so that the turn
// can be undone.

/**
 * Starts the snapshot from before the turn; the prompt waits for it. `prepared` tells whether one can be taken, once the
 * work that was done ahead for it has ended.
 */
export function beginCheckpoint(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  prepared?: Promise<boolean>,
): void {
  if (run.recordedTurn === undefined || session.mode === "plan" || session.subagentChild) return;
  const capture = () => engine.captureCheckpoint(session.cwd, session.id, labelOf(engine, session, run));
  run.checkpoint = prepared ? prepared.then((isPossible) => (isPossible ? capture() : null)) : capture();
  engine.snapshots.track(session.id, run.checkpoint);
}

/**
 * The name for the turn's snapshots. A withdrawn request may have had the same number and keeps its own snapshots.
 */
function labelOf({ turns }: Engine, { id }: LiveSession, { recordedTurn = 0, work }: TurnRun): string {
  const isAgain = turns.read(id).get(recordedTurn)?.earlier !== undefined;
  return isAgain ? `${recordedTurn}-${work.since}` : String(recordedTurn);
}

/** Records the first snapshot at once, so that a turn that is cut off can be undone too. */
export async function noteStart(engine: Engine, { id }: LiveSession, run: TurnRun): Promise<void> {
  const { checkpoint, recordedTurn, work } = run;
  run.captured = (await checkpoint) ?? null;
  if (!run.captured || recordedTurn === undefined) return;
  if (work.steps.length > 0) {
    // Subagents have worked since the last turn, whose record must be complete first.
    await engine.snapshots.settled(id);
    const before = [...engine.turns.read(id)].flatMap(([turn, { earlier = [], ...own }]) =>
      turn < recordedTurn ? [own] : earlier,
    );
    const { endCommit, endedAt = work.since } = before.at(-1) ?? {};
    if (endCommit) run.captured = { ...run.captured, commit: endCommit };
    work.since = endedAt;
  }
  const { repoRoot: _root, changed: _changed, ...noted } = run.captured;
  engine.turns.add(id, recordedTurn, { ...noted, timed: true });
}

/** Notes that the request may have changed files, even if its agent never gets it. */
export function noteBegun({ turns }: Engine, { id }: LiveSession, run: TurnRun): void {
  run.begun = true;
  if (run.recordedTurn !== undefined) turns.add(id, run.recordedTurn, { begun: true });
}

/** Starts the snapshot from after the turn at once, since later changes are the person's own. */
export function finishCheckpoint(engine: Engine, session: LiveSession, run: TurnRun): void {
  const { captured, recordedTurn, work, openSteps } = run;
  const { id, cwd } = session;
  const endedAt = Date.now();
  for (const step of openSteps.values()) step.endedAt = endedAt;
  openSteps.clear();
  const ofSubagents = work.steps.filter((step) => step.endedAt === undefined);
  if (ofSubagents.length > 0) workBetween(engine, id).steps.push(...ofSubagents);
  if (recordedTurn === undefined || !(run.sent || run.begun)) return;
  if (!captured && work.paths.size === 0) return;
  engine.workEnded.set(work, id);
  const end = captured
    ? engine.captureCheckpoint(cwd, id, `${labelOf(engine, session, run)}-end`, "after work")
    : Promise.resolve(null);
  const recorded = Promise.all([end, engine.snapshots.settled(id)]).then(async ([atEnd]) => {
    const others = captured && atEnd && (await othersOf(session, captured, atEnd, work));
    engine.turns.add(id, recordedTurn, {
      ...(atEnd && { endCommit: atEnd.commit }),
      ...(work.paths.size > 0 && { paths: [...work.paths] }),
      ...others,
      endedAt,
    });
  });
  engine.snapshots.track(
    id,
    recorded.finally(() => engine.workEnded.delete(work)),
  );
}

/**
 * Ends the turns that were cut off with the last host. Their end is the next start of the host: later changes are the
 * person's. What they wrote is unknown, but the time after which they can't have written anything is known.
 */
export function endCutOffTurns(engine: Engine): void {
  const { registry, turns, snapshots } = engine;
  for (const id of registry.leftAtWork()) {
    const workedAt = turns.workedAt(id);
    keepNotedWriting(engine, id, workedAt);
    const [turn, last] = lastAtWork(turns.read(id)) ?? [];
    const cwd = registry.getEntry(id)?.cwd;
    if (turn === undefined || !last?.commit || last.endCommit || cwd === undefined) continue;
    const { commit, timed, startedAt = 0 } = last;
    // What is saved from now on is the person's, also when the snapshot takes long.
    const { endedAt: overAt = Math.min(workedAt + 2 * ALIVE_MARKED_MS, Date.now()) } = last;
    // Noted at once: if this host is cut off too, the next one can't tell it by the file's time any more.
    if (timed) turns.add(id, turn, { endedAt: overAt });
    const step = { notBefore: startedAt, startedAt };
    const ended = engine.captureCheckpoint(cwd, id, `${turn}-end`, "after work").then(async (atEnd) => {
      if (!atEnd) return;
      const paths = new Set(last.paths);
      const work = { since: startedAt, paths, steps: [step], elsewhere: [], ...(timed && { overAt }) };
      const others = await othersOf({ cwd }, { ...atEnd, commit }, atEnd, work);
      turns.add(id, turn, { endCommit: atEnd.commit, ...others });
    });
    snapshots.track(id, ended);
  }
}

async function othersOf(
  { cwd }: Pick<LiveSession, "cwd">,
  start: CapturedCheckpoint,
  end: CapturedCheckpoint,
  work: TurnWork,
): Promise<TurnRecord> {
  if (start.commit === end.commit) return {};
  let mayBeOthers: readonly string[] = [];
  try {
    const { changed, repoRoot } = end;
    const pair = [start.commit, end.commit] as const;
    const known = changed?.since === start.commit ? changed : undefined;
    const [paths = []] = known ? [known.paths] : await changedBetween(repoRoot, [pair]);
    mayBeOthers = paths;
    const movedIn = await filesMovedIn(repoRoot, known?.created ?? paths, work.since, pair);
    const brought = await broughtMeanwhile(repoRoot, end.commit, work);
    const theirs = paths.filter((path) => brought.has(path));
    const rest = paths.filter((path) => !brought.has(path));
    const whose = await changesOfOthers(repoRoot, cwd, rest, work, start.commit);
    return {
      ...whose,
      ...(theirs.length > 0 && { others: [...theirs, ...(whose.others ?? [])] }),
      ...(movedIn.length > 0 && { movedIn }),
    };
  } catch (error) {
    log("checkpoint", "could not tell whose changes are whose:", errorMessage(error));
    return { mayBeOthers };
  }
}

export function workBetween({ workBetween: all }: Engine, sessionId: string): TurnWork {
  const work = all.get(sessionId) ?? newWork();
  all.set(sessionId, work);
  return work;
}

/** A subagent works in its parent's folder, so its work counts for the parent's turn. */
const workOf = ({ parent }: Engine, { subagentChild }: LiveSession, { work }: TurnRun): TurnWork =>
  (subagentChild && parent?.work(subagentChild.parentSessionId)) ?? work;

export function toolBegins(engine: Engine, session: LiveSession, run: TurnRun, tool: ActiveTool): void {
  if (READ_ONLY_TOOLS.includes(tool.name) || run.hostTools.writesNothing(tool.name)) return;
  const step = beginStep(workOf(engine, session, run), run.askedAt);
  const { command, cwd } = tool.args;
  if (typeof command === "string") {
    noteNames(step, filesNamedBy(command, resolve(session.cwd, asString(cwd) ?? "")));
    step.isWithoutGit = !mayRunGit(command);
  }
  run.openSteps.set(tool.callId, step);
}

/** An agent that has died may have begun to write without the host having heard of it. */
export function noteLastMoment(engine: Engine, session: LiveSession): void {
  if (session.run) beginStep(workOf(engine, session, session.run), session.run.askedAt).endedAt = Date.now();
}

export function toolEnds(
  engine: Engine,
  session: LiveSession,
  run: TurnRun,
  callId: string,
  { isError, paths, result }: { isError: boolean; paths: readonly string[]; result: unknown },
): void {
  const step = run.openSteps.get(callId);
  run.openSteps.delete(callId);
  if (step) {
    step.endedAt = Date.now();
    if (paths.length > 0) {
      step.only = paths;
      step.edits = isError ? [] : editsOf(result);
      const only = paths.map((path) => realLocation(session.cwd, path));
      if (!isError) tellOthers(engine, session, workOf(engine, session, run), { ...step, only });
    }
  }
  // A command that fails in the end has mostly written before.
  const written = [...(isError ? [] : paths), ...(step?.names ?? [])];
  for (const path of written) workOf(engine, session, run).paths.add(path);
}

/** Tells the work of all other sessions what a tool has written for this one, so that none takes it for its own. */
function tellOthers(
  { family }: Engine,
  { id, subagentChild }: LiveSession,
  own: TurnWork,
  written: WorkStep,
): void {
  const ownId = subagentChild?.parentSessionId ?? id;
  for (const { table, workBetween: between, workEnded } of family) {
    const running = table.all().flatMap(({ run }) => run?.work ?? []);
    const ended = [...workEnded].flatMap(([work, endedId]) => (endedId === ownId ? [] : work));
    for (const work of [...running, ...between.values(), ...ended])
      if (work !== own) work.elsewhere.push(written);
  }
}

/** Notes a running hook as a step: hooks are commands that may write any file. */
export async function duringStep(run: TurnRun, work: () => Promise<void>): Promise<void> {
  const step = beginStep(run.work);
  try {
    await work();
  } finally {
    step.endedAt = Date.now();
  }
}
