import { randomUUID } from "node:crypto";
import type { DesktopAuthState } from "../../shared/account/auth-state.ts";
import { notOfferedText } from "../../shared/activity-texts/not-offered.ts";
import { setLanguage, t } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import { isAppMethod, isRequestMethod } from "../../shared/protocol/method-tables.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, str } from "../../shared/text/json-values.ts";
import { readBudgetSummary } from "../account/budget-cache.ts";
import { DesktopAuthSession } from "../account/desktop-auth-session.ts";
import { AgentAnalytics } from "../analytics/agent-turns.ts";
import { type AnalyticsSink, analyticsIdentityFromSessionUser, NOOP_ANALYTICS } from "../analytics/events.ts";
import { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import { log } from "../diagnostics/log.ts";
import { createHostEngine } from "../engine/host-engine.ts";
import type { AgentTools } from "../engine/state/engine.ts";
import { hostEnvironment } from "../environment/environment.ts";
import { assertAnswering } from "../files/silent-drives.ts";
import { projectMemoryAccountReader } from "../memory/memory-account.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistryQuietly } from "../models/custom-providers.ts";
import { listModelChoicesQuietly } from "../models/gateway-models.ts";
import { createPermissionGovernor } from "../permissions/governor.ts";
import { RunnerRouter } from "../runners/runner-router.ts";
import type { AgentSink, ContinuationPolicy } from "../runners/session-runner.ts";
import { attachmentKeeper } from "../sessions/attachments/attachment-owners.ts";
import { chapterKeeper } from "../sessions/kept/session-chapters.ts";
import { nameKeeper, withSessionNames } from "../sessions/kept/session-names.ts";
import { getEntry, setSessionArchived } from "../sessions/registry-store.ts";
import { gatewayEndpoint } from "../settings/credential-provider.ts";
import { getSettings, publicSettings } from "../settings/host-settings.ts";
import { CalmNews } from "../streams/pace.ts";
import type { BridgeServices } from "./bridge-services.ts";
import { McpAppViews } from "./mcp-app-views.ts";
import { modelsPush } from "./models-push.ts";
import { accountRequests, withAccount } from "./requests/account.ts";
import { modelRequests } from "./requests/models.ts";
import { projectMemoryHandlers } from "./requests/project-memory.ts";
import { sessionRequests } from "./requests/sessions.ts";
import { settingsRequests } from "./requests/settings.ts";
import { subagentRequests } from "./requests/subagents.ts";
import { workspaceRequests } from "./requests/workspace.ts";
import type { Subsystem } from "./subsystem.ts";
import { type ScheduledRunInput, TurnAdmission } from "./turn-admission.ts";

/** Requests that use the session's folder without naming it. */
const OPENING = new Set([
  ...["sessions/timeline", "sessions/delete", "agent/start", "agent/branch", "agent/rewind", "agent/compact"],
  ...["checkpoint/changed", "checkpoint/preview", "checkpoint/restore"],
]);

/**
 * How long a check of a session's accessibility stays valid for the words of an answer, of which hundreds arrive each
 * second.
 */
const WORDS_ADMITTED_MS = 250;

interface BridgeOptions {
  auth?: DesktopAuthSession;
  analytics?: AnalyticsSink;
  /** The subsystems of this program, beyond the host's own. */
  subsystems?(host: BridgeServices): Subsystem[];
}

/** Passes pages' requests to their handlers, and receives all events of the runners. */
export class Bridge implements AgentSink, BridgeServices {
  readonly agent: RunnerRouter;
  readonly auth: DesktopAuthSession;
  readonly analytics: AnalyticsSink;
  readonly skills = new SkillAnalyticsProvenance();
  readonly #subsystems: readonly Subsystem[];
  readonly #push: (push: BridgePush) => unknown;
  readonly #turnAnalytics: AgentAnalytics;
  readonly #turns: TurnAdmission;
  readonly #requests: Requests;
  readonly #stopAuth: () => void;
  /** The sessions that were just found accessible. */
  readonly #admitted = new Set<string>();
  /** The revision of the account whose models and budgets the pages show. */
  #account: number;
  /** Limited, since the host may change the list very often. */
  readonly #sessionList = new CalmNews(() => this.#tellSessions());

  /**
   * `push` may answer a promise: while one for an agent's event is pending, the runner pauses that agent's output.
   */
  constructor(push: (push: BridgePush) => unknown, options: BridgeOptions = {}) {
    this.#push = push;
    this.auth =
      options.auth ?? new DesktopAuthSession({ openExternal: (url) => hostEnvironment().openExternal(url) });
    this.analytics = options.analytics ?? NOOP_ANALYTICS;
    this.#turnAnalytics = new AgentAnalytics(this.analytics);
    const memoryAccount = projectMemoryAccountReader(() => this.auth.validatedSessionUser());
    const joined = options.subsystems?.(this) ?? [];
    const carriedOut: AgentTools = Object.assign({}, ...joined.map(({ carriesOut }) => carriesOut));
    const governor = createPermissionGovernor();
    const joinedKeepers = joined.flatMap(({ keeper }) => keeper ?? []);
    const keepers = [attachmentKeeper, nameKeeper, chapterKeeper, ...joinedKeepers];
    const engine = createHostEngine(this, {
      projectMemoryAccount: memoryAccount,
      confirmAccount: () => this.auth.refreshPersistedSession(),
      governor,
      keepers,
      sessionTools: joined.flatMap(({ tools }) => tools ?? []),
      ...carriedOut,
    });
    this.agent = new RunnerRouter(this, engine, {
      offers: joined.flatMap(({ runner }) => runner ?? []),
      keepers,
    });
    this.#turns = new TurnAdmission(this, this.#turnAnalytics, randomUUID());
    let memoryStore: ProjectMemoryStore | undefined;
    const requests: Requests = {
      ...settingsRequests(this),
      ...accountRequests(this),
      ...modelRequests(this),
      ...sessionRequests(this),
      ...this.#turns.requests(),
      ...workspaceRequests(this),
      ...subagentRequests(this),
      ...projectMemoryHandlers({
        account: memoryAccount,
        store: () => {
          memoryStore ??= new ProjectMemoryStore();
          return memoryStore;
        },
        changed: () => this.agent.refreshProjectMemoryConfiguration(),
      }),
    };
    const undone = () => this.#turns.undone();
    this.#subsystems = [
      { requests, dispose: undone, finish: undone },
      new McpAppViews(this.agent),
      ...joined,
    ];
    this.#requests = Object.assign({}, ...this.#subsystems.map((subsystem) => subsystem.requests));
    this.#identifyAccount();
    this.#account = this.auth.snapshot().revision;
    this.#stopAuth = this.auth.onChange((state) => this.#signInChanged(state));
  }

  async start(): Promise<void> {
    for (const subsystem of this.#subsystems) await subsystem.start?.();
  }

  /** Whether work is in progress that needs no window. */
  keepsAlive(): boolean {
    return this.#subsystems.some((subsystem) => subsystem.keepsAlive?.());
  }

  /** Whether a frame inside a page may show this address. */
  servesFrame(address: string): boolean {
    return this.#subsystems.some((subsystem) => subsystem.servesFrame?.(address));
  }

  /** Called when the document in a page is gone. */
  leave(page: object): void {
    for (const subsystem of this.#subsystems) subsystem.leave?.(page);
  }

  /** Carries out a request from a page, or from the host itself. */
  async handle(method: string, raw: unknown, page: object = this): Promise<unknown> {
    setLanguage(getSettings().language);
    if (!isRequestMethod(method) && !isAppMethod(method)) {
      throw new Error(t(`Método desconhecido: ${method}`, `Unknown method: ${method}`));
    }
    const params = asRecord(raw) ?? {};
    for (const subsystem of this.#subsystems) {
      const answer = subsystem.take && (await subsystem.take(method, params));
      if (answer !== undefined) return answer;
    }
    const handler = this.#requests[method];
    if (!handler) throw new Error(notOfferedText());
    const sessionId = str(params.sessionId);
    this.agent.assertAccess(sessionId);
    const folder = asString(params.cwd) ?? (OPENING.has(method) && getEntry(sessionId)?.cwd);
    if (folder) await assertAnswering(folder);
    return handler(params, page, raw);
  }

  event(key: string, event: AgentEvent, turnId: string): undefined | Promise<unknown> {
    // An end is also told for a withheld session: it reveals nothing, and the page would show it as running for ever.
    const isEnd = event.type === "done" || (event.type === "status" && event.status !== "running");
    if (!isEnd && !this.#admits(key, event)) return undefined;
    if (needsSight(event)) this.#unarchive(key);
    this.#turnAnalytics.event(key, event, turnId);
    return this.push({ kind: "agent-event", key, event, turnId }) as undefined | Promise<unknown>;
  }

  #unarchive(sessionId: string): void {
    if (getEntry(sessionId)?.archived && setSessionArchived(sessionId, false)) this.sessionsChanged();
  }

  sessionEvent(key: string, event: AgentEvent): undefined | Promise<unknown> {
    if (!this.#isAccessible(key)) return undefined;
    return this.push({ kind: "agent-event", key, event }) as undefined | Promise<unknown>;
  }

  moved(from: string, to: string): void {
    void this.agent.moveKept(from, to);
  }

  adopted(draftId: string, sessionId: string, turnId: string): void {
    if (!this.#isAccessible(sessionId)) return;
    this.#turnAnalytics.sessionAdopted(draftId, sessionId, turnId);
    this.push({ kind: "session-adopted", draftId, sessionId, turnId });
  }

  /** Passes the message to the subsystems, then to every page. */
  push(push: BridgePush): unknown {
    for (const subsystem of this.#subsystems) subsystem.hear?.(push);
    return this.#push(push);
  }

  sessionsChanged(): void {
    this.#sessionList.tell();
  }

  continuation(sessionId: string, prompt: string, policy: ContinuationPolicy) {
    return this.#turns.continuation(sessionId, prompt, policy);
  }

  startScheduledRun(input: ScheduledRunInput, onTurn: (turnId: string) => unknown) {
    return this.#turns.startScheduledRun(input, onTurn);
  }

  cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean> {
    return this.#turns.cancelScheduledRun(sessionId, turnId);
  }

  async refreshModels(): Promise<void> {
    const registry = readHarnessProviderRegistryQuietly();
    this.push(modelsPush(await listModelChoicesQuietly(), registry));
  }

  async refreshBudgets(force: boolean): Promise<void> {
    const summary = await readBudgetSummary(force);
    // After a failed read the old budgets stay; without a credential they are cleared.
    if (summary || !gatewayEndpoint().credential) this.push({ kind: "budgets-changed", summary });
  }

  /** All subsystems end at the same time, so that a slow or failing one does not keep the others from it. */
  async dispose(): Promise<void> {
    const ended = this.#subsystems.map(async (subsystem) => subsystem.dispose?.());
    for (const result of await Promise.allSettled(ended)) {
      if (result.status === "rejected") log("bridge", "teardown failed:", errorMessage(result.reason));
    }
    this.#stopAuth();
    this.#sessionList.end();
    this.#turnAnalytics.dispose();
    this.skills.clear();
    this.auth.cancelSignIn();
    await this.agent.dispose();
  }

  async finish(impatience: AbortSignal): Promise<void> {
    await Promise.allSettled(this.#subsystems.map((subsystem) => subsystem.finish?.(impatience)));
  }

  #signInChanged(state: DesktopAuthState): void {
    this.#admitted.clear();
    this.#identifyAccount();
    this.agent.refreshProjectMemoryConfiguration();
    // Without delay, since the tray removes sessions that aren't in the list when it gets the account.
    this.#tellSessions();
    this.push({ kind: "auth-changed", state: withAccount(state) });
    this.push({ kind: "settings-changed", settings: publicSettings() });
    if (state.revision === this.#account) return;
    this.#account = state.revision;
    void this.refreshModels();
    // Reads again without the cache: the same credential may return soon, after signing out and in again.
    void this.refreshBudgets(true);
  }

  /** Whether the event may be sent to the pages. The check reads files, which would be too slow for each word. */
  #admits(sessionId: string, { type }: AgentEvent): boolean {
    const isWord = type === "assistant-delta" || type === "reasoning-delta";
    if (isWord && this.#admitted.has(sessionId)) return true;
    const isAccessible = this.#isAccessible(sessionId);
    if (!isAccessible) this.#admitted.delete(sessionId);
    else if (isWord && this.#admitted.add(sessionId).size === 1) {
      setTimeout(() => this.#admitted.clear(), WORDS_ADMITTED_MS).unref();
    }
    return isAccessible;
  }

  #tellSessions(): void {
    const sessions = withSessionNames(this.agent.list());
    this.push({ kind: "sessions-changed", sessions, withheld: this.agent.countWithheld() });
  }

  /** False for a session that belongs to the memory of another account or project: its events are withheld. */
  #isAccessible(sessionId: string): boolean {
    const entry = getEntry(sessionId);
    return !entry || this.agent.isMemorySessionAccessible(entry);
  }

  #identifyAccount(): void {
    try {
      this.analytics.identify?.(analyticsIdentityFromSessionUser(publicSettings().sessionUser));
    } catch {
      // A failure of the analytics must not disturb the work.
    }
  }
}

/** Whether the person must be able to see the session from now on: its agent begins to work, or waits for an answer. */
const needsSight = (event: AgentEvent) =>
  event.type === "question-asked" ||
  event.type === "permission-asked" ||
  (event.type === "status" && event.status === "running");
