import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { log } from "../../diagnostics/log.ts";
import { isDirectory } from "../../files/is-directory.ts";
import { appendedSystemPrompt } from "../../harness/child/command/command-line.ts";
import type { HarnessChild, HarnessEventFrame } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn } from "../../harness/child/preparation/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import type { SubagentChildPolicy } from "../../runners/session-runner.ts";
import { InactiveTurnError } from "../../runners/turn-errors.ts";
import { hasText } from "../../sessions/transcripts/transcript-file.ts";
import { hostToolPrompts } from "../host-tools/tool-prompts.ts";
import { bindToMemory, mayGoOn, readMemory } from "../memory/project-memory-guard.ts";
import {
  excessiveStartupFrames,
  projectMemoryChangedMessage,
  projectMemoryOwnershipMessage,
  shuttingDown,
} from "../messages.ts";
import type { ChildConnectors, ChildRecord } from "../state/child-registry.ts";
import type { Engine } from "../state/engine.ts";
import { handleFrame } from "../stream/frame-handler.ts";
import { finishTurn } from "../turn/finish-turn.ts";
import { noteLastMoment } from "../turn/turn-checkpoint.ts";
import { removeMemoryPrompt, stopChild } from "./child-exit.ts";
import { EarlyFrames } from "./early-frames.ts";
import { configureSubagentTools, subagentSpawn } from "./subagent-spawn.ts";

interface SpawnRequest {
  cwd: string;
  model: string | undefined;
  mode: AgentMode;
  permissionMode: PermissionMode;
  /** For a stored session: its id and the file of its conversation. */
  sessionId?: string;
  sessionFile?: string;
  /** Aborts the start; the engine's end does so too. */
  startup?: AbortController;
  policy?: SubagentChildPolicy | undefined;
  /** The child is only needed to read the conversation. */
  readOnly?: boolean;
}

export interface SpawnedChild {
  readonly record: ChildRecord;
  /** False when the child has begun a new conversation: for a new session, or because the file is gone. */
  readonly restored: boolean;
}

/** Starts a harness child, on the stored conversation if there is one. If this fails, no child is left running. */
export async function spawnChild(engine: Engine, request: SpawnRequest): Promise<SpawnedChild> {
  const { authority, children } = engine;
  const { cwd, sessionId, policy } = request;
  const startup = request.startup ?? new AbortController();
  const ensureWanted = () => {
    authority.ensureRunning();
    if (startup.signal.aborted) throw new InactiveTurnError();
  };

  authority.ensureRunning();
  if (!request.readOnly) assertFolder(cwd);
  const snapshot = readMemory(engine, cwd, sessionId, policy);
  if (sessionId !== undefined && snapshot?.prompt) {
    if (!bindToMemory(engine, sessionId, snapshot.scopeId)) throw new Error(projectMemoryOwnershipMessage());
  }
  const ensureSameMemory = () => {
    const current = readMemory(engine, cwd, sessionId, policy);
    if (!mayGoOn(snapshot, current)) throw new Error(projectMemoryChangedMessage());
  };

  const isOutdated = children.noteConfiguration(engine.configuration);
  let prepared = await prepareRecord(engine, request);
  children.starting(startup);
  let connectors: Connectors = {};
  let record: ChildRecord;
  try {
    const instructions = isTopLevel(engine, request) ? await engine.loadInstructions(cwd) : "";
    prepared = { ...prepared, ...(instructions && { instructions }) };
    connectors = await startConnectors(engine, request, prepared, startup.signal);
    ensureWanted();
    ensureSameMemory();
    prepared = withSystemPrompt(engine, request, prepared, snapshot);
    const kept = { prepared, memory: snapshot, isOutdated, ...connectors };
    record = await startRecord(engine, request, startup, ensureWanted, kept);
  } catch (error) {
    connectors.connectors?.dispose();
    // Also deletes the file with the person's preferences.
    engine.discardSpawn(prepared);
    throw error;
  } finally {
    children.started(startup);
  }

  try {
    ensureWanted();
    const restored = await restoreConversation(record.child, request);
    authority.ensureRunning();
    ensureSameMemory();
    return { record, restored };
  } catch (error) {
    stopChild(engine, record.child);
    throw authority.disposed ? new Error(shuttingDown()) : error;
  }
}

const isTopLevel = (engine: Engine, { policy }: SpawnRequest) => !policy && !engine.childOnly;

async function prepareRecord(engine: Engine, request: SpawnRequest): Promise<HarnessSpawn> {
  const { cwd, model, mode, permissionMode, policy, readOnly = false } = request;
  const prepared =
    policy?.preparedSpawn ?? (await engine.prepareSpawn(model, { cwd, permissionMode, readOnly }));
  // A child gets connectors as tools of the host, so it needs no configuration for them.
  const record = { ...prepared, connectorsDir: "" };
  if (!policy) return record;
  const narrowed = subagentSpawn(record, model, policy, mode);
  // A copy, so that the parent's own files stay as they are.
  const own = policy.preparedSpawn ? engine.snapshotSpawn(narrowed) : narrowed;
  configureSubagentTools(own);
  return own;
}

interface Connectors {
  connectors?: ChildConnectors;
  connectorsFailure?: string;
}

async function startConnectors(
  engine: Engine,
  request: SpawnRequest,
  prepared: HarnessSpawn,
  signal: AbortSignal,
): Promise<Connectors> {
  if (!engine.restrictConnectors || !existsSync(prepared.mcpFile)) return {};
  const allowlist = request.policy ? (prepared.tools ?? []) : undefined;
  const apps = engine.mcpApps === true && isTopLevel(engine, request);
  try {
    const connectors = await engine.restrictConnectors(prepared.mcpFile, allowlist, request.cwd, signal, {
      apps,
    });
    // Connectors start at the same time as the child, except for one that only reads and may never need them.
    if (!request.readOnly) void connectors.ready?.();
    return { connectors };
  } catch (error) {
    if (request.policy || signal.aborted) throw error;
    return { connectorsFailure: errorMessage(error) };
  }
}

/** Writes the additional system prompt for the child to a private file. */
function withSystemPrompt(
  engine: Engine,
  request: SpawnRequest,
  prepared: HarnessSpawn,
  memory: ProjectMemorySnapshot | null,
): HarnessSpawn {
  const { systemPromptFile: _inherited, ...record } = prepared;
  const topLevel = isTopLevel(engine, request);
  const pieces = [
    // A subagent's own prompt contains them already.
    topLevel && prepared.instructions,
    prepared.systemPrompt,
    ...hostToolPrompts(engine, { topLevel, tools: prepared.tools ?? [] }),
    memory?.prompt,
  ];
  const systemPrompt = pieces.filter(Boolean).join("\n\n");
  const text = appendedSystemPrompt(request.mode, { systemPrompt });
  return text === "" ? record : engine.writeSystemPrompt(record, text);
}

async function startRecord(
  engine: Engine,
  request: SpawnRequest,
  startup: AbortController,
  ensureWanted: () => void,
  kept: Pick<ChildRecord, "prepared" | "memory" | "isOutdated"> & Connectors,
): Promise<ChildRecord> {
  let record: ChildRecord | undefined;
  let exit: string | undefined;
  const early = new EarlyFrames(() => {
    startup.abort();
    if (record) stopChild(engine, record.child);
  });
  const onExit = (reason: string) => {
    exit = reason;
    if (record) childDied(engine, record.child, reason);
  };
  const { cwd, mode, permissionMode } = request;
  let child: HarnessChild;
  try {
    const onFrame = (frame: HarnessEventFrame) => early.receive(frame);
    child = await engine.startChild(
      // The folder may be gone, but its conversations can still be read.
      isDirectory(cwd) ? cwd : kept.prepared.agentDir,
      mode,
      permissionMode,
      kept.prepared,
      onFrame,
      onExit,
      startup.signal,
    );
  } catch (error) {
    if (early.exceeded) throw new Error(excessiveStartupFrames());
    ensureWanted();
    throw error;
  }
  if (early.exceeded || !child.alive) {
    // A child that died right after it was ready has not reported its exit to anyone.
    child.kill();
    throw new Error(early.exceeded ? excessiveStartupFrames() : exit);
  }
  record = {
    child,
    prepared: kept.prepared,
    memory: kept.memory,
    connectors: kept.connectors,
    connectorsFailure: kept.connectorsFailure,
    hostTools: "[]",
    isOutdated: kept.isOutdated,
    link: (session) => early.passTo((frame) => handleFrame(engine, session, frame)),
  };
  engine.children.add(record);
  return record;
}

/** Opens the stored conversation in the child; answers whether that worked. */
async function restoreConversation(
  child: HarnessChild,
  { sessionFile, policy }: SpawnRequest,
): Promise<boolean> {
  if (!sessionFile) return false;
  try {
    const answer = await child.request("switch_session", { sessionPath: sessionFile });
    if (answer.cancelled === true) throw new Error(restoreCancelled(policy !== undefined));
    return true;
  } catch (error) {
    // Going on with a new conversation would lose the stored one, unless that has no text.
    if (policy || hasText(sessionFile)) throw error;
    log("omp", "Could not reopen the runtime session:", errorMessage(error));
    return false;
  }
}

const restoreCancelled = (isSubagent: boolean) =>
  isSubagent
    ? t(
        "A restauração da conversa do subagente foi cancelada.",
        "The child conversation restore was cancelled.",
      )
    : t("A restauração da conversa foi cancelada.", "The conversation restore was cancelled.");

export function assertFolder(cwd: string): void {
  if (isDirectory(cwd)) return;
  throw new Error(t(`A pasta não existe mais: ${cwd}`, `The folder no longer exists: ${cwd}`));
}

/** Cleans up after a child that has ended, and ends its turn with the reason. */
function childDied(engine: Engine, child: HarnessChild, reason: string): void {
  const { children, table } = engine;
  const record = children.drop(child);
  if (record) {
    removeMemoryPrompt(record.prepared, record.memory);
    record.connectors?.dispose();
  }
  for (const session of table.all()) {
    if (session.child !== child) continue;
    noteLastMoment(engine, session);
    finishTurn(engine, session, "error", reason);
    table.remove(session);
    table.takeStale(session.id);
  }
}
