import { randomUUID } from "node:crypto";
import { isAbsolute } from "node:path";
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
import type {
  RemoteIdentity,
  RemoteRuntimeEvent,
  RemoteSessionSummary,
} from "../host/remote/protocol/frames.ts";
import type { SessionRegistry } from "../host/sessions/registry-entry.ts";
import { readRegistry, storedSessions } from "../host/sessions/registry-store.ts";
import { parseSessionGoal } from "../host/sessions/session-goal.ts";
import { setCredentialProvider } from "../host/settings/credential-provider.ts";
import { getSettings } from "../host/settings/host-settings.ts";
import { storeRoot } from "../host/state/state-directory.ts";
import type { GitPrep } from "../shared/git/repo-info.ts";
import { isUiLanguage, setLanguage } from "../shared/language/ui-language.ts";
import { isSubagentRunTerminal } from "../shared/prompts/subagent-names.ts";
import { REMOTE_PROTOCOL_VERSION } from "../shared/sessions/remote-target.ts";
import { asRecord, type JsonRecord, str } from "../shared/text/json-values.ts";
import { folderInside } from "./inside.ts";
import {
  agentMode,
  MAX_IDENTITY,
  MAX_PROMPT,
  optionalText,
  optionalTurnIndex,
  permissionMode,
  requiredText,
} from "./params.ts";
import { applyRemoteProvisioning } from "./provisioning/apply.ts";
import { sessionRequest } from "./session-requests.ts";
import { type StartReceipt, StartReceipts } from "./start-receipts.ts";
import { remoteFolderRequests } from "./workspace-requests.ts";

declare const __VERSION__: string;

export interface RemoteRuntimeOptions {
  root: string;
  workspaceId: string;
  serverId: string;
  runtimeBuild: string;
}

type RemoteEngine = AgentHarness &
  Partial<Pick<LocalHarness, "refreshProviderConfiguration" | "drainSubagents">>;

/** For programs that bring an engine, or a list of sessions, of their own. */
interface RuntimeParts {
  createEngine(sink: AgentSink): RemoteEngine;
  /** Fails when nobody would answer a turn with this model; "" leaves it open. */
  assertReady?(model: string): void;
  registry?: () => SessionRegistry;
}

const CAPABILITIES = ["agent", "reconnect", "files", "git", "selective-provisioning"];

/** The sessions of one folder, for every desktop that is connected to it. */
export class RemoteRuntime {
  readonly #options: RemoteRuntimeOptions;
  readonly #engine: RemoteEngine;
  readonly #registry: () => SessionRegistry;
  readonly #assertReady: RuntimeParts["assertReady"];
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
        return sessionRequest(this.#engine, method, this.#ownSession(params), params);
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
    this.#assertReady?.(str(params.model));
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
    return [...registry].flatMap(([sessionId, { title, cwd, model, subagent }]) => {
      if (subagent) return [];
      return {
        ...latest.get(sessionId),
        ...{ sessionId, title, cwd, running: active.has(sessionId) },
        ...(model !== undefined && { model }),
      };
    });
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

  /** Answers at once, so that no desktop holds the agent's output back. */
  #sink(): AgentSink {
    return {
      event: (key, event, turnId) => {
        this.#emit({ type: "agent", key, event, turnId });
        // A desktop that is not there asks later, perhaps when this program has long been started anew.
        const hasEnded = event.type === "status" && event.status !== "running";
        if (hasEnded) this.#finish(turnId, { ended: event.status });
        return undefined;
      },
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

/** A folder in the attached one, links resolved; without a path the attached one itself. */
export async function workspaceFolder(root: string, value: unknown): Promise<string> {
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
