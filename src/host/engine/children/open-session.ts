import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { canonicalPath } from "../../files/path-containment.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import { InactiveTurnError } from "../../runners/turn-errors.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { SESSION_FILE_KEY, transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
import { grantsOf } from "../cards/session-grants.ts";
import { seedUsage } from "../history/usage-seed.ts";
import { assertCurrentMemory, invalidateSession, isAccessible } from "../memory/project-memory-guard.ts";
import { projectMemoryOwnershipMessage, sessionNotFound, unsafeFreshSessionIdentity } from "../messages.ts";
import { forgetConversation } from "../records/message-record.ts";
import { storedMode, storedPermissionMode } from "../records/stored-modes.ts";
import type { ChildRecord } from "../state/child-registry.ts";
import type { Engine } from "../state/engine.ts";
import { type LiveSession, newLiveSession } from "../state/sessions/live-session.ts";
import type { SessionTable } from "../state/sessions/session-table.ts";
import { stopChild } from "./child-exit.ts";
import { identifyChild, selectPreparedModel } from "./child-identity.ts";
import { replaceChild, retireOutrun } from "./retire-idle.ts";
import { type SpawnedChild, spawnChild } from "./spawn-child.ts";

interface SessionWishes {
  /** Only set while no turn runs, since a child with another mode is replaced. */
  mode?: AgentMode;
  permissionMode?: PermissionMode;
  /** The history is only read for another session, so the usage so far is not counted. */
  readOnly?: boolean;
  /** Continues a subagent's conversation under its policy. */
  continuation?: { policy: SubagentChildPolicy; model: string };
}

/** The live session with this id and these modes; starts a child if it has none. */
export async function ensureSession(
  engine: Engine,
  id: string,
  wishes: SessionWishes = {},
): Promise<LiveSession> {
  const { authority, table } = engine;
  const permit = authority.permit(id);
  for (;;) {
    permit.checkOpen();
    checkMemory(engine, id);
    retireOutrun(engine, id);
    const live = table.running(id);
    if (live && meets(live, wishes)) return takenFor(live, wishes);
    if (live) replaceChild(engine, live);
    const retirement = authority.retirement(id);
    if (retirement) {
      // Wait for the old child to end: two on one conversation would each miss what the other writes.
      await retirement;
      continue;
    }
    const opening = engine.openings.join(id, (abort) => openSession(engine, id, wishes, abort));
    // If the session is closed meanwhile, fail with that and not with the error it caused in the opening.
    const session = await opening.finally(permit.checkOpen);
    if (meets(session, wishes)) return takenFor(session, wishes);
    // Another caller opened it with other modes: try again with ours.
  }
}

/** A child that is used for more than reading is no longer stopped after a while. */
function takenFor(session: LiveSession, { readOnly }: SessionWishes): LiveSession {
  if (!readOnly) session.reading = undefined;
  return session;
}

/** Reserves the id that a new child reported; throws when a session or an opening already uses it. */
export function claimIdentity({ authority, table, registry, openings }: Engine, id: string): void {
  authority.ensureRunning();
  const isFree = authority.isUnused(id) && openings.isFree(id) && !table.knows(id) && !registry.getEntry(id);
  if (!isFree) throw new Error(unsafeFreshSessionIdentity());
  openings.claim(id);
}

/**
 * Refuses a session of another account or project, and stops a child that was started with other preferences than
 * those that apply now.
 */
function checkMemory(engine: Engine, id: string): void {
  const { table, registry } = engine;
  const isForeign = () => {
    const entry = registry.getEntry(id);
    return entry !== undefined && !isAccessible(engine, entry);
  };
  if (isForeign()) {
    const live = table.current(id);
    if (live) invalidateSession(engine, live);
    throw new Error(projectMemoryOwnershipMessage());
  }
  const running = table.running(id);
  if (!running) return;
  const hadTurn = running.run !== undefined;
  try {
    assertCurrentMemory(engine, running);
  } catch (error) {
    if (hadTurn || isForeign()) throw error;
  }
}

function meets(session: LiveSession, { mode, permissionMode, readOnly }: SessionWishes): boolean {
  return (
    (readOnly === true || session.reading !== "only") &&
    (mode === undefined || mode === session.mode) &&
    (permissionMode === undefined || permissionMode === session.permissionMode)
  );
}

async function openSession(
  engine: Engine,
  id: string,
  wishes: SessionWishes,
  startup: AbortController,
): Promise<LiveSession> {
  const { table, registry } = engine;
  const dead = table.current(id);
  if (dead) table.remove(dead);
  const entry = registry.getEntry(id);
  if (!entry) throw new Error(sessionNotFound());
  const mode = wishes.mode ?? storedMode(entry) ?? "build";
  const permissionMode = wishes.permissionMode ?? storedPermissionMode(entry);
  const sessionFile = transcriptOf(entry.raw) ?? undefined;
  const { continuation } = wishes;
  if (continuation && !(sessionFile && existsSync(sessionFile))) throw new Error(savedConversationMissing());

  const spawned = await spawnChild(engine, {
    cwd: entry.cwd,
    model: continuation?.model ?? entry.model,
    mode,
    permissionMode,
    sessionId: id,
    ...(sessionFile && { sessionFile }),
    startup,
    policy: continuation?.policy,
    readOnly: wishes.readOnly === true,
  });
  const { child, prepared } = spawned.record;
  const ensureWanted = () => {
    engine.authority.ensureRunning();
    if (startup.signal.aborted) throw new InactiveTurnError();
  };
  try {
    await selectPreparedModel(child, prepared);
    ensureWanted();
    if (continuation) await checkSameConversation(child, id, sessionFile);
    else if (!spawned.restored) {
      assertNothingMissing(engine, id);
      if (!wishes.readOnly) await recordConversation(engine, child, id);
    }
    ensureWanted();
    return await settleSession(engine, { id, entry, mode, permissionMode }, wishes, spawned, ensureWanted);
  } catch (error) {
    stopChild(engine, child);
    throw error;
  }
}

/** Gives the child to the session; if another child was faster, answers that one's session. */
async function settleSession(
  engine: Engine,
  opened: Pick<LiveSession, "id" | "mode" | "permissionMode"> & { entry: SessionRegistryEntry },
  { readOnly = false, continuation }: SessionWishes,
  { record, restored }: SpawnedChild,
  ensureWanted: () => void,
): Promise<LiveSession> {
  const { table } = engine;
  const { entry, ...asWished } = opened;
  const { child, prepared } = record;
  const rival = table.running(opened.id);
  if (rival) return replaceBy(engine, rival, child);
  const session = newLiveSession({
    ...asWished,
    cwd: entry.cwd,
    model: prepared.modelId,
    child,
    generation: table.nextGeneration(),
    grants: grantsOf(engine, opened.id, continuation?.policy),
    projectMemory: record.memory,
    prepared,
    subagentChild: continuation?.policy,
    reading: readOnly ? readingOf(entry, restored, prepared) : undefined,
    totalKnown: false,
    seedSkipped: readOnly,
  });
  if (!readOnly) await seedUsage(engine, session);
  assertCurrentMemory(engine, session);
  ensureWanted();
  const lateRival = table.running(opened.id);
  if (lateRival) return replaceBy(engine, lateRival, child);
  // If the child has died meanwhile, this request fails with the reason.
  if (!child.alive) await child.request("get_state");
  publishSession(table, record, session);
  return session;
}

/** From here on the child's frames go to the session, beginning with those that were kept. */
export function publishSession(table: SessionTable, record: ChildRecord, session: LiveSession): void {
  table.publish(session);
  // Without any model a child can only hand out its conversation.
  const canRun = record.prepared.modelSelections.length > 0;
  if (record.isOutdated() || !canRun) table.markStale(session.id);
  else table.takeStale(session.id);
  const { link } = record;
  record.link = undefined;
  link?.(session);
}

function replaceBy(engine: Engine, rival: LiveSession, child: HarnessChild): LiveSession {
  stopChild(engine, child);
  return rival;
}

/**
 * "first" when a child started for reading can also take the next request; "only" when it has another model,
 * conversation or folder than the session.
 */
function readingOf(entry: SessionRegistryEntry, restored: boolean, prepared: HarnessSpawn): "first" | "only" {
  const hasModel = prepared.modelSelections.length > 0 && (!entry.model || entry.model === prepared.modelId);
  return restored && hasModel && isDirectory(entry.cwd) ? "first" : "only";
}

/**
 * Throws when the conversation's file is missing but may come back: its drive may not be mounted yet, or a copy still
 * runs.
 */
function assertNothingMissing({ turns }: Engine, id: string): void {
  const records = [...turns.read(id).values()];
  const isNew = turns.has(id) && records.every(({ unsent, waiting }) => waiting || unsent !== undefined);
  if (!isNew) throw new Error(conversationMissing());
}

/** Stores the name of the new conversation's file, so that the next opening finds it. */
async function recordConversation(engine: Engine, child: HarnessChild, id: string): Promise<void> {
  const { registry } = engine;
  const { file } = await identifyChild(child);
  const entry = registry.getEntry(id);
  if (!entry || file === "") return;
  forgetConversation(engine, id);
  registry.saveRegistry({ [id]: { ...entry, raw: { ...entry.raw, [SESSION_FILE_KEY]: file } } });
}

async function checkSameConversation(
  child: HarnessChild,
  id: string,
  sessionFile: string | undefined,
): Promise<void> {
  const identity = await identifyChild(child);
  const same =
    identity.id === id &&
    sessionFile !== undefined &&
    existsSync(identity.file) &&
    canonicalPath(identity.file) === canonicalPath(sessionFile);
  if (!same) {
    throw new Error(
      t(
        "O runtime restaurou uma conversa diferente para o subagente.",
        "The runtime restored a different child conversation.",
      ),
    );
  }
}

const conversationMissing = () =>
  t(
    "O arquivo da conversa não foi encontrado. Se ele não voltar, comece uma nova sessão.",
    "The conversation's file was not found. If it does not come back, start a new session.",
  );

const savedConversationMissing = () =>
  t("A conversa salva do subagente não foi encontrada.", "The saved child conversation is missing.");
