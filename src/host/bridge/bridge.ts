import { randomUUID } from "node:crypto";
import { setLanguage, t } from "../../shared/language/ui-language.ts";
import type { AgentEvent } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import { isAppMethod, isRequestMethod } from "../../shared/protocol/method-tables.ts";
import type { Requests } from "../../shared/protocol/requests.ts";
import type { SessionUser } from "../../shared/settings/settings.ts";
import { notOfferedText } from "../../shared/shell-texts/not-offered.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, str } from "../../shared/text/json-values.ts";
import { readBudgetSummary } from "../account/budget-cache.ts";
import { AuthSession } from "../account/host-auth-session.ts";
import { AgentAnalytics } from "../analytics/agent-turns.ts";
import { type AnalyticsSink, analyticsIdentityFromSessionUser, NOOP_ANALYTICS } from "../analytics/events.ts";
import { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import { log } from "../diagnostics/log.ts";
import { createHostEngine } from "../engine/host-engine.ts";
import type { AgentTools } from "../engine/state/engine.ts";
import { hostEnvironment } from "../environment/environment.ts";
import { assertAnswering } from "../files/silent-drives.ts";
import type { AgentSink, ContinuationPolicy } from "../harness/agent-harness.ts";
import { HarnessRouter } from "../harness/harness-router.ts";
import { projectMemoryAccountReader } from "../memory/memory-account.ts";
import { ProjectMemoryStore } from "../memory/memory-store.ts";
import { readHarnessProviderRegistryQuietly } from "../models/custom-providers.ts";
import { listModelChoicesQuietly } from "../models/gateway-models.ts";
import { createPermissionGovernor } from "../permissions/governor.ts";
import { attachmentKeeper } from "../sessions/attachments/attachment-owners.ts";
import { chapterKeeper } from "../sessions/kept/session-chapters.ts";
import { nameKeeper, withSessionNames } from "../sessions/kept/session-names.ts";
import { getEntry } from "../sessions/registry-store.ts";
import { gatewayEndpoint } from "../settings/credential-provider.ts";
import { getSettings, publicSettings } from "../settings/host-settings.ts";
import type { BridgeServices } from "./bridge-services.ts";
import { McpAppViews } from "./mcp-app-views.ts";
import { modelsPush } from "./models-push.ts";
import { accountRequests } from "./requests/account.ts";
import { modelRequests } from "./requests/models.ts";
import { projectMemoryHandlers } from "./requests/project-memory.ts";
import { sessionRequests } from "./requests/sessions.ts";
import { settingsRequests } from "./requests/settings.ts";
import { subagentRequests } from "./requests/subagents.ts";
import { workspaceRequests } from "./requests/workspace.ts";
import type { Subsystem } from "./subsystem.ts";
import { type ScheduledRunInput, TurnAdmission } from "./turn-admission.ts";

/** Those that go into the session's folder, though the request doesn't name it. */
const OPENING = new Set([
  ...["sessions/timeline", "sessions/delete", "agent/start", "agent/branch", "agent/rewind", "agent/compact"],
  ...["checkpoint/preview", "checkpoint/restore"],
]);

interface BridgeOptions {
  auth?: AuthSession;
  analytics?: AnalyticsSink;
  /** The account that owns project memory; by default the one that `auth` has validated. */
  validatedMemoryUser?: () => SessionUser | null;
  /** Settles once it is known whether there is one. */
  confirmMemoryUser?: () => Promise<unknown>;
  /** What this program has beyond the host's own. */
  subsystems?(host: BridgeServices): Subsystem[];
}

/** The host's request dispatcher, and the receiver of everything that the harnesses report. */
export class Bridge implements AgentSink, BridgeServices {
  readonly agent: HarnessRouter;
  readonly auth: AuthSession;
  readonly analytics: AnalyticsSink;
  readonly skills = new SkillAnalyticsProvenance();
  readonly #subsystems: readonly Subsystem[];
  readonly #push: (push: BridgePush) => unknown;
  readonly #turnAnalytics: AgentAnalytics;
  readonly #turns: TurnAdmission;
  readonly #requests: Requests;
  readonly #stopAuth: () => void;

  /** `push` may answer a promise; for agent events the harness holds its child's output until it settles. */
  constructor(push: (push: BridgePush) => unknown, options: BridgeOptions = {}) {
    this.#push = push;
    this.auth =
      options.auth ?? new AuthSession({ openExternal: (url) => hostEnvironment().openExternal(url) });
    this.analytics = options.analytics ?? NOOP_ANALYTICS;
    this.#turnAnalytics = new AgentAnalytics(this.analytics);
    const memoryUser = options.validatedMemoryUser ?? (() => this.auth.validatedSessionUser());
    const memoryAccount = projectMemoryAccountReader(memoryUser);
    const joined = options.subsystems?.(this) ?? [];
    const carriedOut: AgentTools = Object.assign({}, ...joined.map(({ carriesOut }) => carriesOut));
    const governor = createPermissionGovernor();
    const joinedKeepers = joined.flatMap(({ keeper }) => keeper ?? []);
    const keepers = [attachmentKeeper, nameKeeper, chapterKeeper, ...joinedKeepers];
    const engine = createHostEngine(this, {
      projectMemoryAccount: memoryAccount,
      confirmAccount: options.confirmMemoryUser,
      governor,
      keepers,
      sessionTools: joined.flatMap(({ tools }) => tools ?? []),
      ...carriedOut,
    });
    this.agent = new HarnessRouter(this, engine, {
      offers: joined.flatMap(({ harness }) => harness ?? []),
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
    this.#subsystems = [{ requests }, new McpAppViews(this.agent), ...joined];
    this.#requests = Object.assign({}, ...this.#subsystems.map((subsystem) => subsystem.requests));
    this.#syncAnalyticsIdentity(this.auth.snapshot().user);
    this.#stopAuth = this.auth.onChange((state) => this.#accountChanged(state));
  }

  async start(): Promise<void> {
    for (const subsystem of this.#subsystems) await subsystem.start?.();
  }

  /** Whether there is work that no window has to show. */
  keepsAlive(): boolean {
    return this.#subsystems.some((subsystem) => subsystem.keepsAlive?.());
  }

  /** Whether a frame inside a page may show this address. */
  servesFrame(address: string): boolean {
    return this.#subsystems.some((subsystem) => subsystem.servesFrame?.(address));
  }

  /** The document that this page showed is gone. */
  leave(page: object): void {
    for (const subsystem of this.#subsystems) subsystem.leave?.(page);
  }

  /** Carries out one request of a page, or of the host itself. */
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
    const folder = asString(params.cwd) ?? (OPENING.has(method) && getEntry(str(params.sessionId))?.cwd);
    if (folder) await assertAnswering(folder);
    return handler(params, page, raw);
  }

  event(key: string, event: AgentEvent, turnId: string): undefined | Promise<unknown> {
    // That a run has ended tells nothing of it, and whoever shows it has to know.
    const isEnd = event.type === "done" || (event.type === "status" && event.status !== "running");
    if (!isEnd && !this.#isAccessible(key)) return undefined;
    this.#turnAnalytics.event(key, event, turnId);
    return this.push({ kind: "agent-event", key, event, turnId }) as undefined | Promise<unknown>;
  }

  sessionEvent(key: string, event: AgentEvent): undefined | Promise<unknown> {
    if (!this.#isAccessible(key)) return undefined;
    return this.push({ kind: "agent-event", key, event }) as undefined | Promise<unknown>;
  }

  adopted(draftId: string, sessionId: string, turnId: string): void {
    if (!this.#isAccessible(sessionId)) return;
    this.#turnAnalytics.sessionAdopted(draftId, sessionId, turnId);
    this.push({ kind: "session-adopted", draftId, sessionId, turnId });
  }

  /** Tells the subsystems, then every page. */
  push(push: BridgePush): unknown {
    for (const subsystem of this.#subsystems) subsystem.hear?.(push);
    return this.#push(push);
  }

  sessionsChanged(): void {
    const sessions = withSessionNames(this.agent.list());
    this.push({ kind: "sessions-changed", sessions, withheld: this.agent.countWithheld() });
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
    // A failed read leaves the last meter; without a credential it is cleared.
    if (summary || !gatewayEndpoint().credential) this.push({ kind: "budgets-changed", summary });
  }

  assertMemorySessionAccess(sessionId: string): void {
    if (this.#isAccessible(sessionId)) return;
    throw new Error(
      t(
        "Esta conversa pertence a outra conta ou projeto.",
        "This conversation belongs to another account or project.",
      ),
    );
  }

  /** A subsystem that fails to end, or takes its time, keeps none of the others from it. */
  async dispose(): Promise<void> {
    const ended = this.#subsystems.map(async (subsystem) => subsystem.dispose?.());
    for (const result of await Promise.allSettled(ended)) {
      if (result.status === "rejected") log("bridge", "teardown failed:", errorMessage(result.reason));
    }
    this.#stopAuth();
    this.#turnAnalytics.dispose();
    this.skills.clear();
    this.auth.cancel();
    this.agent.dispose();
  }

  #accountChanged(state: ReturnType<AuthSession["snapshot"]>): void {
    this.#syncAnalyticsIdentity(state.user);
    this.agent.refreshProjectMemoryConfiguration();
    this.sessionsChanged();
    this.push({ kind: "auth-changed", state });
    this.push({ kind: "settings-changed", settings: publicSettings() });
    void this.refreshModels();
    // The same credential can come back within the cache's life, after signing out and in again.
    void this.refreshBudgets(true);
  }

  /** A session that is bound to another account's or project's memory is not reported. */
  #isAccessible(sessionId: string): boolean {
    const entry = getEntry(sessionId);
    return !entry || this.agent.isMemorySessionAccessible(entry);
  }

  #syncAnalyticsIdentity(user: SessionUser | null): void {
    try {
      this.analytics.identify?.(analyticsIdentityFromSessionUser(user));
    } catch {
      // Analytics never disturbs the work that it observes.
    }
  }
}
