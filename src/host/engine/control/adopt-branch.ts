import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { BranchResult } from "../../../shared/protocol/agent-events.ts";
import { flushed } from "../../files/private-file.ts";
import { tellKeepers } from "../../sessions/kept/session-keeper.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { SESSION_FILE_KEY } from "../../sessions/transcripts/transcript-file.ts";
import { writeFailure } from "../../state/state-directory.ts";
import { type ChildIdentity, identifyChild } from "../children/child-identity.ts";
import { claimIdentity } from "../children/open-session.ts";
import { seedUsage } from "../history/usage-seed.ts";
import { sessionNotFound } from "../messages.ts";
import { beforeTurn } from "../records/turn-records.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { SessionPermit } from "../state/sessions/session-authority.ts";
import { moveSubagents } from "../subagents/moved-session.ts";
import { changedSinceTurn } from "./found-checkpoint.ts";

/** The point at which the conversation was left. */
interface Branched {
  /** The message's place as pages count. */
  shownTurn: number;
  /** Its place as the harness counts. */
  turn: number;
  /** The old session stays beside the new one. */
  keepSource: boolean;
}

/** Puts the conversation that the child now serves into the list of sessions, and gives the live session its id. */
export async function adoptBranch(
  engine: Engine,
  session: LiveSession,
  permit: SessionPermit,
  branched: Branched,
): Promise<BranchResult> {
  const { registry, turns } = engine;
  const { turn, keepSource } = branched;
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
  // The next turn waits until all records of the old session have been moved.
  const release = await engine.holds.acquire(identity.id, "rewind");
  try {
    await seedUsage(engine, session);
    // Fails without a repository or with too many: then the files of the replaced turns are not recorded.
    const replaced = keepSource ? [] : await changedSinceTurn(engine, sourceId, turn).catch(() => []);
    // Some agents write it later. Then the old conversation stays.
    const isWritten = existsSync(identity.file);
    // It takes the place of the old one: a power failure must not leave an empty file.
    await flushed(identity.file);
    permit.checkOpen();
    const source = registry.getEntry(sourceId);
    if (!source) throw new Error(sessionNotFound());
    const records = turns.read(sourceId);
    listBranch(engine, sourceId, source, identity, branched, replaced);
    moveSession(engine, session, identity.id, keepSource);
    const { mode, startedAt } = records.get(turn) ?? {};
    if (!keepSource) {
      const end = startedAt ?? Number.POSITIVE_INFINITY;
      moveSubagents(engine, sourceId, identity.id, end);
      void tellKeepers(engine.keepers ?? [], (keeper) => keeper.withdraw?.(sourceId, end));
    }
    // Each session has its own refs, so the snapshots stay as long as either of them does.
    if (keepSource) await engine.copyCheckpoints(source.cwd, sourceId, identity.id);
    else {
      // The old session is never closed, so its snapshots would otherwise stay in the repository for good.
      await engine.moveCheckpoints(source.cwd, sourceId, identity.id);
      turns.remove(sourceId);
      if (isWritten) engine.removeConversation(source);
    }
    return { sessionId: identity.id, ...(mode && { mode }) };
  } finally {
    release();
    engine.openings.release(identity.id);
  }
}

/**
 * Stores the turns' records before the session's entry: if the host ended in between, the other order would leave a
 * session without records.
 */
function listBranch(
  { registry, turns, keepers = [] }: Engine,
  sourceId: string,
  source: SessionRegistryEntry,
  identity: ChildIdentity,
  { shownTurn, turn, keepSource }: Branched,
  replaced: readonly string[],
): void {
  const { id } = identity;
  turns.replace(id, beforeTurn(turns.read(sourceId), keepSource ? turn + 1 : turn, replaced));
  if (!keepSource) void tellKeepers(keepers, (keeper) => keeper.prepare?.(sourceId, id, shownTurn));
  const entry = branchedEntry(source, identity, keepSource);
  const isListed = keepSource
    ? registry.claimRegistryEntry(id, entry)
    : registry.replaceRegistryEntry(sourceId, id, entry);
  if (isListed) return;
  turns.remove(id);
  if (!keepSource) void tellKeepers(keepers, (keeper) => keeper.forget(id));
  throw writeFailure(
    t("Não foi possível registrar a sessão ramificada.", "Couldn't save the forked session."),
  );
}

function branchedEntry(
  source: SessionRegistryEntry,
  identity: ChildIdentity,
  keepSource: boolean,
): SessionRegistryEntry {
  return {
    ...source,
    updatedAt: Date.now(),
    // Set to undefined to overwrite the stored value, which is about turns that are gone.
    handoff: undefined,
    // Archiving and pinning belong to the old session.
    ...(keepSource && { archived: false, pinned: false }),
    raw: { ...source.raw, [SESSION_FILE_KEY]: identity.file },
  };
}

/** Gives the live session its new id and clears what was kept of its old turns. */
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
