import { t } from "../../../shared/language/ui-language.ts";
import type { BranchResult, RewindResult } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import { stopChild } from "../children/child-exit.ts";
import { ensureSession } from "../children/open-session.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { sessionNotFound } from "../messages.ts";
import { harnessTurn } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import { ensureNotWorkedOn } from "../turn/start/follow-up.ts";
import { adoptBranch } from "./adopt-branch.ts";
import { retireIfStale, withExclusive } from "./exclusive.ts";
import { restoreTurn } from "./restore-files.ts";

/** Continues from an earlier message, either in a new session or in this one. */
export async function branchSession(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  keepSource: boolean,
): Promise<BranchResult> {
  const result = await rewindStep(engine, sessionId, () => branch(engine, sessionId, shownTurn, keepSource));
  retireIfStale(engine, result.sessionId);
  return result;
}

/**
 * Takes the files and then the conversation back, with no other work in between. Each part reports its own failure.
 * Does nothing when the files have changed since the preview that the person saw.
 */
export async function rewindSession(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  restoreFiles: boolean,
  asOf?: string,
): Promise<RewindResult> {
  const result = await rewindStep(engine, sessionId, async (): Promise<RewindResult> => {
    const files: Pick<RewindResult, "restore" | "restoreError"> = {};
    if (restoreFiles) {
      try {
        files.restore = await restoreTurn(engine, sessionId, shownTurn, asOf);
      } catch (error) {
        files.restoreError = errorMessage(error);
      }
    }
    if (files.restore?.changed) return { forked: false, ...files };
    try {
      return { forked: true, ...(await branch(engine, sessionId, shownTurn, false)), ...files };
    } catch (error) {
      return { forked: false, forkError: errorMessage(error), ...files };
    }
  });
  if (result.sessionId) retireIfStale(engine, result.sessionId);
  return result;
}

/** Runs a step of going back while no turn and no compaction works on the session. */
export async function rewindStep<Result>(
  engine: Engine,
  sessionId: string,
  work: () => Promise<Result>,
): Promise<Result> {
  const { holds, table } = engine;
  const refuseWhileBusy = () => {
    if (holds.isAdmitting(sessionId) || table.current(sessionId)?.run) throw new Error(waitForRun());
  };
  refuseWhileBusy();
  ensureNotWorkedOn(engine, sessionId);
  if (holds.kind(sessionId) === "compaction") throw new Error(waitForCompaction());
  return withExclusive(engine, sessionId, "rewind", async () => {
    refuseWhileBusy();
    return work();
  });
}

async function branch(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  keepSource: boolean,
): Promise<BranchResult> {
  const { authority, registry } = engine;
  const permit = authority.permit(sessionId);
  permit.checkOpen();
  if (!registry.getEntry(sessionId)) throw new Error(sessionNotFound());
  const session = await ensureSession(engine, sessionId);
  // The last turn's record is copied too, so its snapshot has to be finished.
  await engine.snapshots.settled(sessionId);
  permit.checkOpen();
  if (session.run || session.readers > 0) throw new Error(waitForRun());
  const turn = harnessTurn(engine.turns.read(sessionId), shownTurn);

  const entryId = await messageAt(session.child, turn);
  assertCurrentMemory(engine, session);
  try {
    const answer = await session.child.request("branch", { entryId });
    assertCurrentMemory(engine, session);
    if (answer.cancelled === true) {
      throw new Error(t("A ramificação foi cancelada.", "The branch was cancelled."));
    }
    return await adoptBranch(engine, session, permit, { shownTurn, turn, keepSource });
  } catch (error) {
    // The child may already serve the new conversation; the next use of the session starts another one.
    engine.table.remove(session);
    stopChild(engine, session.child);
    throw error;
  }
}

async function messageAt(child: HarnessChild, harnessTurn: number): Promise<string> {
  const { messages } = await child.request("get_branch_messages");
  const message = asRecord(asArray(messages)?.[harnessTurn]);
  const entryId = asString(message?.entryId);
  if (entryId !== null && str(message?.text).trim() !== "") return entryId;
  throw new Error(
    t(
      "A mensagem escolhida não existe mais nesta sessão.",
      "The selected message no longer exists in this session.",
    ),
  );
}

const waitForRun = () =>
  t(
    "Aguarde a execução terminar antes de editar uma mensagem.",
    "Wait for the run to finish before editing a message.",
  );

const waitForCompaction = () =>
  t(
    "Aguarde a compactação terminar antes de retroceder.",
    "Wait for the compaction to finish before rewinding.",
  );
