/*
 * Serves the sessions of one folder to the desktops subscribed to it. A request passes the check
 * for disposal, then the store of named answers, then the dispatcher, which hands it to the folder
 * requests, the turn starts, the session list or the engine. The engine's output comes back
 * through the sink, which writes turn receipts and passes events to the listeners. The receipts
 * are shared by the sink, the turn starts and the session summaries, so a desktop that missed an
 * event can still learn the outcome.
 */
import { credentialForSettings, credentialOf } from "../host/gateway/credential.ts";
import {
  KEEPS_MODES,
  KNOWS_REQUESTS,
  type RemoteIdentity,
  type RemoteRuntimeEvent,
} from "../host/remote/protocol/frames.ts";
import type { AgentSink, LocalRunner, SessionRunner } from "../host/runners/session-runner.ts";
import type { SessionRegistry } from "../host/sessions/registry-entry.ts";
import { setCredentialProvider } from "../host/settings/credential-provider.ts";
import { getSettings } from "../host/settings/host-settings.ts";
import { storeRoot } from "../host/state/state-directory.ts";
import { isUiLanguage, setLanguage } from "../shared/language/ui-language.ts";
import { isSubagentRunTerminal } from "../shared/prompts/subagent-names.ts";
import { REMOTE_PROTOCOL_VERSION } from "../shared/sessions/remote-target.ts";
import { asRecord, type JsonRecord } from "../shared/text/json-values.ts";
import { FolderSessions } from "./folder-sessions.ts";
import { applyRemoteProvisioning } from "./provisioning/apply.ts";
import { MAX_IDENTITY, requiredText } from "./requests/params.ts";
import { sessionRequest } from "./requests/session-requests.ts";
import { remoteFolderRequests } from "./requests/workspace-requests.ts";
import { StartReceipts } from "./turns/start-receipts.ts";
import { TurnStarts } from "./turns/turn-starts.ts";

declare const __VERSION__: string;

/**
 * `root` confines the sessions and folder requests. `workspaceId` is compared with the one a
 * desktop names in its hello; `serverId` and `runtimeBuild` are only reported back there.
 */
export interface RemoteRuntimeOptions {
  root: string;
  workspaceId: string;
  serverId: string;
  runtimeBuild: string;
}

/**
 * The two picked methods are optional, because an engine made elsewhere may lack them; hence the
 * `?.` at their calls.
 */
type RemoteEngine = SessionRunner &
  Partial<Pick<LocalRunner, "refreshProviderConfiguration" | "drainSubagents">>;

/** Replaceable parts, for programs with an engine or a list of sessions of their own. */
interface RuntimeParts {
  createEngine(sink: AgentSink): RemoteEngine;
  /** Throws when no provider here offers this model; "" means the default. */
  assertReady?(model: string): void;
  registry?: () => SessionRegistry;
}

const CAPABILITIES = [
  ...["agent", "reconnect", "files", "git", "selective-provisioning"],
  ...[KNOWS_REQUESTS, KEEPS_MODES],
];
/**
 * With 100 names stored, the 101st pushes out the oldest. A repeat of that oldest name would then
 * be carried out again instead of getting its earlier answer.
 */
const MOST_ANSWERS = 100;
/** Requests that need a running agent, and so a model. */
const BY_AGENT = ["agent/branch", "agent/rewindTurn", "agent/compact"];

/** The sessions of one folder, for every desktop that is connected to it. */
export class RemoteRuntime {
  readonly #options: RemoteRuntimeOptions;
  readonly #engine: RemoteEngine;
  readonly #sessions: FolderSessions;
  readonly #receipts: StartReceipts;
  readonly #starts: TurnStarts;
  readonly #assertReady: RuntimeParts["assertReady"];
  readonly #folderRequests: ReturnType<typeof remoteFolderRequests>;
  readonly #listeners = new Set<(event: RemoteRuntimeEvent) => void>();
  /** Answers to the latest requests with a name, oldest first. */
  readonly #answers = new Map<string, Promise<unknown>>();
  /** The number of requests and continuations in progress. */
  #pending = 0;
  #isDisposed = false;

  /**
   * The order matters. The receipts come before the engine, so a damaged start history throws
   * before any engine exists. The turn starts come last, since they take the engine. The sink is
   * handed over before `#starts` is set, which works because its callbacks read the fields only
   * when called; `createEngine` must therefore not ask for a continuation while it is still
   * running.
   */
  constructor(options: RemoteRuntimeOptions, { createEngine, registry, assertReady }: RuntimeParts) {
    this.#options = options;
    this.#sessions = new FolderSessions(options.root, registry);
    this.#receipts = new StartReceipts((sessionId) => this.#sessions.all().has(sessionId));
    this.#folderRequests = remoteFolderRequests(options.root);
    this.#engine = createEngine(this.#sink());
    this.#assertReady = assertReady;
    this.#starts = new TurnStarts({
      root: options.root,
      engine: this.#engine,
      sessions: this.#sessions,
      receipts: this.#receipts,
      assertReady,
    });
  }

  /**
   * The listeners form a set: the same function subscribed twice is called once per event, and
   * either returned function removes it.
   */
  subscribe(listener: (event: RemoteRuntimeEvent) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Whether work is in progress that must not be interrupted. */
  get busy(): boolean {
    // The three parts cover different moments: a request still being answered, a turn at work in
    // the engine, and subagents that go on after their session's own turn.
    return this.#pending > 0 || this.#active().size > 0 || this.#withSubagents().length > 0;
  }

  /** Stops all work for good, and settles when nothing is running any more. */
  async endWork(): Promise<void> {
    const all = this.#sessions.all();
    // A subagent's own conversation ends with its session, and can't be stopped by itself.
    const active = [...this.#active()].filter((id) => !all.get(id)?.subagent);
    // A session can be active and have working subagents at once; the set makes sure it is
    // cancelled a single time.
    const working = new Set([...active, ...this.#withSubagents()]);
    await Promise.all([...working].map((sessionId) => this.#engine.cancel(sessionId)));
  }

  async request(method: string, params: unknown, signal: AbortSignal): Promise<unknown> {
    if (this.#isDisposed) throw new Error("The remote runtime has stopped.");
    // `requestName` is taken out here, so the handlers never see it among their parameters.
    // Parameters that are no record count as empty, and each handler then refuses what it misses.
    const { requestName, ...wanted } = asRecord(params) ?? {};
    const carryOut = () => this.#during(this.#dispatch(method, wanted, signal));
    return typeof requestName === "string" ? this.#once(requestName, carryOut) : carryOut();
  }

  async dispose(): Promise<void> {
    // The flag is set before the first await, so requests and continuations that arrive while the
    // subagents drain are already refused. The engine is disposed of last, because the drain still
    // needs it.
    this.#isDisposed = true;
    this.#listeners.clear();
    await this.#engine.drainSubagents?.();
    await this.#engine.dispose();
  }

  /**
   * Stores the promise and not its result, so a repeat that arrives during the work joins it
   * instead of starting it a second time. A failure is kept too: the repeat gets the same error.
   * Only the name is compared, so a desktop must use a new one for each new request.
   */
  #once(name: string, carryOut: () => Promise<unknown>): Promise<unknown> {
    const answer = this.#answers.get(name) ?? carryOut();
    this.#answers.set(name, answer);
    // A map keeps the order of first insertion, and setting a known name again doesn't move it.
    // The first key is therefore the oldest name, not the least recently used.
    const [oldest = name] = this.#answers.keys();
    if (this.#answers.size > MOST_ANSWERS) this.#answers.delete(oldest);
    return answer;
  }

  async #during<Answer>(work: Promise<Answer>): Promise<Answer> {
    // The count goes down in `finally`, since a failed request would otherwise keep the runtime
    // busy forever.
    this.#pending += 1;
    try {
      return await work;
    } finally {
      this.#pending -= 1;
    }
  }

  /**
   * Being async, it turns an error thrown by a handler's checks into a rejected promise, which
   * `#during` can count and `#once` can store.
   */
  async #dispatch(method: string, params: JsonRecord, signal: AbortSignal): Promise<unknown> {
    switch (method) {
      case "remote/hello":
        return this.#hello(params);
      case "remote/provision":
        return this.#provision(params, signal);
      case "workspace/request":
        // The request is nested: the outer parameters carry a method and parameters of their own.
        return this.#folderRequests(
          requiredText(params.method, "workspace method", 128),
          asRecord(params.params) ?? {},
        );
      case "agent/start":
        return this.#starts.start(params.options, signal);
      case "agent/startReceipt":
        return this.#starts.receipt(params);
      case "agent/cancelDraft":
        return this.#starts.cancelDraft(params);
      case "agent/activeSessions":
        return [...this.#active()];
      case "agent/close":
        return this.#close(params);
      case "agent/sessions":
        return this.#sessions.summaries(this.#active(), this.#receipts.all());
      default:
        // The empty model stands for the default one. The check comes before the engine is asked,
        // so a host without a provider gives a clear error. Methods unknown here also end in this
        // branch.
        if (BY_AGENT.includes(method)) this.#assertReady?.("");
        return sessionRequest(this.#engine, method, this.#sessions.own(params), params);
    }
  }

  #hello({ protocolVersion, workspaceId, language }: JsonRecord): RemoteIdentity {
    // A field left out is accepted; only one that is present and different is refused.
    if (protocolVersion !== undefined && protocolVersion !== REMOTE_PROTOCOL_VERSION) {
      throw new Error("The remote protocol version does not match this desktop build.");
    }
    if (workspaceId !== undefined && workspaceId !== this.#options.workspaceId) {
      throw new Error("The remote workspace identity does not match the connection.");
    }
    // The desktop tells its language, since this host's messages are shown there.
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
      // Read once and kept in the closure, so this credential stays in use until another
      // provisioning replaces the provider.
      const credential = credentialOf(headers);
      const missing = "Reconnect to share the desktop account.";
      setCredentialProvider({
        credential: () => credential,
        endpoint: () => ({ baseUrl, credential }),
        missing: () => ({ message: missing, guidance: missing }),
      });
    } else if (asRecord(payload)?.gateway !== undefined) {
      // Reads the settings at each call, so later changes to them count. A payload without a
      // `gateway` field reaches neither branch and leaves the present provider in place.
      setCredentialProvider({
        credential: () => credentialForSettings(getSettings()),
        missing: () => ({
          message: "No remote provider credentials configured.",
          guidance: "Select a provider to provision to this remote workspace.",
        }),
      });
    }
    // Must follow the change of provider, or the engine would refresh with the former credentials.
    this.#engine.refreshProviderConfiguration?.();
  }

  async #close(params: JsonRecord): Promise<void> {
    const sessionId = requiredText(params.sessionId, "session identity", MAX_IDENTITY);
    // Closing a session that is already gone succeeds, so a desktop can repeat the request after a
    // lost answer.
    if (this.#sessions.isAbsent(sessionId)) return;
    await this.#engine.close(this.#sessions.own(params));
    // The engine may settle without having removed the session; the desktop must not be told that
    // it is gone.
    if (!this.#sessions.isAbsent(sessionId)) throw new Error("Could not remove the remote session.");
  }

  #active(): Set<string> {
    return this.#engine.activeSessions(this.#sessions.all());
  }

  /** The sessions whose subagents are at work. */
  #withSubagents(): string[] {
    const runs = (id: string) => this.#engine.listSubagentRuns?.(id) ?? [];
    // Subagents' own conversations are left out, as their runs are listed under the parent
    // session. One unfinished run is enough: with one finished and one running, the id is returned
    // once.
    return [...this.#sessions.all()].flatMap(([id, { subagent }]) =>
      !subagent && runs(id).some(({ status }) => !isSubagentRunTerminal(status)) ? id : [],
    );
  }

  /** Answers at once, so that no desktop holds the agent's output back. */
  #sink(): AgentSink {
    return {
      event: (key, event, turnId) => {
        this.#emit({ type: "agent", key, event, turnId });
        // A desktop that is not connected now will ask for this later, possibly after a restart of this program.
        const hasEnded = event.type === "status" && event.status !== "running";
        // Any status but "running" ends the turn. The event has already gone out, so a receipt
        // that can't be written doesn't keep it from the desktops. Turns without a receipt are
        // ignored.
        if (hasEnded) this.#receipts.complete(turnId, { ended: event.status });
        return undefined;
      },
      sessionEvent: (key, event) => this.#emit({ type: "session", key, event }),
      adopted: (draftId, sessionId, turnId) => {
        // Recorded before the event goes out: a desktop that reacts at once by cancelling the
        // draft is then led to the session's id and not to the draft's.
        this.#receipts.record({ draftId, turnId, sessionId });
        this.#emit({ type: "adopted", draftId, sessionId, turnId });
      },
      sessionsChanged: () => this.#emit({ type: "sessions" }),
      // Counted as pending like a request, so the runtime is busy while a background result starts
      // its turn. After disposal it is declined without an error.
      continuation: async (sessionId, prompt, policy) =>
        this.#isDisposed ? { accepted: false } : this.#during(this.#starts.goOn(sessionId, prompt, policy)),
    };
  }

  #emit(event: RemoteRuntimeEvent): undefined {
    for (const listener of this.#listeners) {
      try {
        listener(event);
      } catch {
        // The other listeners still have to get the event.
      }
    }
  }
}
