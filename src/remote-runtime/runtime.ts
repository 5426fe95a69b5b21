import { execFile } from "node:child_process";
import { randomUUID } from "node:crypto";
import { realpath } from "node:fs/promises";
import { isAbsolute } from "node:path";
import { promisify } from "node:util";
import { Connectors } from "../host/connectors/connectors.ts";
import { setLogSink } from "../host/diagnostics/log.ts";
import { createHostEngine } from "../host/engine/host-engine.ts";
import { type HostEnvironment, setHostEnvironment } from "../host/environment/environment.ts";
import { searchFilesOnDisk } from "../host/files/file-search.ts";
import { isInsideProject } from "../host/files/path-containment.ts";
import { credentialForSettings, credentialOf } from "../host/gateway/credential.ts";
import type {
  AgentHarness,
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  ContinuationPolicy,
  LocalHarness,
} from "../host/harness/agent-harness.ts";
import { readHarnessProviderRegistryQuietly } from "../host/models/custom-providers.ts";
import { pluginMcpServers } from "../host/plugins/plugin-servers.ts";
import type {
  RemoteIdentity,
  RemoteRuntimeEvent,
  RemoteSessionSummary,
} from "../host/remote/protocol/frames.ts";
import { HARNESS_VERSION } from "../host/remote/protocol/versions.ts";
import type { SessionRegistry } from "../host/sessions/registry-entry.ts";
import { readRegistry, storedSessions } from "../host/sessions/registry-store.ts";
import { parseSessionGoal } from "../host/sessions/session-goal.ts";
import { gatewayEndpoint, setCredentialProvider } from "../host/settings/credential-provider.ts";
import { getSettings } from "../host/settings/host-settings.ts";
import { storeRoot } from "../host/state/state-directory.ts";
import type { GitPrep } from "../shared/git/repo-info.ts";
import { isUiLanguage, setLanguage, t } from "../shared/language/ui-language.ts";
import { isSubagentRunTerminal } from "../shared/prompts/subagent-names.ts";
import { REMOTE_PROTOCOL_VERSION } from "../shared/sessions/remote-target.ts";
import { asRecord, type JsonRecord } from "../shared/text/json-values.ts";
import { folderInside } from "./inside.ts";
import {
  agentMode,
  MAX_IDENTITY,
  MAX_PROMPT,
  optionalText,
  optionalTurnIndex,
  permissionMode,
  permissionReply,
  questionAnswers,
  requiredText,
  requiredTurnIndex,
} from "./params.ts";
import { applyRemoteProvisioning } from "./provisioning/apply.ts";
import { type StartReceipt, StartReceipts } from "./start-receipts.ts";
import { remoteFolderRequests } from "./workspace-requests.ts";

declare const __VERSION__: string;

export interface RemoteRuntimeOptions {
  root: string;
  workspaceId: string;
  serverId: string;
  runtimeBuild: string;
  ompPath: string;
}

type RemoteEngine = AgentHarness &
  Partial<Pick<LocalHarness, "refreshProviderConfiguration" | "drainSubagents">>;

/** For programs that bring an engine, or a list of sessions, of their own. */
interface RuntimeParts {
  createEngine(sink: AgentSink): RemoteEngine;
  /** Fails when no turn could be answered. */
  assertReady?(): void;
  registry?: () => SessionRegistry;
}

const VERSION_TIMEOUT_MS = 15_000;
const CAPABILITIES = ["agent", "reconnect", "files", "git", "selective-provisioning"];

/** Makes this process the host of one folder. */
export async function startRemoteRuntime(options: RemoteRuntimeOptions): Promise<RemoteRuntime> {
  const root = await workspaceFolder(await realpath(options.root), undefined);
  const harness = await realpath(options.ompPath);
  const { stdout } = await promisify(execFile)(harness, ["--version"], { timeout: VERSION_TIMEOUT_MS });
  if (/\b\d+\.\d+\.\d+\b/.exec(stdout)?.[0] !== HARNESS_VERSION) {
    throw new Error("The remote agent runtime version does not match this desktop build.");
  }
  setHostEnvironment(runtimeEnvironment(root, harness));
  setLogSink(() => {});
  setLanguage(getSettings().language);
  const connectors = new Connectors({ pluginServers: pluginMcpServers });
  return new RemoteRuntime(
    { ...options, root },
    { createEngine: (sink) => createHostEngine(sink, { connectors }), assertReady: assertModelAccess },
  );
}

/** What the host does otherwise where nobody sits at a screen. */
export const runtimeEnvironment = (root: string, harness: string): Partial<HostEnvironment> => ({
  configuredHarnessBin: () => harness,
  searchFiles: async (query, cwd, limit) =>
    searchFilesOnDisk(await workspaceFolder(root, cwd), query, limit, root),
  openExternal: async () => false,
});

/** The sessions of one folder, for every desktop that is connected to it. */
export class RemoteRuntime {
  readonly #options: RemoteRuntimeOptions;
  readonly #engine: RemoteEngine;
  readonly #registry: () => SessionRegistry;
  readonly #assertReady: (() => void) | undefined;
  readonly #receipts: StartReceipts;
  readonly #folderRequests: ReturnType<typeof remoteFolderRequests>;
  readonly #listeners = new Set<(event: RemoteRuntimeEvent) => void>();
  readonly #cancelledTurns = new Set<string>();
  /** Requests and continuations in progress. */
  #pending = 0;
  #isDisposed = false;

  constructor(
    options: RemoteRuntimeOptions,
    { createEngine, registry = readRegistry, assertReady }: RuntimeParts,
  ) {
    this.#options = options;
    this.#registry = registry;
    this.#assertReady = assertReady;
    this.#receipts = new StartReceipts((sessionId) => registry().has(sessionId));
    this.#folderRequests = remoteFolderRequests(options.root);
    this.#engine = createEngine(this.#sink());
  }

  subscribe(listener: (event: RemoteRuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Whether something goes on that must not be cut off. */
  get busy(): boolean {
    const registry = this.#registry();
    if (this.#pending > 0 || this.#engine.activeSessions(registry).size > 0) return true;
    return [...registry].some(
      ([id, { subagent }]) =>
        !subagent && this.#engine.listSubagentRuns?.(id).some(({ status }) => !isSubagentRunTerminal(status)),
    );
  }

  async request(method: string, params: unknown, signal: AbortSignal): Promise<unknown> {
    if (this.#isDisposed) throw new Error("The remote runtime has stopped.");
    this.#pending += 1;
    try {
      return await this.#dispatch(method, asRecord(params) ?? {}, signal);
    } finally {
      this.#pending -= 1;
    }
  }

  async dispose(): Promise<void> {
    this.#isDisposed = true;
    this.#listeners.clear();
    await this.#engine.drainSubagents?.();
    this.#engine.dispose();
  }

  async #dispatch(method: string, params: JsonRecord, signal: AbortSignal): Promise<unknown> {
    switch (method) {
      case "remote/hello":
        return this.#hello(params);
      case "remote/provision":
        return this.#provision(params, signal);
      case "workspace/request":
        return this.#folderRequests(
          requiredText(params.method, "workspace method", 128),
          asRecord(params.params) ?? {},
        );
      case "agent/start":
        return this.#start(params.options, signal);
      case "agent/startReceipt":
        return this.#ownReceipt(params);
      case "agent/cancelDraft":
        return this.#cancelDraft(params);
      case "agent/activeSessions":
        return [...this.#engine.activeSessions(this.#registry())];
      case "agent/close":
        return this.#close(params);
      case "agent/sessions":
        return this.#summaries();
      default:
        return this.#sessionRequest(method, this.#ownSession(params), params);
    }
  }

  #hello({ protocolVersion, workspaceId, language }: JsonRecord): RemoteIdentity {
    if (protocolVersion !== undefined && protocolVersion !== REMOTE_PROTOCOL_VERSION) {
      throw new Error("The remote protocol version does not match this desktop build.");
    }
    if (workspaceId !== undefined && workspaceId !== this.#options.workspaceId) {
      throw new Error("The remote workspace identity does not match the connection.");
    }
    // Nobody sets one here, and the person reads what this host says.
    if (isUiLanguage(language)) setLanguage(language);
    const { root, serverId, runtimeBuild } = this.#options;
    return {
      protocolVersion: REMOTE_PROTOCOL_VERSION,
      runtimeVersion: __VERSION__,
      ...{ root, serverId, workspaceId: this.#options.workspaceId, runtimeBuild },
      capabilities: CAPABILITIES,
    };
  }

  async #provision({ payload }: JsonRecord, signal: AbortSignal): Promise<void> {
    const { transientGateway } = await applyRemoteProvisioning(payload, storeRoot(), signal);
    if (transientGateway) {
      const { baseUrl, headers } = transientGateway;
      const credential = credentialOf(headers);
      const missing = "Reconnect to share the desktop account.";
      setCredentialProvider({
        credential: () => credential,
        endpoint: () => ({ baseUrl, credential }),
        missing: () => ({ message: missing, guidance: missing }),
      });
    } else if (asRecord(payload)?.gateway !== undefined) {
      setCredentialProvider({
        credential: () => credentialForSettings(getSettings()),
        missing: () => ({
          message: "No remote provider credentials configured.",
          guidance: "Select a provider to provision to this remote workspace.",
        }),
      });
    }
    this.#engine.refreshProviderConfiguration?.();
  }

  async #start(value: unknown, signal: AbortSignal): Promise<AgentStartResult> {
    const params = asRecord(value);
    if (!params) throw new Error("Invalid agent start options.");
    const turnId = requiredText(params.turnId, "turn identity", MAX_IDENTITY);
    const refuseCancelled = () => {
      if (this.#isCancelled(turnId, signal)) throw new Error("The remote start was cancelled.");
    };
    const refuseKnown = () => {
      if (!this.#receipts.get(turnId)) return;
      throw new Error(
        "This remote turn was already submitted. Reload the session before sending another message.",
      );
    };
    refuseCancelled();
    refuseKnown();
    this.#assertReady?.();
    const options = await this.#startOptions(params, turnId);
    // The same turn may have come again while the files were looked at.
    refuseKnown();
    refuseCancelled();

    const { draftId, sessionId } = options;
    this.#receipts.record({ draftId, turnId, ...(sessionId !== undefined && { sessionId }) });
    try {
      const result = await this.#engine.start(options);
      this.#finish(turnId, { sessionId: result.sessionId, ...outcomeOf(result) });
      if (this.#isCancelled(turnId, signal)) await this.#engine.cancel(result.sessionId);
      return result;
    } catch (error) {
      this.#finish(turnId, { failed: true });
      throw error;
    }
  }

  async #startOptions(params: JsonRecord, turnId: string): Promise<AgentStartOptions> {
    const draftId = requiredText(params.draftId, "draft identity", MAX_IDENTITY);
    const cwd = await workspaceFolder(this.#options.root, params.cwd);
    const prompt = requiredText(params.prompt, "prompt", MAX_PROMPT);
    const model = optionalText(params.model, "model");
    const mode = agentMode(params.mode);
    const permissions = permissionMode(params.permissionMode);
    const turnIndex = optionalTurnIndex(params.turnIndex);
    const sessionId = params.sessionId === undefined ? undefined : this.#ownSession(params);
    const goal = params.goal === undefined ? undefined : parseSessionGoal(params.goal);
    if (params.goal !== undefined && !goal) throw new Error("Invalid session goal.");
    const git = params.git === undefined ? undefined : gitPreparation(asRecord(params.git));
    return {
      ...{ draftId, turnId, cwd, prompt },
      ...(sessionId !== undefined && { sessionId }),
      ...(model !== undefined && { model }),
      ...(mode && { mode }),
      ...(permissions && { permissionMode: permissions }),
      ...(turnIndex !== undefined && { turnIndex }),
      ...(params.literal === true && { literal: true }),
      ...(goal && { goal }),
      ...(git && { git }),
    };
  }

  #isCancelled = (turnId: string, signal: AbortSignal) => signal.aborted || this.#cancelledTurns.has(turnId);

  #finish(turnId: string, outcome: Partial<StartReceipt>): void {
    const receipt = this.#receipts.get(turnId);
    if (receipt) this.#receipts.record({ ...receipt, ...outcome });
  }

  #ownReceipt(params: JsonRecord): StartReceipt | undefined {
    const turnId = requiredText(params.turnId, "turn identity", MAX_IDENTITY);
    const draftId = requiredText(params.draftId, "draft identity", MAX_IDENTITY);
    const receipt = this.#receipts.get(turnId);
    if (receipt && receipt.draftId !== draftId) throw new Error("The draft does not own this remote turn.");
    return receipt;
  }

  async #cancelDraft(params: JsonRecord): Promise<void> {
    const receipt = this.#ownReceipt(params);
    // The start itself may still be on its way.
    this.#cancelledTurns.add(String(params.turnId));
    if (receipt?.sessionId !== undefined) await this.#engine.cancel(receipt.sessionId);
  }

  async #close(params: JsonRecord): Promise<void> {
    const sessionId = requiredText(params.sessionId, "session identity", MAX_IDENTITY);
    if (this.#isAbsent(sessionId)) return;
    await this.#engine.close(this.#ownSession(params));
    if (!this.#isAbsent(sessionId)) throw new Error("Could not remove the remote session.");
  }

  #isAbsent(sessionId: string): boolean {
    if (this.#registry().has(sessionId)) return false;
    if (this.#registry !== readRegistry) return true;
    // The reader leaves out what it does not understand.
    const stored = storedSessions();
    if (stored && !Object.hasOwn(stored, sessionId)) return true;
    throw new Error("Could not verify that the remote session is absent.");
  }

  #summaries(): RemoteSessionSummary[] {
    const registry = this.#registry();
    const active = this.#engine.activeSessions(registry);
    const latest = new Map<string, StartReceipt>();
    for (const receipt of this.#receipts.all()) {
      if (receipt.sessionId !== undefined) latest.set(receipt.sessionId, receipt);
    }
    return [...registry].flatMap(([sessionId, { title, cwd, model, subagent }]) =>
      subagent
        ? []
        : {
            ...latest.get(sessionId),
            ...{ sessionId, title, cwd, running: active.has(sessionId) },
            ...(model !== undefined && { model }),
          },
    );
  }

  /** The session that a request is about, when it works in the attached folder. */
  #ownSession(params: JsonRecord): string {
    const sessionId = requiredText(params.sessionId, "session identity", MAX_IDENTITY);
    const entry = this.#registry().get(sessionId);
    const isOwn =
      entry &&
      !entry.subagent &&
      !entry.harness &&
      isAbsolute(entry.cwd) &&
      isInsideProject(entry.cwd, this.#options.root);
    if (isOwn) return sessionId;
    throw new Error("The session does not belong to this remote workspace.");
  }

  async #sessionRequest(method: string, id: string, params: JsonRecord): Promise<unknown> {
    const engine = this.#engine;
    const requestId = () => requiredText(params.requestId, "request identity");
    const runId = () => requiredText(params.runId, "subagent identity");
    const offered = <Step>(step: Step | undefined, what: string): Step => {
      if (step) return step;
      throw new Error(`The remote runtime does not support ${what}.`);
    };
    switch (method) {
      case "agent/steer":
        return engine.steer(
          id,
          requiredText(params.prompt, "prompt", MAX_PROMPT),
          agentMode(params.mode),
          permissionMode(params.permissionMode),
          optionalTurnIndex(params.turnIndex),
          params.literal === true,
        );
      case "agent/branch":
        return engine.branch(id, requiredTurnIndex(params.turnIndex), params.keepSource === true);
      case "agent/timeline":
        return engine.timeline(id);
      case "agent/cancel":
        return engine.cancel(id);
      case "agent/compact":
        return offered(engine.compact, "compaction").call(engine, id);
      case "agent/planTurnRestore":
        return offered(engine.planTurnRestore, "file restore previews").call(
          engine,
          id,
          requiredTurnIndex(params.turnIndex),
        );
      case "agent/restoreTurn":
        return offered(engine.restoreTurn, "file restores").call(
          engine,
          id,
          requiredTurnIndex(params.turnIndex),
        );
      case "agent/rewindTurn":
        if (!engine.rewindTurn || typeof params.restoreFiles !== "boolean") {
          throw new Error("Invalid remote rewind request.");
        }
        return engine.rewindTurn(id, requiredTurnIndex(params.turnIndex), params.restoreFiles);
      case "agent/replyQuestion":
        return engine.replyQuestion(id, requestId(), questionAnswers(params.answers));
      case "agent/rejectQuestion":
        return engine.rejectQuestion(id, requestId());
      case "agent/replyPermission":
        return engine.replyPermission(id, requestId(), permissionReply(params.reply));
      case "agent/rejectPermission":
        return engine.rejectPermission(id, requestId());
      case "agent/setModel":
        return engine.setModel(id, requiredText(params.model, "model"));
      case "agent/listSubagentRuns":
        return engine.listSubagentRuns?.(id) ?? [];
      case "agent/subagentDetails":
        return offered(engine.subagentDetails, "subagent details").call(engine, id, runId());
      case "agent/cancelSubagent":
        return offered(engine.cancelSubagent, "subagent cancellation").call(engine, id, runId());
      default:
        throw new Error("Unsupported remote method.");
    }
  }

  /** Answers at once, so that no desktop holds the agent's output back. */
  #sink(): AgentSink {
    return {
      event: (key, event, turnId) => this.#emit({ type: "agent", key, event, turnId }),
      sessionEvent: (key, event) => this.#emit({ type: "session", key, event }),
      adopted: (draftId, sessionId, turnId) => {
        this.#receipts.record({ draftId, turnId, sessionId });
        this.#emit({ type: "adopted", draftId, sessionId, turnId });
      },
      sessionsChanged: () => this.#emit({ type: "sessions" }),
      continuation: (sessionId, prompt, policy) => this.#continue(sessionId, prompt, policy),
    };
  }

  #emit(event: RemoteRuntimeEvent): undefined {
    for (const listener of this.#listeners) {
      try {
        listener(event);
      } catch {
        // The others are to hear it all the same.
      }
    }
  }

  /** A background result becomes a turn of its own, whether a desktop is there or not. */
  async #continue(sessionId: string, prompt: string, policy: ContinuationPolicy) {
    const entry = this.#registry().get(sessionId);
    if (!entry || entry.subagent || this.#isDisposed) return { accepted: false };
    const turnId = `remote-host-turn-${randomUUID()}`;
    const { mode, permissionMode: permissions, model, scheduledRunId } = policy;
    this.#pending += 1;
    try {
      const result = await this.#engine.start({
        ...{
          draftId: sessionId,
          sessionId,
          turnId,
          cwd: entry.cwd,
          prompt,
          mode,
          permissionMode: permissions,
        },
        ...(model && { model }),
        ...(scheduledRunId && { scheduledRunId }),
      });
      this.#receipts.record({ draftId: sessionId, sessionId, turnId, ...outcomeOf(result) });
      return { accepted: result.accepted !== false, turnId };
    } finally {
      this.#pending -= 1;
    }
  }
}

const outcomeOf = ({ accepted }: AgentStartResult): Pick<StartReceipt, "accepted" | "failed"> =>
  accepted === false ? { failed: true } : { accepted: true };

/** Whoever takes nothing along learns it here, and not from an agent without a model. */
function assertModelAccess(): void {
  if (gatewayEndpoint().credential || readHarnessProviderRegistryQuietly().providers.length > 0) return;
  throw new Error(
    t(
      "O agente deste host não tem conta, chave nem provedor. Em Ajustes, Hosts remotos, use “Levar ferramentas…”.",
      "The agent on this host has no account, key or provider. In Settings, Remote hosts, use “Take tools along…”.",
    ),
  );
}

/** A folder in the attached one, links resolved; without a path the attached one itself. */
async function workspaceFolder(root: string, value: unknown): Promise<string> {
  if (value === undefined) return root;
  const path = requiredText(value, "workspace path");
  if (!isAbsolute(path)) throw new Error("The remote workspace path must be absolute.");
  const found = await folderInside(root, path);
  if ("folder" in found) return found.folder;
  throw new Error(
    found.problem === "outside"
      ? "The path is outside the attached remote workspace."
      : "The remote workspace is not a directory.",
  );
}

function gitPreparation(git: JsonRecord | null): GitPrep {
  if (typeof git?.worktree !== "boolean") throw new Error("Invalid Git preparation.");
  if (git.worktree) {
    throw new Error("Create the remote worktree first, then attach its folder as a remote workspace.");
  }
  const branch = optionalText(git.branch, "branch");
  const baseBranch = optionalText(git.baseBranch, "base branch");
  return {
    worktree: false,
    ...(branch !== undefined && { branch }),
    ...(baseBranch !== undefined && { baseBranch }),
  };
}
