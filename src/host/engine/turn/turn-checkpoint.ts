import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { TurnRun } from "../state/turn-run.ts";
import { rawWithCheckpoint, type TurnCheckpoint } from "../turn-records.ts";

// Snapshots of the working tree from before and after each turn: what an undo goes by.

/** Asks for the snapshot of the start; the prompt waits for it. */
export function beginCheckpoint(engine: Engine, session: LiveSession, run: TurnRun): void {
  if (run.turnIndex === undefined || session.mode === "plan" || session.subagentChild) return;
  run.checkpoint = engine.captureCheckpoint(session.cwd, session.id, String(run.turnIndex));
  engine.snapshots.track(session.id, run.checkpoint);
}

/** Starts the snapshot of the end at once: whatever changes later is the person's own work. */
export function finishCheckpoint(engine: Engine, session: LiveSession, run: TurnRun): void {
  const { captured, turnIndex, writtenPaths } = run;
  const { id, cwd } = session;
  if (turnIndex === undefined || (!captured && writtenPaths.size === 0)) return;
  const end = captured ? engine.captureCheckpoint(cwd, id, `${turnIndex}-end`) : Promise.resolve(null);
  const recorded = Promise.all([end, engine.snapshots.settled(id)]).then(([atEnd]) =>
    recordCheckpoint(engine, id, turnIndex, {
      ...(captured && { commit: captured.commit }),
      ...(atEnd && { endCommit: atEnd.commit }),
      paths: [...writtenPaths],
    }),
  );
  engine.snapshots.track(id, recorded);
}

function recordCheckpoint(
  { registry }: Engine,
  sessionId: string,
  turnIndex: number,
  checkpoint: TurnCheckpoint,
): void {
  try {
    const entry = registry.getEntry(sessionId);
    if (!entry) return;
    const raw = rawWithCheckpoint(entry.raw, turnIndex, checkpoint);
    if (!registry.saveRegistry({ [sessionId]: { ...entry, raw } })) throw new Error("sessions.json");
  } catch (error) {
    log("checkpoint", "não foi possível registrar o checkpoint do turno:", errorMessage(error));
  }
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
