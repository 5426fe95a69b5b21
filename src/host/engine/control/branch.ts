import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { BranchResult, RewindResult } from "../../../shared/protocol/agent-events.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { SESSION_FILE_KEY } from "../../sessions/transcripts/transcript-cleanup.ts";
import { stopChild } from "../children/child-exit.ts";
import { type ChildIdentity, identifyChild } from "../children/child-identity.ts";
import { claimIdentity, ensureSession } from "../children/open-session.ts";
import { seedUsage } from "../history/usage-seed.ts";
import { assertCurrentMemory } from "../memory/project-memory-guard.ts";
import { sessionNotFound } from "../messages.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { SessionPermit } from "../state/session-authority.ts";
import { MODE_KEY, PERMISSION_MODE_KEY } from "../stored-modes.ts";
import { moveSubagents } from "../subagents/moved-session.ts";
import { ensureNotWorkedOn } from "../turn/follow-up.ts";
import { beforeTurn, harnessTurn } from "../turn-records.ts";
import { retireIfStale, withExclusive } from "./exclusive.ts";
import { changedSinceTurn, restoreTurn } from "./restore-files.ts";

/** Continues from an earlier message: in a session beside this one, or with this one moved to there. */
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

/** The files first, then the conversation, with nothing in between. Each half reports its own failure. */
export async function rewindSession(
  engine: Engine,
  sessionId: string,
  shownTurn: number,
  restoreFiles: boolean,
): Promise<RewindResult> {
  const result = await rewindStep(engine, sessionId, async (): Promise<RewindResult> => {
    const files: Pick<RewindResult, "restore" | "restoreError"> = {};
    if (restoreFiles) {
      try {
        files.restore = await restoreTurn(engine, sessionId, shownTurn);
      } catch (error) {
        files.restoreError = errorMessage(error);
      }
    }
    try {
      return { forked: true, ...(await branch(engine, sessionId, shownTurn, false)), ...files };
    } catch (error) {
      return { forked: false, forkError: errorMessage(error), ...files };
    }
  });
  if (result.sessionId) retireIfStale(engine, result.sessionId);
  return result;
}

/** Runs a step of going back while neither a turn nor a compaction works on the session. */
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
  // A fork takes the record of its last turn along.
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
    return await adoptBranch(engine, session, permit, turn, keepSource);
  } catch (error) {
    // The child may serve the new conversation by now: the session opens again on its own.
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

/** Gives the conversation that the child serves now a place in the list, and the live session its identity. */
async function adoptBranch(
  engine: Engine,
  session: LiveSession,
  permit: SessionPermit,
  turn: number,
  keepSource: boolean,
): Promise<BranchResult> {
  const { registry, turns } = engine;
  const sourceId = session.id;
  const identity = await identifyChild(session.child);
  if (identity.id === sourceId) {
    throw new Error(
      t(
        "O agente não criou uma sessão ramificada válida.",
        "The agent did not create a valid forked session.",
      ),
    );
  }
  claimIdentity(engine, identity.id);
  // Its next turn waits until it has everything that was the old one's.
  const release = await engine.holds.acquire(identity.id, "rewind");
  try {
    await seedUsage(engine, session);
    // Without a repository, or with too many of them, no file of the replaced turns is kept in mind.
    const replaced = keepSource ? [] : await changedSinceTurn(engine, sourceId, turn).catch(() => []);
    permit.checkOpen();
    const source = registry.getEntry(sourceId);
    if (!source) throw new Error(sessionNotFound());
    const records = turns.read(sourceId);
    // Before the session itself, or a host that ends in between would leave one that can't be undone.
    turns.replace(identity.id, beforeTurn(records, keepSource ? turn + 1 : turn, replaced));
    const entry = branchedEntry(source, session, identity, keepSource);
    const saved = keepSource
      ? registry.claimRegistryEntry(identity.id, entry)
      : registry.replaceRegistryEntry(sourceId, identity.id, entry);
    if (!saved) {
      turns.remove(identity.id);
      throw new Error(
        t("Não foi possível registrar a sessão ramificada.", "Couldn't save the forked session."),
      );
    }
    moveSession(engine, session, identity.id, keepSource);
    const { mode, startedAt } = records.get(turn) ?? {};
    if (!keepSource) moveSubagents(engine, sourceId, identity.id, startedAt ?? Number.POSITIVE_INFINITY);
    // Each session has refs of its own, so that the snapshots last as long as one of the two.
    if (keepSource) await engine.copyCheckpoints(source.cwd, sourceId, identity.id);
    else {
      // Nobody will ever close the old session, and its snapshots would stay in the repository for good.
      await engine.moveCheckpoints(source.cwd, sourceId, identity.id);
      turns.remove(sourceId);
      // An agent may write the new conversation down only later.
      if (existsSync(identity.file)) engine.removeConversation(source);
    }
    return { sessionId: identity.id, ...(mode && { mode }) };
  } finally {
    release();
    engine.openings.release(identity.id);
  }
}

function branchedEntry(
  source: SessionRegistryEntry,
  session: LiveSession,
  identity: ChildIdentity,
  keepSource: boolean,
): SessionRegistryEntry {
  return {
    ...source,
    updatedAt: Date.now(),
    // Carried without a value, or the registry keeps the stored one: it speaks of turns that are gone.
    handoff: undefined,
    // Where the person has filed the old conversation says nothing of a new one.
    ...(keepSource && { archived: false, pinned: false }),
    raw: {
      ...source.raw,
      [SESSION_FILE_KEY]: identity.file,
      [MODE_KEY]: session.mode,
      [PERMISSION_MODE_KEY]: session.permissionMode,
    },
  };
}

/** The live session goes on under the new id, with nothing left of its old turns. */
function moveSession(engine: Engine, session: LiveSession, id: string, keepSource: boolean): void {
  const { table, apps, children } = engine;
  const sourceId = session.id;
  if (!keepSource) table.forgetGrants(sourceId);
  children.of(session.child)?.connectors?.releaseApps?.(sourceId);
  apps.forget(sourceId);
  session.cards.clear();
  session.tools.clear();
  session.parts.clear();
  session.assistantSeq = 0;
  session.usage.publishedSeq = undefined;
  table.relabel(session, id);
  engine.sessionsChanged();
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
