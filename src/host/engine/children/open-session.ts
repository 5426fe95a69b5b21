import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { InactiveTurnError } from "../../environment/harness-errors.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { canonicalPath } from "../../files/path-containment.ts";
import type { SubagentChildPolicy } from "../../harness/agent-harness.ts";
import type { HarnessChild } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { SessionRegistryEntry } from "../../sessions/registry-entry.ts";
import { SESSION_FILE_KEY, transcriptOf } from "../../sessions/transcripts/transcript-file.ts";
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
  /** Only given while no turn runs: a child with another mode is replaced. */
  mode?: AgentMode;
  permissionMode?: PermissionMode;
  /** The session is only read for another one: what it used so far isn't counted. */
  readOnly?: boolean;
  /** Continues a subagent's conversation under its policy. */
  continuation?: { policy: SubagentChildPolicy; model: string };
}

/** The live session of the id, with the wished modes. It gets a child when it has none. */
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
      // Two children on one conversation would each miss what the other writes.
      await retirement;
      continue;
    }
    const opening = engine.openings.join(id, (abort) => openSession(engine, id, wishes, abort));
    // Whatever a close makes of the opening, its callers learn of the close.
    const session = await opening.finally(permit.checkOpen);
    if (meets(session, wishes)) return takenFor(session, wishes);
    // Somebody with other wishes had asked first.
  }
}

/** A child that does more than hand out its history stays from then on. */
function takenFor(session: LiveSession, { readOnly }: SessionWishes): LiveSession {
  if (!readOnly) session.reading = undefined;
  return session;
}

/** Reserves the id that a new child reported; throws when anything here may still go by it. */
export function claimIdentity({ authority, table, registry, openings }: Engine, id: string): void {
  authority.ensureRunning();
  const isFree = authority.isUnused(id) && openings.isFree(id) && !table.knows(id) && !registry.getEntry(id);
  if (!isFree) throw new Error(unsafeFreshSessionIdentity());
  openings.claim(id);
}

/** Refuses a session of another account or project, and drops a child that another memory applies to by now. */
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
    else if (!spawned.restored && wishes.readOnly) assertNothingMissing(engine, id);
    else if (!spawned.restored) await recordConversation(engine, child, id);
    ensureWanted();
    return await settleSession(engine, { id, entry, mode, permissionMode }, wishes, spawned, ensureWanted);
  } catch (error) {
    stopChild(engine, child);
    throw error;
  }
}

/** Gives the child to the session, unless another one has come first: then that one's session is the answer. */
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
    grants: table.grants(opened.id),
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
  // The steps above get over a child that dies; this one fails with the reason of its exit.
  if (!child.alive) await child.request("get_state");
  publishSession(table, record, session);
  return session;
}

/** From here on the child's frames belong to the session; those that came so far are handled first. */
export function publishSession(table: SessionTable, record: ChildRecord, session: LiveSession): void {
  table.publish(session);
  // A child without any model can hand out its conversation and no more.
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

/** A child with another model, conversation or folder than the session's can't take a request. */
function readingOf(entry: SessionRegistryEntry, restored: boolean, prepared: HarnessSpawn): "first" | "only" {
  const hasModel = prepared.modelSelections.length > 0 && (!entry.model || entry.model === prepared.modelId);
  return restored && hasModel && isDirectory(entry.cwd) ? "first" : "only";
}

/** The file may come back: a drive that is not there yet, a copy that still runs. */
function assertNothingMissing({ turns }: Engine, id: string): void {
  const records = [...turns.read(id).values()];
  const isNew = turns.has(id) && records.every(({ unsent }) => unsent !== undefined);
  if (!isNew) throw new Error(conversationMissing());
}

/** The child writes to a file of its own, which the next opening has to find. */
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
  t("O arquivo da conversa não foi encontrado.", "The conversation's file was not found.");

const savedConversationMissing = () =>
  t("A conversa salva do subagente não foi encontrada.", "The saved child conversation is missing.");
