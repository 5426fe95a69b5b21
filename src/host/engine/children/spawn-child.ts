import { existsSync } from "node:fs";
import { t } from "../../../shared/language/ui-language.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import { log } from "../../diagnostics/log.ts";
import { InactiveTurnError } from "../../environment/harness-errors.ts";
import type { SubagentChildPolicy } from "../../harness/agent-harness.ts";
import { appendedSystemPrompt } from "../../harness/child/command-line.ts";
import type { HarnessChild, HarnessEventFrame } from "../../harness/child/harness-child.ts";
import type { HarnessSpawn, PreparedHarnessSpawn } from "../../harness/child/prepared-spawn.ts";
import type { ProjectMemorySnapshot } from "../../memory/memory-store.ts";
import { type MemoryGuard, sameProjectMemory } from "../memory/project-memory-guard.ts";
import {
  excessiveStartupFrames,
  projectMemoryChangedMessage,
  projectMemoryOwnershipMessage,
  shuttingDown,
} from "../messages.ts";
import type { ChildConnectors, ChildRecord, ChildRegistry } from "../state/child-registry.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { RegistryAccess } from "../state/registry-access.ts";
import type { SessionAuthority } from "../state/session-authority.ts";
import type { TurnControl } from "../state/turn-control.ts";
import { EarlyFrames } from "./early-frames.ts";
import { configureSubagentTools, subagentSpawn } from "./subagent-spawn.ts";

export interface SpawnRequest {
  cwd: string;
  model: string | undefined;
  mode: AgentMode;
  permissionMode: PermissionMode;
  /** Both given for a stored session. */
  sessionId?: string;
  sessionFile?: string;
  /** Stops the start; a shutdown does so too. */
  startup?: AbortController;
  policy?: SubagentChildPolicy | undefined;
  /** The conversation is only to be read. */
  readOnly?: boolean;
}

/** The texts that go with the tools which the host offers a child. */
export type HostToolPrompts = (spawn: { topLevel: boolean; tools: readonly string[] }) => string[];

/** Starts the connectors that a child may use; without an allowlist every enabled one. */
export type RestrictConnectors = (
  mcpFile: string,
  allowlist: readonly string[] | undefined,
  cwd: string,
  signal: AbortSignal,
  options: { apps: boolean },
) => Promise<ChildConnectors>;

export interface SpawnNeeds {
  authority: SessionAuthority;
  children: ChildRegistry;
  memory: Pick<MemoryGuard, "read">;
  registry: Pick<RegistryAccess, "bindSessionMemoryScope">;
  control: Pick<TurnControl, "stopChild">;
  childDied(child: HarnessChild, reason: string): void;
  handleFrame(session: LiveSession, frame: HarnessEventFrame): void;
  childOnly: boolean;
  mcpApps: boolean;
  prepareSpawn(
    preferred: string | undefined,
    options: { cwd: string; permissionMode: PermissionMode; readOnly: boolean },
  ): Promise<PreparedHarnessSpawn>;
  snapshotSpawn(prepared: HarnessSpawn): HarnessSpawn;
  writeSystemPrompt(prepared: HarnessSpawn, text: string): HarnessSpawn;
  /** Removes the files of a child that never came to run. */
  discardSpawn(prepared: HarnessSpawn): void;
  startChild: StartChild;
  loadInstructions(cwd: string): Promise<string>;
  hostToolPrompts: HostToolPrompts;
  restrictConnectors: RestrictConnectors | undefined;
}

export type StartChild = (
  cwd: string,
  mode: AgentMode,
  permissionMode: PermissionMode,
  prepared: HarnessSpawn,
  onFrame: (frame: HarnessEventFrame) => void,
  onExit: (reason: string) => void,
  signal: AbortSignal,
) => Promise<HarnessChild>;

export interface SpawnedChild {
  readonly record: ChildRecord;
  /** False when the child works on a conversation of its own: a new session, or one whose file is gone. */
  readonly restored: boolean;
}

/** Starts a harness child, on the stored conversation when there is one. Whatever fails leaves no child behind. */
export async function spawnChild(needs: SpawnNeeds, request: SpawnRequest): Promise<SpawnedChild> {
  const { authority, children, memory, control } = needs;
  const { cwd, sessionId, policy } = request;
  const startup = request.startup ?? new AbortController();
  const ensureWanted = () => {
    authority.ensureRunning();
    if (startup.signal.aborted) throw new InactiveTurnError();
  };

  authority.ensureRunning();
  const snapshot = memory.read(cwd, sessionId, policy);
  if (sessionId !== undefined && snapshot?.prompt) {
    const bound = needs.registry.bindSessionMemoryScope(sessionId, snapshot.scopeId);
    if (!bound) throw new Error(projectMemoryOwnershipMessage());
  }
  const ensureSameMemory = () => {
    const current = memory.read(cwd, sessionId, policy);
    if (!sameProjectMemory(current, snapshot)) throw new Error(projectMemoryChangedMessage());
  };

  const isOutdated = children.noteConfiguration();
  let prepared = await prepareRecord(needs, request);
  children.starting(startup);
  let connectors: Connectors = {};
  let record: ChildRecord;
  try {
    const instructions = isTopLevel(needs, request) ? await needs.loadInstructions(cwd) : "";
    prepared = { ...prepared, ...(instructions && { instructions }) };
    connectors = await startConnectors(needs, request, prepared, startup.signal);
    ensureWanted();
    ensureSameMemory();
    prepared = withSystemPrompt(needs, request, prepared, snapshot);
    const kept = { prepared, memory: snapshot, isOutdated, ...connectors };
    record = await startRecord(needs, request, startup, ensureWanted, kept);
  } catch (error) {
    connectors.connectors?.dispose();
    // With it goes the file that tells the child the person's preferences.
    needs.discardSpawn(prepared);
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
    control.stopChild(record.child);
    throw authority.disposed ? new Error(shuttingDown()) : error;
  }
}

const isTopLevel = ({ childOnly }: SpawnNeeds, { policy }: SpawnRequest) => !policy && !childOnly;

async function prepareRecord(needs: SpawnNeeds, request: SpawnRequest): Promise<HarnessSpawn> {
  const { cwd, model, mode, permissionMode, policy, readOnly = false } = request;
  const prepared =
    policy?.preparedSpawn ?? (await needs.prepareSpawn(model, { cwd, permissionMode, readOnly }));
  // Connectors reach a child as tools of the host, never by their configuration.
  const record = { ...prepared, connectorsDir: "" };
  if (!policy) return record;
  const narrowed = subagentSpawn(record, model, policy, mode);
  // The parent's own files stay as they are.
  const own = policy.preparedSpawn ? needs.snapshotSpawn(narrowed) : narrowed;
  configureSubagentTools(own);
  return own;
}

interface Connectors {
  connectors?: ChildConnectors;
  connectorsFailure?: string;
}

async function startConnectors(
  needs: SpawnNeeds,
  request: SpawnRequest,
  prepared: HarnessSpawn,
  signal: AbortSignal,
): Promise<Connectors> {
  if (!needs.restrictConnectors || !existsSync(prepared.mcpFile)) return {};
  const allowlist = request.policy ? (prepared.tools ?? []) : undefined;
  const apps = needs.mcpApps && isTopLevel(needs, request);
  try {
    const connectors = await needs.restrictConnectors(prepared.mcpFile, allowlist, request.cwd, signal, {
      apps,
    });
    return { connectors };
  } catch (error) {
    if (request.policy || signal.aborted) throw error;
    return { connectorsFailure: errorMessage(error) };
  }
}

/** Writes what the child is told beyond the harness's own prompt to a private file of its own. */
function withSystemPrompt(
  needs: SpawnNeeds,
  request: SpawnRequest,
  prepared: HarnessSpawn,
  memory: ProjectMemorySnapshot | null,
): HarnessSpawn {
  const { systemPromptFile: _inherited, ...record } = prepared;
  const pieces = [
    prepared.instructions,
    prepared.systemPrompt,
    ...needs.hostToolPrompts({ topLevel: isTopLevel(needs, request), tools: prepared.tools ?? [] }),
    memory?.prompt,
  ];
  const systemPrompt = pieces.filter(Boolean).join("\n\n");
  const text = appendedSystemPrompt(request.mode, { systemPrompt });
  return text === "" ? record : needs.writeSystemPrompt(record, text);
}

async function startRecord(
  needs: SpawnNeeds,
  request: SpawnRequest,
  startup: AbortController,
  ensureWanted: () => void,
  kept: Pick<ChildRecord, "prepared" | "memory" | "isOutdated"> & Connectors,
): Promise<ChildRecord> {
  let record: ChildRecord | undefined;
  let exit: string | undefined;
  const early = new EarlyFrames(() => {
    startup.abort();
    if (record) needs.control.stopChild(record.child);
  });
  const onExit = (reason: string) => {
    exit = reason;
    if (record) needs.childDied(record.child, reason);
  };
  const { cwd, mode, permissionMode } = request;
  let child: HarnessChild;
  try {
    const onFrame = (frame: HarnessEventFrame) => early.receive(frame);
    child = await needs.startChild(cwd, mode, permissionMode, kept.prepared, onFrame, onExit, startup.signal);
  } catch (error) {
    if (early.exceeded) throw new Error(excessiveStartupFrames());
    ensureWanted();
    throw error;
  }
  if (early.exceeded || !child.alive) {
    // It may have died right after it was ready: nobody was told of that exit.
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
    link: (session) => early.passTo((frame) => needs.handleFrame(session, frame)),
  };
  needs.children.add(record);
  return record;
}

/** Whether the child works on the stored conversation now. */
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
    // On an empty conversation the session would lose the one it has. Without a file there is nothing to lose.
    if (policy || existsSync(sessionFile)) throw error;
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
