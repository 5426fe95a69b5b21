/*
 * Forwards each request about a session to the runner that `RunnerRoutes` finds for it, a lookup
 * that also throws when the session may not be used. Where a runner lacks an optional function,
 * the router answers with an empty result, falls back to another way or throws a translated error.
 * When a session gets another id or disappears, the keepers are told first and, for a new id after
 * a branch or rewind, the sink then reports a changed list. The list itself is built from the
 * registry, the running sessions and the local runner's access test.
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
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asString, type JsonRecord } from "../../shared/text/json-values.ts";
import type { KnownEntries } from "../../shared/timeline/known-entries.ts";
import type { TimelinePart } from "../../shared/timeline/timeline-part.ts";
import { type SessionKeeper, tellKeepers } from "../sessions/kept/session-keeper.ts";
import { COPY_OF_KEY, formerIdsOf, type SessionRegistryEntry } from "../sessions/registry-entry.ts";
import { getEntry, readRegistry } from "../sessions/registry-store.ts";
import { type RunnerOffer, RunnerRoutes } from "./runner-routes.ts";
import type {
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  ConnectorApps,
  LocalRunner,
  PermissionAnswerOptions,
  SessionModes,
  SteerOptions,
} from "./session-runner.ts";

/**
 * The host's single entry to all agents: passes each request to the runner that runs the session, and keeps the data
 * stored about a session together with it.
 */
export class RunnerRouter {
  readonly #sink: AgentSink;
  /**
   * The same object is handed to the routes, so comparing a looked-up runner with it tells whether
   * a session is local.
   */
  readonly #local: LocalRunner;
  readonly #keepers: readonly SessionKeeper[];
  readonly #routes: RunnerRoutes;

  /** All runners report to `sink`, also `local`. */
  constructor(
    sink: AgentSink,
    local: LocalRunner,
    options: { offers?: readonly RunnerOffer[]; keepers?: readonly SessionKeeper[] } = {},
  ) {
    this.#sink = sink;
    this.#local = local;
    this.#keepers = options.keepers ?? [];
    // May already create runners: those whose offer says that earlier sessions are still at work.
    this.#routes = new RunnerRoutes(sink, local, options.offers ?? []);
  }

  async start(options: AgentStartOptions): Promise<AgentStartResult> {
    // A follow-up keeps its id, so there is nothing for the keepers to move.
    if (options.sessionId !== undefined) return this.#routes.forSession(options.sessionId).start(options);
    const { draftId } = options;
    // The callback runs before the routes drop the draft, so requests under the draft id still
    // reach the right runner while the keepers move its data.
    return this.#routes.startNew(options, (sessionId) =>
      tellKeepers(this.#keepers, (keeper) => keeper.move?.(draftId, sessionId)),
    );
  }

  async branch(sessionId: string, turnIndex: number, keepSource = false): Promise<BranchResult> {
    const result = await this.#routes.forSession(sessionId).branch(sessionId, turnIndex, keepSource);
    // Awaited before the result is returned, so the caller learns the new id only after the
    // keepers have been told.
    await this.#follow(sessionId, result, turnIndex, keepSource);
    return result;
  }

  /** Takes along what is stored about a session that has got another id. */
  async moveKept(from: string, to: string): Promise<void> {
    // No turn count is passed, unlike after a branch: the whole session goes on under the new id,
    // not a part of it.
    await tellKeepers(this.#keepers, (keeper) => keeper.move?.(from, to));
    this.#sink.sessionsChanged();
  }

  async changedFiles(sessionId: string): Promise<string[]> {
    // The inner parentheses matter: the promise is awaited first, and then a runner without this
    // function yields an empty list.
    return (await this.#routes.forSession(sessionId).changedFiles?.(sessionId)) ?? [];
  }

  async planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview> {
    const preview = await this.#routes.forSession(sessionId).planTurnRestore?.(sessionId, turnIndex);
    // A runner that cannot restore files gives the same answer as a folder without a repository,
    // so callers need no extra case.
    return preview ?? { available: false, reason: "no-repo", restored: [], deleted: [] };
  }

  async restoreTurn(sessionId: string, turnIndex: number, asOf?: string): Promise<TurnRestoreResult> {
    const result = await this.#routes.forSession(sessionId).restoreTurn?.(sessionId, turnIndex, asOf);
    return result ?? { restored: [], deleted: [], failed: [] };
  }

  /**
   * Uses the runner's own rewind if it has one, and otherwise branches without keeping the source.
   * In the second case `restoreFiles` and `asOf` have no effect. A failed own rewind rejects,
   * while a failed branch is reported as `forked: false` with its message.
   */
  async rewindTurn(
    sessionId: string,
    turnIndex: number,
    restoreFiles: boolean,
    asOf?: string,
  ): Promise<RewindResult> {
    // Stays outside the `try`, so a session that may not be used rejects here and is not reported
    // as a failed fork.
    const runner = this.#routes.forSession(sessionId);
    if (runner.rewindTurn) {
      const result = await runner.rewindTurn(sessionId, turnIndex, restoreFiles, asOf);
      // The result may carry no new session id; then nothing is moved.
      await this.#follow(sessionId, result, turnIndex, false);
      return result;
    }
    try {
      // `branch` already tells the keepers, so they must not be told a second time here.
      return { forked: true, ...(await this.branch(sessionId, turnIndex)) };
    } catch (error) {
      return { forked: false, forkError: errorMessage(error) };
    }
  }

  async steer(sessionId: string, prompt: string, options?: SteerOptions): Promise<{ accepted: boolean }> {
    return this.#routes.forSession(sessionId).steer(sessionId, prompt, options);
  }

  async cancel(sessionId: string): Promise<void> {
    return this.#routes.forSession(sessionId).cancel(sessionId);
  }

  async cancelScheduledRun(sessionId: string, turnId: string): Promise<boolean> {
    // The lookup also checks access, so it runs before the answer for sessions of other runners,
    // which is false without asking anyone.
    const isLocal = this.#routes.forSession(sessionId) === this.#local;
    return isLocal && this.#local.cancelScheduledRun(sessionId, turnId);
  }

  async compact(sessionId: string): Promise<CompactResult> {
    const runner = this.#routes.forSession(sessionId);
    if (runner.compact) return runner.compact(sessionId);
    throw new Error(
      t(
        "A compactação de contexto não está disponível nesta sessão.",
        "Context compaction is unavailable in this session.",
      ),
    );
  }

  /**
   * Looks up the runner first, then drops the remembered route, then closes. If closing fails and
   * the entry remains, the next request finds the runner again from that entry. The error still
   * reaches the caller after the cleanup.
   */
  async close(sessionId: string): Promise<void> {
    const runner = this.#routes.forSession(sessionId);
    this.#routes.forget(sessionId);
    try {
      await runner.close(sessionId);
    } finally {
      // Closing may have failed in part and still have removed the session.
      if (!getEntry(sessionId)) await tellKeepers(this.#keepers, (keeper) => keeper.forget(sessionId));
    }
  }

  async replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void> {
    return this.#routes.forSession(sessionId).replyQuestion(sessionId, requestId, answers);
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    return this.#routes.forSession(sessionId).rejectQuestion(sessionId, requestId);
  }

  async replyPermission(
    sessionId: string,
    requestId: string,
    reply: PermissionReply,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined> {
    return this.#routes.forSession(sessionId).replyPermission(sessionId, requestId, reply, options);
  }

  async rejectPermission(
    sessionId: string,
    requestId: string,
    options?: PermissionAnswerOptions,
  ): Promise<RuleAnswer | undefined> {
    return this.#routes.forSession(sessionId).rejectPermission(sessionId, requestId, options);
  }

  /**
   * Not async, so a refused session throws at once here, where most other methods reject.
   */
  setModel(sessionId: string, selector: string): void {
    this.#routes.forSession(sessionId).setModel(sessionId, selector);
  }

  async setModes(sessionId: string, modes: SessionModes): Promise<void> {
    // A runner without modes ignores the request silently, and the caller sees success.
    await this.#routes.forSession(sessionId).setModes?.(sessionId, modes);
  }

  async timeline(sessionId: string, part?: TimelinePart): Promise<SessionTimeline> {
    return this.#routes.forSession(sessionId).timeline(sessionId, part);
  }

  listSubagentRuns(sessionId: string): SubagentRun[] {
    return this.#routes.forSession(sessionId).listSubagentRuns?.(sessionId) ?? [];
  }

  /**
   * Without a session id this asks the local runner for its tools in general. A session of any
   * other runner gets an empty list, even if subagent runs can be listed for it.
   */
  subagentTools(sessionId?: string): string[] {
    if (sessionId !== undefined && this.#routes.forSession(sessionId) !== this.#local) return [];
    return this.#local.subagentTools?.(sessionId) ?? [];
  }

  async subagentDetails(sessionId: string, runId: string, known?: KnownEntries): Promise<SubagentDetails> {
    const details = await this.#routes.forSession(sessionId).subagentDetails?.(sessionId, runId, known);
    // Covers both a runner without this function and one that answers nothing.
    if (!details) throw new Error(subagentsUnavailable());
    // Checked again: the account or project may have changed meanwhile.
    this.#routes.forSession(sessionId);
    return details;
  }

  async cancelSubagent(sessionId: string, runId: string): Promise<void> {
    const runner = this.#routes.forSession(sessionId);
    // Throws instead of doing nothing, so the caller cannot take a run that goes on for a
    // cancelled one.
    if (!runner.cancelSubagent) throw new Error(subagentsUnavailable());
    await runner.cancelSubagent(sessionId, runId);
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

  /**
   * Synchronous, so unlike the two methods above it throws directly when the session has no apps.
   */
  disposeMcpApp(sessionId: string, instanceId: string, viewId: string): void {
    this.#apps(sessionId).dispose(sessionId, instanceId, viewId);
  }

  /** The sessions that this program can open, the latest used first. */
  list(includeArchived = false): SessionMeta[] {
    // One reading of the registry serves the whole list. It is also passed to the routes, which
    // forget the sessions that are missing from it.
    const registry = readRegistry();
    const running = this.#routes.activeSessions(registry);
    // Without this optional function the set is built from undefined, which gives an empty one.
    const elsewhere = new Set(this.#local.workedOnElsewhere?.());
    // Fetched once before the loop, so shared state is not read again for each entry.
    const isAccessible = this.#local.memoryAccessTest();
    const listed: SessionMeta[] = [];
    for (const [id, entry] of registry) {
      // Subagent sessions stay out even with `includeArchived`, since they are opened through
      // their parent.
      if (entry.subagent || (entry.archived && !includeArchived)) continue;
      if (isAccessible(entry) && this.#routes.isAvailable(entry)) {
        listed.push(sessionMeta(id, entry, running.has(id), elsewhere.has(id)));
      }
    }
    // Sorts the new array in place. Times 1, 3 and 2 come out as 3, 2, 1, and entries with equal
    // times keep their registry order.
    return listed.sort((left, right) => right.updatedAt - left.updatedAt);
  }

  /** How many sessions are hidden because their account is not confirmed here. */
  countWithheld(): number {
    const isAccessible = this.#local.memoryAccessTest();
    // Counts only what the default list would otherwise show. Archived and subagent entries are
    // left out, and so are sessions hidden merely because no runner is offered for them, unless
    // access fails too.
    const isWithheld = (entry: SessionRegistryEntry) =>
      !entry.subagent && !entry.archived && !isAccessible(entry);
    return [...readRegistry().values()].filter(isWithheld).length;
  }

  assertAccess(sessionId: string): void {
    // Throws when access is refused and passes for an id without an entry, such as a draft.
    this.#routes.assertAccess(sessionId);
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

  /** Ends the children of all runners. */
  dispose(): Promise<void> {
    // Settles once the local runner and the created ones have ended; a runner's failure is logged
    // and does not reject.
    return this.#routes.dispose();
  }

  /**
   * Moves or copies the data stored about a session when it goes on, or gets a second one beside it, under another
   * id.
   */
  async #follow(
    from: string,
    { sessionId: to }: Partial<BranchResult>,
    turnIndex: number,
    keepSource: boolean,
  ): Promise<void> {
    // Without a new id, or with the same one, the data is already in its place, and the list is
    // not reported as changed.
    if (!to || to === from) return;
    await tellKeepers(this.#keepers, (keeper) =>
      // A copy includes the turn at which the conversation branches.
      keepSource ? keeper.copy?.(from, to, turnIndex + 1) : keeper.move?.(from, to, turnIndex),
    );
    // Comes after the keepers, so whoever reacts to the change does not look under the new id
    // before they have been told.
    this.#sink.sessionsChanged();
  }

  /**
   * Needs both: a local runner that brings apps and a session that runs on it. Without apps the
   * session is not even looked up, and the error is the same.
   */
  #apps(sessionId: string): ConnectorApps {
    const { apps } = this.#local;
    if (apps && this.#routes.forSession(sessionId) === this.#local) return apps;
    throw new Error(
      t("Aplicativos MCP não estão disponíveis nesta sessão.", "MCP Apps are unavailable in this session."),
    );
  }
}

/** The row of an unchanged entry stays the same object, which makes the comparison of long lists fast. */
const knownRows = new WeakMap<SessionRegistryEntry, SessionMeta>();

/**
 * Reuses the earlier row if nothing it shows has changed. Only the id and the two values from
 * outside the entry are compared, because the row is stored under the entry object itself. This
 * relies on a changed entry being a new object: one altered in place would keep its old row.
 */
function sessionMeta(
  id: string,
  entry: SessionRegistryEntry,
  running: boolean,
  elsewhere: boolean,
): SessionMeta {
  const status = running ? "running" : "idle";
  const known = knownRows.get(entry);
  // The row has `elsewhere` only when it is true, so false has to be compared as undefined or no
  // ordinary row would ever be reused.
  if (known?.id === id && known.status === status && known.elsewhere === (elsewhere || undefined))
    return known;
  const { cwd, title, createdAt, updatedAt, model, archived, pinned } = entry;
  const formerIds = formerIdsOf(entry);
  const copyOf = asString(entry.raw?.[COPY_OF_KEY]);
  // Optional fields are left out rather than set to false or an empty value, so an unpinned
  // session has no `pinned` key at all.
  const row: SessionMeta = {
    id,
    cwd,
    title,
    status,
    ...(elsewhere && { elsewhere }),
    createdAt,
    updatedAt,
    ...(model && { model }),
    ...(archived && { archived }),
    ...(pinned && { pinned }),
    ...(copyOf && { copyOf }),
    ...(formerIds.length > 0 && { formerIds }),
  };
  // Replaces the row of an earlier status. The map holds its keys weakly, so a row can go when its
  // entry does.
  knownRows.set(entry, row);
  return row;
}

/**
 * A function and not a constant, so the text is chosen in the language that is set when the error
 * occurs.
 */
const subagentsUnavailable = () =>
  t("Subagentes não estão disponíveis em sessões na nuvem.", "Subagents are unavailable for cloud sessions.");
