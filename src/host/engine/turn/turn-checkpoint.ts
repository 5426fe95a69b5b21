import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import type { CapturedCheckpoint } from "../../git/checkpoint-capture.ts";
import type { ParentEngine } from "../engine-options.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { TurnRun } from "../state/turn-run.ts";
import { rawWithCheckpoint, type TurnCheckpoint } from "../turn-records.ts";

export interface CheckpointNeeds {
  registry: Pick<RegistryAccess, "getEntry" | "saveRegistry">;
  capture(cwd: string, sessionId: string, label: string): Promise<CapturedCheckpoint | null>;
}

/** Snapshots of the working tree from before and after each turn: what an undo goes by. */
export class TurnCheckpoints {
  readonly #needs: CheckpointNeeds;
  /** Snapshots and records that are still being made, by session. */
  readonly #pending = new Map<string, Promise<unknown>>();

  constructor(needs: CheckpointNeeds) {
    this.#needs = needs;
  }

  /** Asks for the snapshot of the start; the prompt waits for it. */
  begin(session: LiveSession, run: TurnRun): void {
    if (run.turnIndex === undefined || session.mode === "plan" || session.subagentChild) return;
    run.checkpoint = this.#needs.capture(session.cwd, session.id, String(run.turnIndex));
    this.#track(session.id, run.checkpoint);
  }

  /** Starts the snapshot of the end at once: whatever changes later is the person's own work. */
  finish(session: LiveSession, run: TurnRun): void {
    const { captured, turnIndex, writtenPaths } = run;
    const { id, cwd } = session;
    if (turnIndex === undefined || (!captured && writtenPaths.size === 0)) return;
    const end = captured ? this.#needs.capture(cwd, id, `${turnIndex}-end`) : Promise.resolve(null);
    const recorded = Promise.all([end, this.#pending.get(id)]).then(([atEnd]) =>
      this.#write(id, turnIndex, {
        ...(captured && { commit: captured.commit }),
        ...(atEnd && { endCommit: atEnd.commit }),
        paths: [...writtenPaths],
      }),
    );
    this.#track(id, recorded);
  }

  /** Settles once the turns that have ended are on record, and nothing is written to the repository any more. */
  async recorded(sessionId: string): Promise<void> {
    await this.#pending.get(sessionId);
  }

  #track(sessionId: string, work: Promise<unknown>): void {
    const all = Promise.allSettled([this.#pending.get(sessionId), work]).then(() => {
      if (this.#pending.get(sessionId) === all) this.#pending.delete(sessionId);
    });
    this.#pending.set(sessionId, all);
  }

  #write(sessionId: string, turnIndex: number, checkpoint: TurnCheckpoint): void {
    const { registry } = this.#needs;
    try {
      const entry = registry.getEntry(sessionId);
      if (!entry) return;
      const raw = rawWithCheckpoint(entry.raw, turnIndex, checkpoint);
      if (!registry.saveRegistry({ [sessionId]: { ...entry, raw } })) throw new Error("sessions.json");
    } catch (error) {
      log("checkpoint", "não foi possível registrar o checkpoint do turno:", errorMessage(error));
    }
  }
}

/** A subagent works in its parent's tree: what it writes counts as written by the turn that called it. */
export function noteWrittenPaths(
  toParent: ParentEngine["filesWritten"] | undefined,
  { subagentChild }: LiveSession,
  run: TurnRun,
  paths: readonly string[],
): void {
  if (subagentChild) toParent?.(subagentChild.parentSessionId, subagentChild.parentTurnId, paths);
  else for (const path of paths) run.writtenPaths.add(path);
}
