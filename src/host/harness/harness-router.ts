/*
 * Finds the harness that runs a session and passes the request on to it. Nearly all requests for
 * one session go through `#forSession`, which first checks access and then looks at pending
 * drafts, remembered routes and the registry entry, in that order. Harnesses beside the local one
 * are made from their offers when first needed and kept. Where a harness lacks an optional
 * ability, the router answers with an empty result, a fallback or an error. When a conversation
 * gets a new id, the keepers are told, so that what they hold stays with it.
 */
import type { McpAppView } from "../../shared/connectors/connector-records.ts";
import type { PermissionReply, QuestionAnswers } from "../../shared/interactions/interaction-requests.ts";
import { t } from "../../shared/language/ui-language.ts";
import type {
  BranchResult,
  CompactResult,
  RewindResult,
  RuleAnswer,
  SessionMeta,
  SessionTimeline,
  SubagentDetails,
  TurnRestorePreview,
  TurnRestoreResult,
} from "../../shared/protocol/agent-events.ts";
import type { PermissionMode } from "../../shared/settings/settings.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import type { JsonRecord } from "../../shared/text/json-values.ts";
import type { AgentMode } from "../../shared/timeline/timeline-item.ts";
import { log } from "../diagnostics/log.ts";
import { asHarnessId, type HarnessId, LEGACY_SESSION_HARNESS } from "../environment/harness-ids.ts";
import type { SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { getEntry, readRegistry } from "../sessions/registry-store.ts";
import { type SessionKeeper, tellKeepers } from "../sessions/session-keeper.ts";
import type {
  AgentHarness,
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  ConnectorApps,
  LocalHarness,
  PermissionAnswerOptions,
} from "./agent-harness.ts";
import { refusingHarness } from "./refusing-harness.ts";

/** A harness beside the local one. */
export interface HarnessOffer {
  /**
   * The key under which the harness is kept and found from registry entries. The id in
   * `LEGACY_SESSION_HARNESS` leads to the local harness before offers are looked at, so an offer
   * with that id would not be created.
   */
  readonly id: HarnessId;
  /** Called at the first need. */
  create(sink: AgentSink): AgentHarness;
  /** Whether new sessions in this folder run on it. */
  takes?(cwd: string): boolean;
}

/**
 * The one agent of the host: hands each request to the harness that runs the session, and has what is kept of
 * sessions follow them, wherever they run.
 */
export class HarnessRouter {
  readonly #sink: AgentSink;
  /**
   * Besides running its own sessions, it decides for all harnesses whether the present account or
   * project may open an entry.
   */
  readonly #local: LocalHarness;
  /**
   * Order matters: the first offer that takes a folder gets the new session.
   */
  readonly #offers: readonly HarnessOffer[];
  readonly #keepers: readonly SessionKeeper[];
  /** The harnesses beside the local one, each made at its first need. */
  readonly #extras = new Map<HarnessId, AgentHarness>();
  /**
   * Kept apart from `#extras`, so listing and disposal don't touch them. Keeping them also limits
   * the log line to one per id.
   */
  readonly #refusals = new Map<HarnessId, AgentHarness>();
  /** A session keeps its harness for life, so it is looked up once. */
  readonly #routes = new Map<string, HarnessId>();
  /** New sessions whose start has not answered yet, by draft. */
  readonly #drafts = new Map<string, HarnessId>();

  /** All harnesses report to `sink`, `local` too. */
  constructor(
    sink: AgentSink,
    local: LocalHarness,
    options: { offers?: readonly HarnessOffer[]; keepers?: readonly SessionKeeper[] } = {},
  ) {
    this.#sink = sink;
    this.#local = local;
    this.#offers = options.offers ?? [];
    this.#keepers = options.keepers ?? [];
  }

  async start(options: AgentStartOptions): Promise<AgentStartResult> {
    // A known session goes on where it already runs; the folder is consulted for new ones only.
    if (options.sessionId !== undefined) return this.#forSession(options.sessionId).start(options);
    const { draftId, cwd } = options;
    const id = this.#offers.find((offer) => offer.takes?.(cwd))?.id ?? LEGACY_SESSION_HARNESS;
    const harness = this.#harness(id);
    // Set before the wait, so that a request naming the draft, such as a cancel, reaches the right
    // harness while the start is pending.
    this.#drafts.set(draftId, id);
    try {
      const result = await harness.start(options);
      this.#routes.set(result.sessionId, id);
      // What was kept under the draft id now belongs to the real session id.
      await tellKeepers(this.#keepers, (keeper) => keeper.move?.(draftId, result.sessionId));
      return result;
    } finally {
      // A failed start clears its draft too, or the id would go on leading to this harness.
      this.#drafts.delete(draftId);
    }
  }

  async branch(sessionId: string, turnIndex: number, keepSource = false): Promise<BranchResult> {
    const result = await this.#forSession(sessionId).branch(sessionId, turnIndex, keepSource);
    await this.#follow(sessionId, result, turnIndex, keepSource);
    return result;
  }

  async planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview> {
    // Undefined if the harness has no such method; the caller then gets a preview that offers
    // nothing to restore.
    const preview = await this.#forSession(sessionId).planTurnRestore?.(sessionId, turnIndex);
    return preview ?? { available: false, reason: "no-repo", restored: [], deleted: [] };
  }

  async restoreTurn(sessionId: string, turnIndex: number): Promise<TurnRestoreResult> {
    const result = await this.#forSession(sessionId).restoreTurn?.(sessionId, turnIndex);
    return result ?? { restored: [], deleted: [], failed: [] };
  }

  async rewindTurn(sessionId: string, turnIndex: number, restoreFiles: boolean): Promise<RewindResult> {
    // Outside the `try` below, so a refused session throws here and isn't turned into a
    // `forkError`.
    const harness = this.#forSession(sessionId);
    if (harness.rewindTurn) {
      const result = await harness.rewindTurn(sessionId, turnIndex, restoreFiles);
      // The result may carry no new session id, in which case `#follow` does nothing.
      await this.#follow(sessionId, result, turnIndex, false);
      return result;
    }
    try {
      // `branch` has already told the keepers, so `#follow` must not be called again here.
      return { forked: true, ...(await this.branch(sessionId, turnIndex)) };
    } catch (error) {
      return { forked: false, forkError: errorMessage(error) };
    }
  }

  async steer(
    sessionId: string,
    prompt: string,
    mode?: AgentMode,
    permissionMode?: PermissionMode,
    turnIndex?: number,
    literal?: boolean,
  ): Promise<{ accepted: boolean }> {
    return this.#forSession(sessionId).steer(sessionId, prompt, mode, permissionMode, turnIndex, literal);
  }

  async cancel(sessionId: string): Promise<void> {
    return this.#forSession(sessionId).cancel(sessionId);
  }

  async cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean> {
    // Compares the harness objects themselves: for a session on any other harness the answer is
    // false and nothing is cancelled.
    const isLocal = this.#forSession(sessionId) === this.#local;
    return isLocal && this.#local.cancelScheduledRun(sessionId, turnId);
  }

  async compact(sessionId: string): Promise<CompactResult> {
    const harness = this.#forSession(sessionId);
    if (harness.compact) return harness.compact(sessionId);
    throw new Error(
      t(
        "A compactação de contexto não está disponível nesta sessão.",
        "Context compaction is unavailable in this session.",
      ),
    );
  }

  async close(sessionId: string): Promise<void> {
    // Looked up before the route is dropped, because the lookup may store the route again.
    const harness = this.#forSession(sessionId);
    this.#routes.delete(sessionId);
    // If closing fails, the error still reaches the caller, but the keepers are told first if the
    // entry is gone. While an entry remains, they keep what they have.
    try {
      await harness.close(sessionId);
    } finally {
      // It can be gone although something of its end failed.
      if (!getEntry(sessionId)) await tellKeepers(this.#keepers, (keeper) => keeper.forget(sessionId));
    }
  }

  async replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void> {
    return this.#forSession(sessionId).replyQuestion(sessionId, requestId, answers);
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    return this.#forSession(sessionId).rejectQuestion(sessionId, requestId);
  }

  async replyPermission(
    sessionId: string,
    requestId: string,
    reply: PermissionReply,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined> {
    return this.#forSession(sessionId).replyPermission(sessionId, requestId, reply, options);
  }

  async rejectPermission(
    sessionId: string,
    requestId: string,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined> {
    return this.#forSession(sessionId).rejectPermission(sessionId, requestId, options);
  }

  setModel(sessionId: string, selector: string): void {
    this.#forSession(sessionId).setModel(sessionId, selector);
  }

  async timeline(sessionId: string): Promise<SessionTimeline> {
    return this.#forSession(sessionId).timeline(sessionId);
  }

  listSubagentRuns(sessionId: string): SubagentRun[] {
    return this.#forSession(sessionId).listSubagentRuns?.(sessionId) ?? [];
  }

  subagentTools(sessionId?: string): string[] {
    // Without a session id the question is a general one and goes to the local harness; a session
    // that runs elsewhere has none of these tools.
    if (sessionId !== undefined && this.#forSession(sessionId) !== this.#local) return [];
    return this.#local.subagentTools?.(sessionId) ?? [];
  }

  async subagentDetails(sessionId: string, runId: string): Promise<SubagentDetails> {
    // The lookup is repeated after this wait for the sake of its check: it throws if the session
    // may no longer be opened, and the details are then not handed out.
    const details = await this.#forSession(sessionId).subagentDetails?.(sessionId, runId);
    if (!details) throw new Error(subagentsUnavailable());
    // The account or the project may have changed meanwhile.
    this.#forSession(sessionId);
    return details;
  }

  async cancelSubagent(sessionId: string, runId: string): Promise<void> {
    const harness = this.#forSession(sessionId);
    if (!harness.cancelSubagent) throw new Error(subagentsUnavailable());
    await harness.cancelSubagent(sessionId, runId);
  }

  async readMcpApp(sessionId: string, instanceId: string): Promise<McpAppView> {
    return this.#apps(sessionId).read(sessionId, instanceId);
  }

  async callMcpAppTool(
    sessionId: string,
    instanceId: string,
    name: string,
    input: JsonRecord,
    viewId: string,
    signal: AbortSignal,
  ): Promise<JsonRecord> {
    return this.#apps(sessionId).callTool(sessionId, instanceId, name, input, viewId, signal);
  }

  disposeMcpApp(sessionId: string, instanceId: string, viewId: string): void {
    this.#apps(sessionId).dispose(sessionId, instanceId, viewId);
  }

  /** The sessions that this program can open, the latest used first. */
  list(includeArchived = false): SessionMeta[] {
    // Read once, so the running state, the pruning of routes and the list all rest on the same
    // entries.
    const registry = readRegistry();
    // Asks only harnesses that already exist; listing sessions doesn't create any.
    const running = new Set(
      [this.#local, ...this.#extras.values()].flatMap((harness) => [...harness.activeSessions(registry)]),
    );
    // Drops routes of sessions that have left the registry. Deleting from a `Map` while going
    // through its keys is allowed.
    for (const id of this.#routes.keys()) if (!registry.has(id)) this.#routes.delete(id);
    const isAccessible = this.#local.memoryAccessTest();
    const listed: SessionMeta[] = [];
    for (const [id, entry] of registry) {
      // Subagent runs are left out even when archived sessions are asked for, since they open
      // through their parent.
      if (entry.subagent || (entry.archived && !includeArchived)) continue;
      if (isAccessible(entry) && !this.#isUnavailable(entry)) {
        listed.push(sessionMeta(id, entry, running.has(id)));
      }
    }
    return listed.sort((left, right) => right.updatedAt - left.updatedAt);
  }

  /** How many sessions are not listed because they belong to an account that is not confirmed here. */
  countWithheld(): number {
    const isAccessible = this.#local.memoryAccessTest();
    // Counts by access alone. With one subagent run, one archived session and two other sessions
    // of which one is inaccessible, the result is 1. Sessions whose harness is missing here are
    // not counted for that reason.
    const isWithheld = (entry: SessionRegistryEntry) =>
      !entry.subagent && !entry.archived && !isAccessible(entry);
    return [...readRegistry().values()].filter(isWithheld).length;
  }

  isMemorySessionAccessible(entry: SessionRegistryEntry): boolean {
    return this.#local.isMemorySessionAccessible(entry);
  }

  refreshProjectMemoryConfiguration(): void {
    this.#local.refreshProjectMemoryConfiguration();
  }

  refreshLocalProviderConfiguration(): void {
    this.#local.refreshProviderConfiguration();
  }

  /** No child of any harness outlives the host. */
  dispose(): void {
    // Each harness is disposed on its own, so one that throws doesn't keep the others from ending.
    disposeLogged(this.#local, "falha ao encerrar o OMP:");
    for (const [id, harness] of this.#extras) disposeLogged(harness, `falha ao encerrar a harness ${id}:`);
    this.#extras.clear();
    this.#drafts.clear();
  }

  /** A conversation that was left at a turn goes on, or has a second one beside it, under another id. */
  async #follow(
    from: string,
    { sessionId: to }: Partial<BranchResult>,
    turnIndex: number,
    keepSource: boolean,
  ): Promise<void> {
    // No id means that no new conversation came about, and the same id means that it went on in
    // place; either way nothing has to move.
    if (!to || to === from) return;
    // For `turnIndex` 3, a copy is made with 4 and a move with 3. Both methods are optional for a
    // keeper.
    await tellKeepers(this.#keepers, (keeper) =>
      // The turn that was branched from stays in the copy.
      keepSource ? keeper.copy?.(from, to, turnIndex + 1) : keeper.move?.(from, to, turnIndex),
    );
    // Told after the keepers, so whoever reloads the list on this signal finds their data already
    // under the new id.
    this.#sink.sessionsChanged();
  }

  /**
   * The order of the checks counts. Access comes first, so that neither a draft nor a remembered
   * route gets around it. A draft comes next, as it may have no entry yet. Throws for inaccessible
   * sessions and for subagent runs, and callers rely on that.
   */
  #forSession(sessionId: string): AgentHarness {
    const entry = getEntry(sessionId);
    if (entry && !this.#local.isMemorySessionAccessible(entry)) {
      throw new Error(
        t(
          "Esta conversa pertence a outra conta ou projeto.",
          "This conversation belongs to another account or project.",
        ),
      );
    }
    const starting = this.#drafts.get(sessionId);
    if (starting) return this.#harness(starting);
    if (entry?.subagent) {
      throw new Error(
        t(
          "Abra a execução do subagente pela sessão principal.",
          "Open this subagent run through its parent session.",
        ),
      );
    }
    // A remembered route wins over the entry; an id with neither goes to the local harness.
    const id = this.#routes.get(sessionId) ?? harnessOf(entry);
    // Without an entry nothing is remembered, or an unknown id would be tied to the local harness
    // for good.
    if (entry) this.#routes.set(sessionId, id);
    return this.#harness(id);
  }

  /**
   * Gives a harness for any id: the local one, one made earlier, one made now, or one that
   * refuses. A new one is stored only after `create` has succeeded, so a throw there leaves the
   * next call free to try again.
   */
  #harness(id: HarnessId): AgentHarness {
    if (id === LEGACY_SESSION_HARNESS) return this.#local;
    const known = this.#extras.get(id);
    if (known) return known;
    const harness = this.#offer(id)?.create(this.#sink);
    if (!harness) return this.#refusal(id);
    this.#extras.set(id, harness);
    return harness;
  }

  #offer(id: HarnessId): HarnessOffer | undefined {
    return this.#offers.find((offer) => offer.id === id);
  }

  /**
   * Stands in for a harness that no offer provides, so callers get an object with the usual
   * methods and need no special case.
   */
  #refusal(id: HarnessId): AgentHarness {
    let refusal = this.#refusals.get(id);
    if (!refusal) {
      log("harness", `harness sem implementação neste build: ${id}; suas sessões ficam de fora.`);
      refusal = refusingHarness(id);
      this.#refusals.set(id, refusal);
    }
    return refusal;
  }

  /** To list such a session would be an offer to open it, which fails, and to delete another program's work. */
  #isUnavailable(entry: SessionRegistryEntry): boolean {
    const id = harnessOf(entry);
    if (id === LEGACY_SESSION_HARNESS || this.#offer(id)) return false;
    // Called for its log line, which appears the first time an id is met; the harness it returns
    // isn't needed here.
    this.#refusal(id);
    return true;
  }

  #apps(sessionId: string): ConnectorApps {
    // If the local harness has no apps, the error comes without looking up the session. Otherwise
    // the lookup may throw its own error first, for example for another account's session.
    const { apps } = this.#local;
    if (apps && this.#forSession(sessionId) === this.#local) return apps;
    throw new Error(
      t("Aplicativos MCP não estão disponíveis nesta sessão.", "MCP Apps are unavailable in this session."),
    );
  }
}

/**
 * A missing entry, or one whose harness `asHarnessId` gives no id for, counts as local.
 */
const harnessOf = (entry: SessionRegistryEntry | undefined): HarnessId =>
  asHarnessId(entry?.harness) ?? LEGACY_SESSION_HARNESS;

function sessionMeta(id: string, entry: SessionRegistryEntry, running: boolean): SessionMeta {
  const { cwd, title, createdAt, updatedAt, model, archived, pinned } = entry;
  // The last three fields are left out when empty or false, rather than sent as such: spreading a
  // falsy value adds no key.
  return {
    id,
    cwd,
    title,
    status: running ? "running" : "idle",
    createdAt,
    updatedAt,
    ...(model && { model }),
    ...(archived && { archived }),
    ...(pinned && { pinned }),
  };
}

function disposeLogged(harness: AgentHarness, failure: string): void {
  try {
    harness.dispose();
  } catch (error) {
    log("harness", failure, errorMessage(error));
  }
}

/**
 * A function rather than a constant, so the text is chosen when the error arises and not when the
 * module loads.
 */
const subagentsUnavailable = () =>
  t("Subagentes não estão disponíveis em sessões na nuvem.", "Subagents are unavailable for cloud sessions.");
