import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { BranchResult } from "../../../shared/protocol/agent-events.ts";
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
import { changedSinceTurn } from "./restore-files.ts";

/** Where the conversation was left. */
interface Branched {
  /** As pages count. */
  shownTurn: number;
  /** As the harness does. */
  turn: number;
  /** The conversation goes on beside the new one. */
  keepSource: boolean;
}

/** Gives the conversation that the child serves now a place in the list, and the live session its identity. */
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
    listBranch(engine, sourceId, source, identity, branched, replaced);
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

/** What is kept of the conversation comes first: a host that ends in between would leave a session without it. */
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
    // Carried without a value, or the registry keeps the stored one: it speaks of turns that are gone.
    handoff: undefined,
    // Where the person has filed the old conversation says nothing of a new one.
    ...(keepSource && { archived: false, pinned: false }),
    raw: { ...source.raw, [SESSION_FILE_KEY]: identity.file },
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
