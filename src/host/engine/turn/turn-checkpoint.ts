import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";

// Snapshots of the working tree from before and after each turn: what an undo goes by.

/** Asks for the snapshot of the start; the prompt waits for it. */
export function beginCheckpoint(engine: Engine, session: LiveSession, run: TurnRun): void {
  if (run.recordedTurn === undefined || session.mode === "plan" || session.subagentChild) return;
  run.checkpoint = engine.captureCheckpoint(session.cwd, session.id, String(run.recordedTurn));
  engine.snapshots.track(session.id, run.checkpoint);
}

/** At once, so that a turn that is cut off can be undone too. */
export function noteStart({ turns }: Engine, { id }: LiveSession, { captured, recordedTurn }: TurnRun): void {
  if (!captured || recordedTurn === undefined) return;
  const { repoRoot: _, ...noted } = captured;
  turns.add(id, recordedTurn, noted);
}

/** Starts the snapshot of the end at once: whatever changes later is the person's own work. */
export function finishCheckpoint(engine: Engine, session: LiveSession, run: TurnRun): void {
  const { captured, recordedTurn, writtenPaths } = run;
  const { id, cwd } = session;
  if (recordedTurn === undefined || !run.sent || (!captured && writtenPaths.size === 0)) return;
  const end = captured ? engine.captureCheckpoint(cwd, id, `${recordedTurn}-end`) : Promise.resolve(null);
  const endedAt = Date.now();
  const recorded = Promise.all([end, engine.snapshots.settled(id)]).then(([atEnd]) => {
    engine.turns.add(id, recordedTurn, {
      ...(atEnd && { endCommit: atEnd.commit }),
      ...(writtenPaths.size > 0 && { paths: [...writtenPaths] }),
      endedAt,
    });
  });
  engine.snapshots.track(id, recorded);
}

/** A subagent works in its parent's tree: what it writes counts as written by the turn that called it. */
export function noteWrittenPaths(
  { parent }: Engine,
  { subagentChild }: LiveSession,
  run: TurnRun,
  paths: readonly string[],
): void {
  if (subagentChild) parent?.filesWritten(subagentChild.parentSessionId, subagentChild.parentTurnId, paths);
  else for (const path of paths) run.writtenPaths.add(path);
}
