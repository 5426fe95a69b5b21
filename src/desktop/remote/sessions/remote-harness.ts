/*
 * Drives agent sessions on remote hosts and mirrors them in the local registry. Calls look up the
 * session's link, get a connection whose state has been reconciled, and go out under the host's
 * own session id; events come back through the binding's listener, get local ids and are passed to
 * the sink. A start is filed as pending under its draft until the host names the session, and
 * adoption then moves its state to the session id. Requests, events and the reconcile after a new
 * connection share the same maps, so code that resumes after an await checks again that its
 * binding is current or the harness alive.
 */
import { isDeepStrictEqual } from "node:util";
import type {
  AgentHarness,
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
} from "../../../host/harness/agent-harness.ts";
import type { RemoteRuntimeEvent, RemoteSessionSummary } from "../../../host/remote/protocol/frames.ts";
import type { SessionRegistry, SessionRegistryEntry } from "../../../host/sessions/registry-entry.ts";
import { readRegistry, replaceRegistryEntry, saveRegistry } from "../../../host/sessions/registry-store.ts";
import { unlessAborted } from "../../../host/waiting/unless-aborted.ts";
import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { sessionTitle } from "../../../shared/prompts/prompt-text.ts";
import type {
  AgentEvent,
  BranchResult,
  CompactResult,
  RewindResult,
  SessionTimeline,
  SubagentDetails,
  TurnRestorePreview,
  TurnRestoreResult,
  TurnStatus,
} from "../../../shared/protocol/agent-events.ts";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import { type RemoteSessionLink, remoteWorkspaceId } from "../../../shared/sessions/remote-target.ts";
import type { PermissionMode } from "../../../shared/settings/settings.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { AgentMode } from "../../../shared/timeline/timeline-item.ts";
import type { RemoteConnection } from "../connection/connect.ts";
import { RemoteRpcError } from "../connection/transport.ts";
import type { RemoteWorkspaces } from "../workspaces/workspaces.ts";
import { isSessionOf, remoteSessionId, type SessionNames, sessionNames } from "./session-ids.ts";
import { recoverStart, turnCancelled } from "./start-recovery.ts";

/** What the harness hears of one connection. */
interface Binding {
  /**
   * Compared by identity: another connection object for the same workspace leads to a new binding
   * and a new reconcile.
   */
  readonly connection: RemoteConnection;
  /**
   * Turns the host's session ids, as they stand in events and timelines, into the ids used on this
   * desktop.
   */
  readonly names: SessionNames;
  /** Settles when the sessions here say what the host says. */
  ready: Promise<void>;
  unsubscribe(): void;
  /** How many events came of each session: a list that was asked for before them is older. */
  readonly revisions: Map<string, number>;
}

/**
 * A start from the moment it is asked for until its answer or failure. Events and session lists
 * that arrive meanwhile find it by draft and turn.
 */
interface PendingStart {
  readonly workspaceId: string;
  readonly options: AgentStartOptions;
  /**
   * Aborted by cancel, and by dispose as long as no connection is set.
   */
  readonly controller: AbortController;
  /**
   * Unset while the host is still being reached, which tells dispose that the turn can't have been
   * sent. A reconnect during recovery replaces it.
   */
  connection?: RemoteConnection;
  /** Since the host has named the session. */
  sessionId?: string;
}

/**
 * An entry whose link is known to be there; #entry checks that before it hands one out.
 */
type RemoteEntry = SessionRegistryEntry & { remote: RemoteSessionLink };

interface RemoteHarnessOptions {
  workspaces: Pick<RemoteWorkspaces, "list" | "get" | "connection" | "subscribeStatus" | "isForgotten">;
  registry?: {
    readRegistry(): SessionRegistry;
    saveRegistry: typeof saveRegistry;
    replaceRegistryEntry: typeof replaceRegistryEntry;
  };
  now?: () => number;
  /** How often a host is looked for that was lost in the middle of its work. */
  lookEveryMs?: number;
}

/**
 * Bounds #adopted. The 4097th turn pushes out the oldest, and a turn pushed out would count as new
 * if it were told again.
 */
const MOST_ADOPTED = 4096;
const LOOK_EVERY_MS = 15_000;

/**
 * Sessions on other hosts. Their agents run there, whether this desktop is connected or not: it asks, listens, and keeps
 * its own list of sessions in step.
 */
export class RemoteHarness implements AgentHarness {
  readonly #sink: AgentSink;
  readonly #workspaces: RemoteHarnessOptions["workspaces"];
  readonly #registry: NonNullable<RemoteHarnessOptions["registry"]>;
  readonly #now: () => number;
  /**
   * By workspace id, one for each workspace at a time. An entry that failed to reconcile is taken
   * out, so the next call binds afresh.
   */
  readonly #bindings = new Map<string, Binding>();
  /** By draft, and for a follow-up by its session too. */
  readonly #pending = new Map<string, PendingStart>();
  /**
   * Holds local session ids, and draft ids until their adoption. #note fills it from status
   * events; cancel, close and forks clear marks without waiting for an event.
   */
  readonly #running = new Set<string>();
  /** A turn's session is told three ways, and each may come first. */
  readonly #adopted = new Map<string, string>();
  /**
   * The last known runs by local session id, kept because listSubagentRuns must answer without
   * asking the host.
   */
  readonly #runs = new Map<string, SubagentRun[]>();
  /** When a lost host is looked for next. */
  readonly #looks = new Map<string, NodeJS.Timeout>();
  readonly #unsubscribe: () => void;
  /**
   * Set once and never taken back. Work that was waiting when dispose ran finds it afterwards and
   * stops.
   */
  #isDisposed = false;

  constructor(
    sink: AgentSink,
    {
      workspaces,
      registry = { readRegistry, saveRegistry, replaceRegistryEntry },
      now = Date.now,
      lookEveryMs = LOOK_EVERY_MS,
    }: RemoteHarnessOptions,
  ) {
    this.#sink = sink;
    this.#workspaces = workspaces;
    this.#registry = registry;
    this.#now = now;
    // Called on status changes and once for each workspace known at construction. A connected
    // workspace is bound at once, so its events are heard before anybody makes a request.
    const listen = ({ id, status }: Pick<RemoteWorkspace, "id" | "status">) => {
      // Any new status ends the earlier wait, so a workspace has at most one timer armed.
      clearTimeout(this.#looks.get(id));
      // Whoever needs it next meets the failure.
      const connect = () => void this.#connection(id).catch(() => undefined);
      if (status === "connected") connect();
      // The person waits for what works there, and nobody else may ask for it.
      const isAwaited = status === "error" && [...this.#running].some((session) => isSessionOf(id, session));
      // The timer fires once; a further look needs another error status. As it is unreferenced, it
      // does not keep the process alive.
      if (isAwaited) this.#looks.set(id, setTimeout(connect, lookEveryMs).unref());
    };
    // A subscription tells of changes, so the loop below passes the present statuses through the
    // same function.
    this.#unsubscribe = workspaces.subscribeStatus(listen);
    for (const workspace of workspaces.list()) listen(workspace);
  }

  /**
   * Finds the workspace, files the start as pending, connects, submits and adopts. Whatever fails
   * before the pending entry is made leaves no state behind.
   */
  async start(options: AgentStartOptions): Promise<AgentStartResult> {
    this.#assertAlive();
    const { draftId, turnId, sessionId } = options;
    // A follow-up must already be in the registry, else #entry throws. A new conversation has no
    // link yet.
    const link = sessionId === undefined ? undefined : this.#entry(sessionId).remote;
    // A follow-up goes where its session lives, whatever cwd says; only a new conversation takes
    // its workspace from cwd.
    const workspaceId = link?.workspaceId ?? remoteWorkspaceId(options.cwd);
    if (!workspaceId) throw new Error(t("Selecione uma conexão remota.", "Choose a remote connection."));
    if (!this.#workspaces.get(workspaceId)) throw unknownWorkspace();
    const pending: PendingStart = { workspaceId, options, controller: new AbortController() };
    // A follow-up can be cancelled by its session id as well as by its draft, so it is filed under
    // both.
    const keys = [draftId, ...(sessionId === undefined ? [] : [sessionId])];
    for (const key of keys) this.#pending.set(key, pending);
    try {
      const { signal } = pending.controller;
      pending.connection = await this.#connection(workspaceId, signal);
      // The last look at the signal before the turn is sent: up to here a cancelled start costs
      // the host nothing.
      if (signal.aborted) throw turnCancelled();
      // A link without a server id can't be compared and passes. One that has it must meet the
      // same server, or the turn would go to a stranger's session.
      if (link?.serverId !== undefined && pending.connection.identity.serverId !== link.serverId) {
        throw new Error("Remote session server identity changed.");
      }
      const result = await this.#submit(pending, link);
      // An event or a session list may have adopted this turn before the answer came. #adopt then
      // returns the id it gave out, and nothing is told twice.
      return { ...result, sessionId: this.#adopt(workspaceId, draftId, result.sessionId, turnId) };
    } finally {
      // A later start may have taken the same key, for instance a second follow-up to one session.
      // Only this start's own entry may go.
      for (const key of keys) if (this.#pending.get(key) === pending) this.#pending.delete(key);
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
    // The literal flag is sent only when it is true; a false one is left out of the request.
    const params = { prompt, mode, permissionMode, turnIndex, ...(literal && { literal }) };
    return (await this.#request(sessionId, "steer", params)) as { accepted: boolean };
  }

  /**
   * Without a pending start the session itself is cancelled on the host. With one, the waiting
   * start is aborted here and the host is told by draft and turn, since the session may have no
   * name yet.
   */
  async cancel(sessionId: string): Promise<void> {
    const pending = this.#pending.get(sessionId);
    if (!pending) {
      // The host comes first: if it can't be reached, this throws and the session still counts as
      // running.
      await this.#request(sessionId, "cancel");
      this.#running.delete(sessionId);
      return;
    }
    const { draftId, turnId } = pending.options;
    // Aborting before the request ends the local wait even when the host never answers. Without a
    // connection nothing was sent, so there is nobody to tell.
    pending.controller.abort();
    await pending.connection?.request("agent/cancelDraft", { draftId, turnId });
    // Adoption moves the running mark from the draft to the session. A cancel by draft must
    // therefore clear the session's id once there is one.
    this.#running.delete(pending.sessionId ?? sessionId);
  }

  /**
   * The host closes first, then the entry goes, then the state in memory. If the host refuses, the
   * session stays listed and can be closed again.
   */
  async close(sessionId: string): Promise<void> {
    const { remote } = this.#entry(sessionId);
    // Nobody can reach a folder that was given up; its sessions are only listed here.
    if (!this.#workspaces.isForgotten(remote.workspaceId)) await this.#request(sessionId, "close");
    if (!this.#registry.saveRegistry({}, [sessionId])) {
      throw new Error("Could not remove the remote session.");
    }
    this.#running.delete(sessionId);
    this.#runs.delete(sessionId);
    this.#sink.sessionsChanged();
  }

  async compact(sessionId: string): Promise<CompactResult> {
    return (await this.#request(sessionId, "compact")) as CompactResult;
  }

  async planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview> {
    return (await this.#request(sessionId, "planTurnRestore", { turnIndex })) as TurnRestorePreview;
  }

  async restoreTurn(sessionId: string, turnIndex: number): Promise<TurnRestoreResult> {
    return (await this.#request(sessionId, "restoreTurn", { turnIndex })) as TurnRestoreResult;
  }

  async rewindTurn(sessionId: string, turnIndex: number, restoreFiles: boolean): Promise<RewindResult> {
    const params = { turnIndex, restoreFiles };
    const result = (await this.#request(sessionId, "rewindTurn", params)) as RewindResult;
    // Without a fork the conversation goes on under its old id, so the registry needs no change.
    if (!result.forked || !result.sessionId) return result;
    return { ...result, sessionId: this.#listFork(sessionId, result.sessionId, false) };
  }

  /**
   * A branch always makes another session on the host. With keepSource both are listed afterwards,
   * otherwise the new one takes the old one's entry.
   */
  async branch(sessionId: string, turnIndex: number, keepSource = false): Promise<BranchResult> {
    const result = (await this.#request(sessionId, "branch", { turnIndex, keepSource })) as BranchResult;
    return { ...result, sessionId: this.#listFork(sessionId, result.sessionId, keepSource) };
  }

  async replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void> {
    await this.#request(sessionId, "replyQuestion", { requestId, answers });
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    await this.#request(sessionId, "rejectQuestion", { requestId });
  }

  /** Rules are this machine's: an answer there never makes one. */
  async replyPermission(sessionId: string, requestId: string, reply: PermissionReply): Promise<undefined> {
    await this.#request(sessionId, "replyPermission", { requestId, reply });
  }

  async rejectPermission(sessionId: string, requestId: string): Promise<undefined> {
    await this.#request(sessionId, "rejectPermission", { requestId });
  }

  /**
   * Returns before the host has answered, so a failure can't be thrown to the caller and is told
   * as an error event of the session.
   */
  setModel(sessionId: string, model: string): void {
    const set = async () => {
      await this.#request(sessionId, "setModel", { model });
      // Written only once the host has taken the model. The entry is read again here, after the
      // wait, so that changes made meanwhile are kept.
      this.#registry.saveRegistry({ [sessionId]: { ...this.#entry(sessionId), model } });
    };
    set().catch((error) => {
      void this.#sink.sessionEvent(sessionId, { type: "error", message: errorMessage(error) });
    });
  }

  async timeline(sessionId: string): Promise<SessionTimeline> {
    // Read before the request, so an unknown session fails without a connection being made.
    const { remote } = this.#entry(sessionId);
    const there = (await this.#request(sessionId, "timeline")) as SessionTimeline;
    const timeline = sessionNames(remote.workspaceId).timeline(there);
    // An answer without runs says nothing about them, so the list gathered from events stays.
    if (timeline.runs) this.#runs.set(sessionId, timeline.runs);
    return timeline;
  }

  listSubagentRuns(sessionId: string): SubagentRun[] {
    // Empty until a timeline was read or a run event came.
    return this.#runs.get(sessionId) ?? [];
  }

  async subagentDetails(sessionId: string, runId: string): Promise<SubagentDetails> {
    const { remote } = this.#entry(sessionId);
    const there = (await this.#request(sessionId, "subagentDetails", { runId })) as SubagentDetails;
    return sessionNames(remote.workspaceId).details(there);
  }

  async cancelSubagent(sessionId: string, runId: string): Promise<void> {
    await this.#request(sessionId, "cancelSubagent", { runId });
  }

  /**
   * Also tidies up: a mark whose id is neither in the given registry nor pending belongs to a
   * session removed elsewhere or a draft that came to nothing.
   */
  activeSessions(registry: SessionRegistry): Set<string> {
    // A draft is no session yet.
    for (const id of this.#running) {
      if (!registry.has(id) && !this.#pending.has(id)) this.#running.delete(id);
    }
    // A copy, so the caller's set does not change with later events.
    return new Set(this.#running);
  }

  /** Turns run on. Only starts that have reached nobody yet are given up. */
  dispose(): void {
    // Set before anything else, so that calls resuming from an await fail at #assertAlive and late
    // events are dropped by #isCurrent.
    this.#isDisposed = true;
    this.#unsubscribe();
    for (const look of this.#looks.values()) clearTimeout(look);
    // A follow-up stands in the map twice; aborting its controller a second time does nothing. A
    // start that has a connection may already be on the host and is left to run.
    for (const { connection, controller } of this.#pending.values()) if (!connection) controller.abort();
    for (const { unsubscribe } of this.#bindings.values()) unsubscribe();
    for (const held of [this.#bindings, this.#pending, this.#running, this.#adopted, this.#runs])
      held.clear();
  }

  /** Hands the turn over. An answer that got lost on the way is asked for again, the turn itself never. */
  async #submit(pending: PendingStart, link: RemoteSessionLink | undefined): Promise<AgentStartResult> {
    const { workspaceId, options, connection } = pending;
    const { draftId, turnId } = options;
    const { signal } = pending.controller;
    // The options in the host's terms: the folder becomes the workspace's root there, and the
    // session goes by the host's id instead of the local one.
    const there = {
      ...options,
      cwd: this.#workspaces.get(workspaceId)?.root,
      ...(link && { sessionId: link.sessionId }),
    };
    try {
      return (await connection?.request("agent/start", { options: there }, signal)) as AgentStartResult;
    } catch (error) {
      // An error of this kind is the host's own answer, so there is nothing to recover. Any other
      // failure leaves open whether the turn arrived.
      if (signal.aborted || error instanceof RemoteRpcError) throw error;
      // Keeps the new connection in the pending start, so that a cancel during recovery goes over
      // the one that stands.
      const reconnect = async () => {
        pending.connection = await this.#connection(workspaceId, signal);
        return pending.connection;
      };
      const result = await recoverStart({ draftId, turnId, signal, reconnect });
      // If recovery finds no result, the caller gets the first error, which says why the start
      // failed.
      if (result) return result;
      throw error;
    }
  }

  /** The workspace's connection, when everything that it tells is heard. */
  async #connection(workspaceId: string, signal?: AbortSignal): Promise<RemoteConnection> {
    // Only this wait and the one for ready heed the signal. The reconcile itself goes on for other
    // callers when one of them gives up.
    const connection = await this.#workspaces.connection(workspaceId, signal);
    // The harness may have been disposed during the wait, and a binding made now would never be
    // unsubscribed.
    this.#assertAlive();
    const known = this.#bindings.get(workspaceId);
    // Callers that arrive with the same connection share one binding and wait for the same
    // reconcile. #bind puts it in the map without awaiting, so two callers can't both make one.
    const { ready } = known?.connection === connection ? known : this.#bind(workspaceId, connection);
    await unlessAborted(ready, signal, turnCancelled);
    return connection;
  }

  #bind(workspaceId: string, connection: RemoteConnection): Binding {
    // The old connection must fall silent first, or its late events would mix with those of the
    // new one.
    this.#bindings.get(workspaceId)?.unsubscribe();
    // The listener uses binding, which has a value only after this literal is complete, so
    // subscribe must not call it synchronously.
    const binding: Binding = {
      connection,
      names: sessionNames(workspaceId),
      ready: Promise.resolve(),
      unsubscribe: connection.subscribe((event) => this.#take(workspaceId, binding, event)),
      revisions: new Map(),
    };
    // Must precede #reconcile and the first event, since both do nothing for a binding that is not
    // in the map.
    this.#bindings.set(workspaceId, binding);
    // A failed reconcile rejects ready for those who wait on it and removes the binding, so the
    // next call tries again. If a newer binding has taken its place, that one is left alone.
    binding.ready = this.#reconcile(workspaceId, binding).catch((error) => {
      if (this.#isCurrent(workspaceId, binding)) this.#bindings.delete(workspaceId);
      binding.unsubscribe();
      throw error;
    });
    return binding;
  }

  /**
   * False after dispose and once another connection has replaced this binding. Code that has
   * awaited the host asks this before it touches shared state.
   */
  #isCurrent = (workspaceId: string, binding: Binding) =>
    !this.#isDisposed && this.#bindings.get(workspaceId) === binding;

  /** Tells of every session how it stands on the host. What an event has told meanwhile is newer. */
  async #reconcile(workspaceId: string, binding: Binding): Promise<void> {
    // Taken before the request goes out. If a session stood at 3 and an event makes it 4 while the
    // list is on its way, the list's status for it is older and is skipped. A session without
    // events has no count on either side and passes as unchanged.
    const before = new Map(binding.revisions);
    const isUnchanged = (id: string) => before.get(id) === binding.revisions.get(id);
    const summaries = (await binding.connection.request("agent/sessions")) as RemoteSessionSummary[];
    if (!this.#isCurrent(workspaceId, binding)) return;
    const present = new Set<string>();
    for (const summary of summaries) {
      // Comes before the look at #running, because adopting a draft here moves its running mark to
      // the session's id.
      const id = this.#know(workspaceId, summary);
      present.add(id);
      // What ran here and runs no more ended while nobody listened, or with the program that ran it.
      const wasRunning = this.#running.has(id);
      // What can't be read now is told with the next connection.
      if (summary.running) this.#tellCards(workspaceId, binding, summary.sessionId).catch(() => undefined);
      // A session that neither runs there nor ran here gets no status, only the notice that its
      // timeline may be stale. One that stopped unseen gets the ending the host reports, or an
      // error if it reports none.
      if (isUnchanged(id) && summary.running) this.#tellStatus(id, "running");
      else if (isUnchanged(id) && wasRunning) this.#tellStatus(id, summary.ended ?? "error");
      this.#tell(id, { type: "timeline-invalidated" });
    }
    // Sessions of this workspace that the host no longer lists. Without this, those marked as
    // running here would seem to run for ever.
    for (const [id, { remote }] of this.#registry.readRegistry()) {
      const isGone = remote?.workspaceId === workspaceId && !present.has(id);
      if (!isGone || !isUnchanged(id) || !this.#running.has(id)) continue;
      this.#tellStatus(id, "idle");
      this.#tell(id, { type: "timeline-invalidated" });
    }
    this.#sink.sessionsChanged();
  }

  /** What asked for the person while nobody listened. Who has the session open reads it anyway, the others do not. */
  async #tellCards(workspaceId: string, binding: Binding, innerId: string): Promise<void> {
    const { connection, names } = binding;
    const there = (await connection.request("agent/timeline", { sessionId: innerId })) as SessionTimeline;
    const { questions = [], permissions = [] } = names.timeline(there);
    // The timeline took a round trip; if the binding was replaced meanwhile, the cards are left to
    // its successor.
    if (!this.#isCurrent(workspaceId, binding)) return;
    for (const request of questions) this.#tell(names.id(innerId), { type: "question-asked", request });
    for (const request of permissions) this.#tell(names.id(innerId), { type: "permission-asked", request });
  }

  #know(workspaceId: string, summary: RemoteSessionSummary): string {
    const { draftId = "", turnId = "", sessionId, accepted } = summary;
    // A listed session may be the outcome of a start whose answer is still awaited or was lost. It
    // is then adopted, which settles the draft; otherwise it is only written to the registry.
    const isAwaited = accepted && this.#pendingTurn(workspaceId, draftId, turnId);
    return isAwaited
      ? this.#adopt(workspaceId, draftId, sessionId, turnId)
      : this.#register(workspaceId, sessionId, undefined, summary);
  }

  /**
   * Noted before it is told, so a listener that asks for the active sessions at once sees the new
   * state. Any status but running is followed by done, which ends the turn for listeners.
   */
  #tellStatus(id: string, status: TurnStatus): void {
    const event = { type: "status", status } as const;
    this.#note(id, event);
    this.#tell(id, event);
    if (status !== "running") this.#tell(id, { type: "done" });
  }

  #tell(id: string, event: AgentEvent): void {
    void this.#sink.sessionEvent(id, event);
  }

  /**
   * Entry point for what the host tells unasked. Counts the event for #reconcile, gives it local
   * ids, updates the state kept here and passes it on.
   */
  #take(workspaceId: string, binding: Binding, told: RemoteRuntimeEvent): void {
    if (!this.#isCurrent(workspaceId, binding)) return;
    const { names } = binding;
    const count = (id: string) => binding.revisions.set(id, (binding.revisions.get(id) ?? 0) + 1);
    // Names no single session, so no count changes.
    if (told.type === "sessions") {
      this.#sink.sessionsChanged();
      return;
    }
    // Counted under the session's id, so a list requested before the adoption can't overwrite its
    // status.
    if (told.type === "adopted") {
      count(names.id(told.sessionId));
      this.#adopt(workspaceId, told.draftId, told.sessionId, told.turnId);
      return;
    }
    const pending = this.#pending.get(told.key);
    // The key is a draft's only while a start of this workspace waits under it and has no session
    // yet. A follow-up is also filed under its session id, hence the comparison with draftId.
    const isDraft =
      pending?.workspaceId === workspaceId &&
      pending.options.draftId === told.key &&
      pending.sessionId === undefined;
    const id = isDraft ? told.key : names.id(told.key);
    count(id);
    const event = names.event(told.event);
    this.#note(id, event);
    // Agent events carry the turn they belong to, and the sink gets it with them; the rest are
    // told by session alone.
    if (told.type === "agent") void this.#sink.event(id, event, told.turnId);
    else this.#tell(id, event);
  }

  #note(id: string, event: AgentEvent): void {
    if (event.type === "subagent-run") {
      // Replaces the run with the same id and puts it last, so a run appears once however often it
      // is reported.
      const others = this.listSubagentRuns(id).filter((run) => run.id !== event.run.id);
      this.#runs.set(id, [...others, event.run]);
    }
    // Running is the only status that sets the mark. Any other status, and done on its own,
    // removes it.
    if (event.type === "status" && event.status === "running") this.#running.add(id);
    else if (event.type === "status" || event.type === "done") this.#running.delete(id);
  }

  #pendingTurn(workspaceId: string, draftId: string, turnId: string): PendingStart | undefined {
    const pending = this.#pending.get(draftId);
    // The draft alone is not enough: the same draft may be pending with another turn by the time
    // an old one is reported.
    const isIt = pending?.workspaceId === workspaceId && pending.options.turnId === turnId;
    return isIt ? pending : undefined;
  }

  /** The draft is a session from now on. The same turn is adopted once, however often that is told. */
  #adopt(workspaceId: string, draftId: string, innerId: string, turnId: string): string {
    this.#assertAlive();
    // The separator keeps the parts apart: without it, \"a\" with \"bc\" and \"ab\" with \"c\"
    // would give the same key.
    const key = [workspaceId, draftId, turnId].join("\0");
    const known = this.#adopted.get(key);
    if (known !== undefined) {
      // Told again with the same session, the turn keeps its id and nothing else happens. With
      // another session it must not be joined to either.
      if (known === remoteSessionId(workspaceId, innerId)) return known;
      throw new Error("Remote turn identity changed after adoption.");
    }
    const pending = this.#pendingTurn(workspaceId, draftId, turnId);
    // Comes before the other changes: if the registry refuses, the running mark and #adopted are
    // untouched and the turn can still be adopted when it is told again.
    const id = this.#register(workspaceId, innerId, pending?.options);
    // From here on #take no longer treats the draft's key as a draft.
    if (pending) pending.sessionId = id;
    if (this.#running.delete(draftId)) this.#running.add(id);
    this.#adopted.set(key, id);
    // A Map yields its keys in the order of insertion, so the first is the oldest. The default
    // only satisfies the type, since a key was just added.
    const [oldest = key] = this.#adopted.keys();
    if (this.#adopted.size > MOST_ADOPTED) this.#adopted.delete(oldest);
    this.#sink.adopted(draftId, id, turnId);
    this.#sink.sessionsChanged();
    if (pending?.controller.signal.aborted) {
      // Whoever cancelled has gone on; the host ends the turn if it can be reached.
      pending.connection?.request("agent/cancel", { sessionId: innerId }).catch(() => undefined);
    }
    return id;
  }

  /** Writes down what is known of a remote session, and answers what it is called here. */
  #register(
    workspaceId: string,
    innerId: string,
    options: AgentStartOptions | undefined,
    summary?: RemoteSessionSummary,
  ): string {
    const workspace = this.#workspaces.get(workspaceId);
    if (!workspace) throw unknownWorkspace();
    const { target, root, serverId, cwd } = workspace;
    const id = remoteSessionId(workspaceId, innerId);
    const known = this.#registry.readRegistry().get(id);
    const link = known?.remote;
    // An id that now leads to another folder or server is refused rather than relinked. A link
    // without a server id is accepted and gets the present one below.
    if (link && (link.root !== root || (link.serverId !== undefined && link.serverId !== serverId))) {
      throw otherServer();
    }
    const model = options?.model ?? summary?.model ?? known?.model;
    // Starts from the known entry, so fields not named here survive, and a known title wins over
    // the host's. updatedAt moves only for a turn started here: with 100 stored and a clock at
    // 500, a reconcile leaves 100 and a follow-up writes 500.
    const entry: SessionRegistryEntry = {
      ...known,
      cwd,
      title: known?.title ?? summary?.title ?? sessionTitle(options?.prompt ?? ""),
      createdAt: known?.createdAt ?? this.#now(),
      updatedAt: options ? this.#now() : (known?.updatedAt ?? this.#now()),
      harness: "vorq-remote",
      remote: { workspaceId, sessionId: innerId, target, root, ...(serverId !== undefined && { serverId }) },
      ...(model !== undefined && { model }),
      ...(!known && options?.goal && { goal: options.goal }),
    };
    // After each loss of the connection all sessions of the host come by here.
    if (!isDeepStrictEqual(entry, known) && !this.#registry.saveRegistry({ [id]: entry })) {
      throw new Error(t("Não foi possível salvar a sessão remota.", "Could not save the remote session."));
    }
    return id;
  }

  /** A conversation that was left at a turn goes on there as another session, in place of the old one or beside it. */
  #listFork(sessionId: string, innerId: string, keepSource: boolean): string {
    const entry = this.#entry(sessionId);
    const id = remoteSessionId(entry.remote.workspaceId, innerId);
    // The fork inherits the title, folder and model of its source; its link differs only in the
    // host's session id.
    const fork = { ...entry, remote: { ...entry.remote, sessionId: innerId }, updatedAt: this.#now() };
    // Beside its source the fork starts neither archived nor pinned. In place of it, it keeps both
    // as they were.
    const isSaved = keepSource
      ? this.#registry.saveRegistry({ [id]: { ...fork, archived: false, pinned: false } })
      : this.#registry.replaceRegistryEntry(sessionId, id, fork);
    if (!isSaved) throw new Error("Could not save the rewound remote session.");
    // The old id has left the registry, so its running mark would belong to nobody.
    if (!keepSource) this.#running.delete(sessionId);
    this.#sink.sessionsChanged();
    return id;
  }

  /**
   * The common way out for calls on an existing session. It returns the raw answer, still with the
   * host's ids; callers that need local ones translate it.
   */
  async #request(sessionId: string, method: string, params: object = {}): Promise<unknown> {
    const { remote } = this.#entry(sessionId);
    const { workspaceId, root, serverId, sessionId: innerId } = remote;
    const connection = await this.#connection(workspaceId);
    const known = this.#workspaces.get(workspaceId);
    const { identity } = connection;
    // The link, the workspace's record and the connected host must agree on the root, and on the
    // server id if the link has one. This is checked on each request, because a workspace may lead
    // elsewhere than when the session was written down.
    const isSame =
      [known?.root, identity.root].every((other) => other === root) &&
      (serverId === undefined || [known?.serverId, identity.serverId].every((other) => other === serverId));
    if (!isSame) throw otherServer();
    // The session id is spread last, so nothing in params can replace it. Cancel, for example,
    // goes out as agent/cancel.
    return connection.request(`agent/${method}`, { ...params, sessionId: innerId });
  }

  /**
   * Reads the registry anew on each call, so a session removed meanwhile is noticed. Entries of
   * other harnesses are refused like missing ones.
   */
  #entry(sessionId: string): RemoteEntry {
    const entry = this.#registry.readRegistry().get(sessionId);
    if (entry?.harness === "vorq-remote" && entry.remote) return entry as RemoteEntry;
    throw new Error(t("Sessão remota não encontrada.", "Remote session not found."));
  }

  #assertAlive(): void {
    if (this.#isDisposed) throw new Error("Remote harness is disposed.");
  }
}

/**
 * A function, so that the text is chosen when the error is made and follows the language set at
 * that time.
 */
const unknownWorkspace = () => new Error(t("Conexão remota não encontrada.", "Remote connection not found."));

const otherServer = () =>
  new Error(
    t(
      "A identidade da sessão remota não corresponde ao servidor.",
      "The remote session identity does not match the server.",
    ),
  );
