import { randomUUID } from "node:crypto";
import { setLanguage, t } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { RequestMethod } from "../../shared/protocol/method-tables.ts";
import type { RequestHandlers } from "../../shared/protocol/requests.ts";
import type { SessionUser } from "../../shared/settings/settings.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { readBudgetSummary } from "../account/budget-cache.ts";
import { AuthSession } from "../account/host-auth-session.ts";
import { AgentAnalytics } from "../analytics/agent-turns.ts";
import { type AnalyticsSink, analyticsIdentityFromSessionUser, NOOP_ANALYTICS } from "../analytics/events.ts";
import { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import { createHostEngine } from "../engine/host-engine.ts";
import { hostEnvironment } from "../environment/environment.ts";
import type { AgentSink, ContinuationPolicy } from "../harness/agent-harness.ts";
import { HarnessRouter } from "../harness/harness-router.ts";
import { projectMemoryAccountReader } from "../memory/memory-account.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistryQuietly } from "../models/custom-providers.ts";
import { listModelChoicesQuietly } from "../models/gateway-models.ts";
import { getEntry } from "../sessions/registry-store.ts";
import { gatewayEndpoint } from "../settings/credential-provider.ts";
import { getSettings, publicSettings } from "../settings/host-settings.ts";
import type { BridgeServices } from "./bridge-services.ts";
import { McpAppViews } from "./mcp-app-views.ts";
import { modelsPush } from "./models-push.ts";
import { notOfferedHandlers } from "./not-offered.ts";
import { accountRequests } from "./requests/account.ts";
import { modelRequests } from "./requests/models.ts";
import { projectMemoryHandlers } from "./requests/project-memory.ts";
import { sessionRequests } from "./requests/sessions.ts";
import { settingsRequests } from "./requests/settings.ts";
import { workspaceRequests } from "./requests/workspace.ts";
import { type ScheduledRunInput, TurnAdmission } from "./turn-admission.ts";

export interface BridgeOptions {
  auth?: AuthSession;
  analytics?: AnalyticsSink;
  /** The account that owns project memory; by default the one that `auth` has validated. */
  validatedMemoryUser?: () => SessionUser | null;
}

/**
 * The host's request dispatcher, and the receiver of everything that the harnesses report. A page is any object
 * that stays the same while one page lives.
 */
export class Bridge implements AgentSink {
  readonly agent: HarnessRouter;
  readonly #push: (push: BridgePush) => unknown;
  readonly #auth: AuthSession;
  readonly #analytics: AnalyticsSink;
  readonly #turnAnalytics: AgentAnalytics;
  readonly #skills = new SkillAnalyticsProvenance();
  readonly #turns: TurnAdmission;
  readonly #views: McpAppViews;
  readonly #handlers: RequestHandlers<RequestMethod>;
  readonly #stopAuth: () => void;

  /** `push` may answer a promise; for agent events the harness holds its child's output until it settles. */
  constructor(push: (push: BridgePush) => unknown, options: BridgeOptions = {}) {
    this.#push = push;
    this.#auth =
      options.auth ?? new AuthSession({ openExternal: (url) => hostEnvironment().openExternal(url) });
    this.#analytics = options.analytics ?? NOOP_ANALYTICS;
    this.#turnAnalytics = new AgentAnalytics(this.#analytics);
    const memoryUser = options.validatedMemoryUser ?? (() => this.#auth.validatedSessionUser());
    const memoryAccount = projectMemoryAccountReader(memoryUser);
    this.agent = new HarnessRouter(this, createHostEngine(this, memoryAccount));
    const services = this.#services();
    this.#turns = new TurnAdmission(services, this.#turnAnalytics, randomUUID());
    this.#views = new McpAppViews(this.agent);
    let memoryStore: ProjectMemoryStore | undefined;
    this.#handlers = {
      ...settingsRequests(services),
      ...accountRequests(services),
      ...modelRequests(services),
      ...sessionRequests(services),
      ...this.#turns.requests(),
      ...workspaceRequests(services),
      ...this.#views.requests(),
      ...projectMemoryHandlers({
        account: memoryAccount,
        store: () => {
          memoryStore ??= new ProjectMemoryStore();
          return memoryStore;
        },
        changed: () => this.agent.refreshProjectMemoryConfiguration(),
      }),
      ...notOfferedHandlers(
        "speech/transcribe",
        "skills/list",
        "skills/prompt",
        "subagents/list",
        "subagents/save",
        "subagents/setEnabled",
        "subagents/delete",
        "subagents/reset",
        "subagents/openFile",
        "mcp/list",
        "mcp/get",
        "mcp/save",
        "mcp/delete",
        "mcp/moveSecrets",
        "mcp/setEnabled",
        "mcp/login",
        "mcp/cancelLogin",
        "mcp/logout",
        "mcp/test",
        "plugins/list",
        "plugins/marketplace/add",
        "plugins/marketplace/remove",
        "plugins/marketplace/update",
        "plugins/install",
        "plugins/uninstall",
        "plugins/setEnabled",
        "plugins/setServerEnabled",
        "plugins/configure",
      ),
    };
    this.#syncAnalyticsIdentity(this.#auth.snapshot().user);
    this.#stopAuth = this.#auth.onChange((state) => this.#accountChanged(state));
  }

  /** Carries out one request of a page, or of the host itself when there is no page. */
  async handle(method: string, raw: unknown, page?: object): Promise<unknown> {
    setLanguage(getSettings().language);
    const handler = Object.hasOwn(this.#handlers, method)
      ? this.#handlers[method as RequestMethod]
      : undefined;
    if (!handler) throw new Error(t(`Método desconhecido: ${method}`, `Unknown method: ${method}`));
    const params = asRecord(raw) ?? {};
    return page && method.startsWith("mcpApp/")
      ? this.#views.handle(method, params, page, handler)
      : handler(params);
  }

  /** The page closed, crashed or went elsewhere. */
  releaseMcpAppViews(page: object): void {
    this.#views.release(page);
  }

  event(key: string, event: AgentEvent, turnId: string): undefined | Promise<unknown> {
    if (!this.#isAccessible(key)) return undefined;
    this.#turnAnalytics.event(key, event, turnId);
    return this.#push({ kind: "agent-event", key, event, turnId }) as undefined | Promise<unknown>;
  }

  sessionEvent(key: string, event: AgentEvent): undefined | Promise<unknown> {
    if (!this.#isAccessible(key)) return undefined;
    return this.#push({ kind: "agent-event", key, event }) as undefined | Promise<unknown>;
  }

  adopted(draftId: string, sessionId: string, turnId: string): void {
    if (!this.#isAccessible(sessionId)) return;
    this.#turnAnalytics.sessionAdopted(draftId, sessionId, turnId);
    this.#push({ kind: "session-adopted", draftId, sessionId, turnId });
  }

  sessionsChanged(): void {
    this.#push({ kind: "sessions-changed", sessions: this.agent.list() });
  }

  continuation(sessionId: string, prompt: string, policy: ContinuationPolicy) {
    return this.#turns.continuation(sessionId, prompt, policy);
  }

  /** For the scheduler alone: no page can claim that a turn was scheduled. */
  startScheduledRun(input: ScheduledRunInput, onTurn: (turnId: string) => unknown) {
    return this.#turns.startScheduledRun(input, onTurn);
  }

  cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean> {
    return this.#turns.cancelScheduledRun(sessionId, turnId);
  }

  dispose(): void {
    this.#views.dispose();
    this.#stopAuth();
    this.#turnAnalytics.dispose();
    this.#skills.clear();
    this.#auth.cancel();
    this.agent.dispose();
  }

  #services(): BridgeServices {
    const bridge = this;
    return {
      get agent() {
        return bridge.agent;
      },
      auth: this.#auth,
      analytics: this.#analytics,
      skills: this.#skills,
      push: this.#push,
      sessionsChanged: () => this.sessionsChanged(),
      refreshModels: () => this.#refreshModels(),
      refreshBudgets: (force) => this.#refreshBudgets(force),
      assertMemorySessionAccess: (sessionId) => {
        if (this.#isAccessible(sessionId)) return;
        throw new Error(
          t(
            "Esta conversa pertence a outra conta ou projeto.",
            "This conversation belongs to another account or project.",
          ),
        );
      },
    };
  }

  #accountChanged(state: ReturnType<AuthSession["snapshot"]>): void {
    this.#syncAnalyticsIdentity(state.user);
    this.agent.refreshProjectMemoryConfiguration();
    this.sessionsChanged();
    this.#push({ kind: "auth-changed", state });
    this.#push({ kind: "settings-changed", settings: publicSettings() });
    void this.#refreshModels();
    // The same credential can come back within the cache's life, after signing out and in again.
    void this.#refreshBudgets(true);
  }

  async #refreshModels(): Promise<void> {
    const registry = readHarnessProviderRegistryQuietly();
    this.#push(modelsPush(await listModelChoicesQuietly(), registry));
  }

  async #refreshBudgets(force: boolean): Promise<void> {
    const summary = await readBudgetSummary(force);
    // A failed read leaves the last meter; without a credential it is cleared.
    if (summary || !gatewayEndpoint().credential) this.#push({ kind: "budgets-changed", summary });
  }

  /** A session that is bound to another account's or project's memory is not reported. */
  #isAccessible(sessionId: string): boolean {
    const entry = getEntry(sessionId);
    return !entry || this.agent.isMemorySessionAccessible(entry);
  }

  #syncAnalyticsIdentity(user: SessionUser | null): void {
    try {
      this.#analytics.identify?.(analyticsIdentityFromSessionUser(user));
    } catch {
      // Analytics never disturbs the work that it observes.
    }
  }
}
