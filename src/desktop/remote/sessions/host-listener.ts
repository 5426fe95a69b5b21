import type { RemoteRuntimeEvent, RemoteSessionSummary } from "../../../host/remote/protocol/frames.ts";
import type { AgentSink } from "../../../host/runners/session-runner.ts";
import { ToldElsewhere } from "../../../host/runners/told-elsewhere.ts";
import { inTurns } from "../../../host/waiting/in-turns.ts";
import { unlessAborted } from "../../../host/waiting/unless-aborted.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type { AgentEvent, SessionTimeline, TurnStatus } from "../../../shared/protocol/agent-events.ts";
import type { RemoteWorkspace } from "../../../shared/remote/remote-workspace.ts";
import type { RemoteConnection } from "../connection/connect.ts";
import { RemoteRpcError } from "../connection/transport.ts";
import type { RemoteWorkspaces } from "../workspaces/workspaces.ts";
import type { PendingStart, PendingStarts } from "./pending-starts.ts";
import { type SessionNames, sessionNames } from "./session-ids.ts";
import type { SessionProgress } from "./session-progress.ts";
import { MOST_LISTED, type RemoteSessionRecords } from "./session-records.ts";
import { turnCancelled } from "./start-recovery.ts";

/** One connection whose events are followed. */
interface Binding {
  readonly connection: RemoteConnection;
  readonly names: SessionNames;
  /** Settles when the sessions here match those of the host. */
  ready: Promise<void>;
  unsubscribe(): void;
  /** The sessions that events have told of. For those that came before the host's list, the list is out of date. */
  readonly heard: Set<string>;
  hasList: boolean;
}

interface HostListenerOptions {
  workspaces: Pick<
    RemoteWorkspaces,
    "list" | "get" | "connection" | "disconnect" | "isHeld" | "subscribeStatus"
  >;
  records: RemoteSessionRecords;
  starts: PendingStarts;
  progress: SessionProgress;
  /** How often to try again to reach a host that was lost while its agents worked. */
  lookEveryMs: number;
}

/** Listens to the hosts that are connected, and keeps the sessions here in step with what they say. */
export class HostListener {
  readonly #sink: AgentSink;
  readonly #options: HostListenerOptions;
  readonly #bindings = new Map<string, Binding>();
  /** When a lost host is looked for next. */
  readonly #looks = new Map<string, NodeJS.Timeout>();
  /** Turns that were stopped on their way to a host which has not confirmed that: it may have begun with them. */
  readonly #stopped = new Set<PendingStart>();
  /** By workspace. */
  readonly #told = new Map<string, ToldElsewhere>();
  /** The workspaces whose sessions have their present ids here. Later changes of ids are answers to requests. */
  readonly #met = new Set<string>();
  readonly #unsubscribe: () => void;
  #isDisposed = false;

  constructor(sink: AgentSink, options: HostListenerOptions) {
    this.#sink = sink;
    this.#options = options;
    const { workspaces, progress } = options;
    const follow = ({ id, status }: RemoteWorkspace) => {
      // The person has disconnected it, or is connecting it anew.
      if (status === "disconnected" && !workspaces.isHeld(id)) this.noteAsked(id);
      if (status === "connected") this.#connect(id);
      this.#lookLater(id);
      if (!workspaces.get(id)) for (const session of progress.atWorkIn(id)) this.#giveUp(session);
    };
    this.#unsubscribe = workspaces.subscribeStatus(follow);
    for (const { id, status } of workspaces.list()) {
      if (status === "connected" || progress.atWorkIn(id).length > 0) this.#connect(id);
    }
  }

  /** The workspace's connection, when everything that it tells is heard. */
  async connection(workspaceId: string, signal?: AbortSignal): Promise<RemoteConnection> {
    // A window that only reads must not bring it back.
    if (this.#told.get(workspaceId)?.isTooMuch) throw new Error(tellsWithoutEnd());
    const connection = await this.#options.workspaces.connection(workspaceId, signal);
    this.assertAlive();
    const known = this.#bindings.get(workspaceId);
    const { ready } = known?.connection === connection ? known : this.#bind(workspaceId, connection);
    await unlessAborted(ready, signal, turnCancelled);
    return connection;
  }

  /** Stops a turn on its way to its host. A host that is out of reach hears of it as soon as it is back. */
  async stop(pending: PendingStart): Promise<void> {
    pending.controller.abort();
    // Without a connection it has not left yet.
    if (!pending.connection) return;
    this.#stopped.add(pending);
    const connection = this.#bindings.get(pending.workspaceId)?.connection ?? pending.connection;
    await this.#tellStopped(pending, connection);
  }

  /** The person has asked for something there. */
  noteAsked(workspaceId: string): void {
    this.#told.get(workspaceId)?.beginAnew();
  }

  assertAlive(): void {
    if (this.#isDisposed) throw new Error("Remote harness is disposed.");
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#unsubscribe();
    for (const look of this.#looks.values()) clearTimeout(look);
    for (const { unsubscribe } of this.#bindings.values()) unsubscribe();
  }

  /** A failure is reported to the next request that needs the connection. */
  #connect = (workspaceId: string) => void this.connection(workspaceId).catch(() => undefined);

  /**
   * Plans to look for a lost host again if the person waits for agents there to go on or to stop: no request may come
   * that would reconnect.
   */
  #lookLater(workspaceId: string): void {
    const { workspaces, progress, lookEveryMs } = this.#options;
    clearTimeout(this.#looks.get(workspaceId));
    const { status = "" } = workspaces.get(workspaceId) ?? {};
    const isLost = ["error", "disconnected"].includes(status) && workspaces.isHeld(workspaceId);
    const isAwaited = progress.atWorkIn(workspaceId).length > 0 || this.#stoppedIn(workspaceId).length > 0;
    if (!isLost || !isAwaited) return;
    this.#looks.set(workspaceId, setTimeout(this.#connect, lookEveryMs, workspaceId).unref());
  }

  #bind(workspaceId: string, connection: RemoteConnection): Binding {
    this.#bindings.get(workspaceId)?.unsubscribe();
    const binding: Binding = {
      connection,
      names: sessionNames(workspaceId),
      ready: Promise.resolve(),
      unsubscribe: connection.subscribe((event) => this.#take(workspaceId, binding, event)),
      heard: new Set(),
      hasList: false,
    };
    this.#bindings.set(workspaceId, binding);
    binding.ready = this.#reconcile(workspaceId, binding).catch((error) => {
      if (this.#isCurrent(workspaceId, binding)) this.#bindings.delete(workspaceId);
      binding.unsubscribe();
      throw error;
    });
    return binding;
  }

  #stoppedIn = (workspaceId: string) =>
    [...this.#stopped].filter((pending) => pending.workspaceId === workspaceId);

  async #tellStopped(pending: PendingStart, connection: RemoteConnection): Promise<void> {
    const { draftId, turnId } = pending.options;
    try {
      await connection.request("agent/cancelDraft", { draftId, turnId });
    } catch (error) {
      // Without an answer, the next connection tells it again.
      if (!(error instanceof RemoteRpcError)) return this.#lookLater(pending.workspaceId);
      this.#stopped.delete(pending);
      throw error;
    }
    this.#stopped.delete(pending);
  }

  #isCurrent = (workspaceId: string, binding: Binding) =>
    !this.#isDisposed && this.#bindings.get(workspaceId) === binding;

  /** Tells how every session stands on the host, unless an event has told something newer meanwhile. */
  async #reconcile(workspaceId: string, binding: Binding): Promise<void> {
    const { records, progress } = this.#options;
    const isUnchanged = (id: string) => !binding.heard.has(id);
    for (const pending of this.#stoppedIn(workspaceId)) {
      this.#tellStopped(pending, binding.connection).catch(() => undefined);
    }
    const answer = (await binding.connection.request("agent/sessions")) as RemoteSessionSummary[];
    // Each once, however often the host names it.
    const there = [...new Map(answer.map((summary) => [summary.sessionId, summary])).values()];
    if (!this.#isCurrent(workspaceId, binding)) return;
    if (!this.#met.has(workspaceId)) {
      const takeTurns = inTurns();
      for (const [from, to] of records.followIds(workspaceId, there)) {
        await takeTurns();
        this.#sink.moved?.(from, to);
      }
      this.#met.add(workspaceId);
      if (!this.#isCurrent(workspaceId, binding)) return;
    }
    const adopted = new Set(there.filter((summary) => this.#adopt(workspaceId, summary)));
    const others = there.filter((summary) => !adopted.has(summary));
    const present = new Set<string>();
    for (const summary of [...adopted, ...records.writeAll(workspaceId, others)]) {
      const id = binding.names.id(summary.sessionId);
      present.add(id);
      // A session that ran when it was last heard of and no longer does has ended while the connection was down, or
      // with the host's program.
      const wasRunning = progress.isRunning(id);
      // If the cards can't be read now, the next connection tells them.
      if (summary.running || progress.isAtWork(id))
        this.#tellPresent(workspaceId, binding, summary.sessionId).catch(() => undefined);
      // The turn that was followed here before a restart began with the last request.
      const since = wasRunning ? records.all().get(id)?.updatedAt : undefined;
      if (isUnchanged(id) && summary.running) this.#tellStatus(id, "running", since);
      // If the start itself got no answer, nothing has been heard of its turn.
      else if (isUnchanged(id) && (wasRunning || adopted.has(summary)))
        this.#tellStatus(id, summary.ended ?? "error");
      this.#tell(id, { type: "timeline-invalidated" });
    }
    for (const [id, { remote }] of records.all()) {
      const isGone = remote?.workspaceId === workspaceId && !present.has(id);
      if (!isGone || !isUnchanged(id) || !progress.isAtWork(id)) continue;
      this.#giveUp(id);
      this.#tell(id, { type: "timeline-invalidated" });
    }
    binding.hasList = true;
    this.#sink.sessionsChanged();
  }

  /** Whether the host may speak of this session: of any until its list has come, then only of those listed here. */
  #isHeard({ heard, hasList }: Binding, id: string): boolean {
    const isEarly = !hasList && heard.size < MOST_LISTED;
    const isHeard = heard.has(id) || isEarly || this.#options.records.all().has(id);
    if (isHeard) heard.add(id);
    return isHeard;
  }

  /**
   * Tells what a session at work does, and the questions and permissions that came up while the connection was down.
   * An open session reads them with its timeline; the others would never show them.
   */
  async #tellPresent(workspaceId: string, binding: Binding, innerId: string): Promise<void> {
    const { connection, names } = binding;
    const wanted = { sessionId: innerId, part: "steps" };
    const there = (await connection.request("agent/timeline", wanted)) as SessionTimeline;
    const { runs, questions = [], permissions = [] } = names.timeline(there);
    if (!this.#isCurrent(workspaceId, binding)) return;
    const id = names.id(innerId);
    const ended = runs ? this.#options.progress.noteRuns(id, runs) : [];
    for (const run of ended) this.#tell(id, { type: "subagent-run", run });
    const last = there.entries.at(-1);
    if (last?.kind === "tool" && last.tool.output === undefined && !binding.heard.has(id)) {
      const { callId, name, args } = last.tool;
      this.#tell(id, { type: "tool-start", callId, name, args });
    }
    for (const request of questions) this.#tell(id, { type: "question-asked", request });
    for (const request of permissions) this.#tell(id, { type: "permission-asked", request });
  }

  /** Whether the session belongs to a start whose answer is still missing; its draft then becomes this session. */
  #adopt(workspaceId: string, summary: RemoteSessionSummary): boolean {
    const { starts } = this.#options;
    const { draftId = "", turnId = "", sessionId, accepted } = summary;
    if (!accepted || !starts.ofTurn(workspaceId, draftId, turnId)) return false;
    starts.adopt(workspaceId, draftId, sessionId, turnId);
    return true;
  }

  /** Settles when the windows have taken the event. */
  #take(workspaceId: string, binding: Binding, told: RemoteRuntimeEvent): unknown {
    if (!this.#isCurrent(workspaceId, binding)) return undefined;
    const { records, starts, progress } = this.#options;
    const { names } = binding;
    if (told.type === "sessions") {
      this.#sink.sessionsChanged();
      return undefined;
    }
    if (told.type === "adopted") {
      const { draftId, sessionId, turnId } = told;
      const id = names.id(sessionId);
      const isOwn = starts.ofTurn(workspaceId, draftId, turnId) !== undefined;
      // Other desktops begin sessions too. A draft that the host once refused may have become a session elsewhere.
      const begun = { sessionId, title: "", cwd: "", running: true, formerIds: [draftId] };
      if (!isOwn && records.writeAll(workspaceId, [begun]).length === 0) return undefined;
      binding.heard.add(id);
      if (isOwn) starts.adopt(workspaceId, draftId, sessionId, turnId);
      else this.#sink.sessionsChanged();
      return undefined;
    }
    const pending = starts.get(told.key);
    const isDraft =
      pending?.workspaceId === workspaceId &&
      pending.options.draftId === told.key &&
      pending.sessionId === undefined;
    const id = isDraft ? told.key : names.id(told.key);
    if (!isDraft && !this.#isHeard(binding, id)) return undefined;
    const event = names.event(told.event);
    if (!this.#toldBy(workspaceId).note(event)) {
      return this.#options.workspaces.disconnect(workspaceId, tellsWithoutEnd());
    }
    progress.note(id, event);
    return told.type === "agent"
      ? this.#sink.event(id, event, told.turnId)
      : this.#sink.sessionEvent(id, event);
  }

  #toldBy(workspaceId: string): ToldElsewhere {
    const told = this.#told.get(workspaceId) ?? new ToldElsewhere();
    this.#told.set(workspaceId, told);
    return told;
  }

  /** No event will end the session: its host no longer has it, or its folder was given up. */
  #giveUp(id: string): void {
    const { progress } = this.#options;
    for (const [, end] of progress.cards(id)) this.#tell(id, end);
    this.#tellStatus(id, "idle");
    progress.forget(id);
  }

  #tellStatus(id: string, status: TurnStatus, since?: number): void {
    this.#tell(id, { type: "status", status, ...(since !== undefined && { since }) });
    if (status !== "running") this.#tell(id, { type: "done" });
  }

  #tell(id: string, event: AgentEvent): void {
    this.#options.progress.note(id, event);
    void this.#sink.sessionEvent(id, event);
  }
}

const tellsWithoutEnd = () =>
  t(
    "O host mandou mais texto do que cabe nas janelas.",
    "The host sent more text than the windows can hold.",
  );
