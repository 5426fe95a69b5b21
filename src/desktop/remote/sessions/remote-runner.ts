/*
 * Runs agent sessions on remote hosts as a front over four helpers that share state: records for
 * the registry entries, progress for what runs and waits, starts for turns not yet answered, and
 * the host listener for connections and events. A start is filed as pending, submitted once and
 * adopted under a local id. Calls on an existing session go through one request method, which
 * checks the host's identity and may ask a second time after a lost connection. Answers that
 * contain session ids are translated before they are returned.
 */
import { randomUUID } from "node:crypto";
import { KEEPS_MODES, KNOWS_REQUESTS } from "../../../host/remote/protocol/frames.ts";
import type {
  AgentSink,
  AgentStartOptions,
  AgentStartResult,
  SessionModes,
  SessionRunner,
  SteerOptions,
} from "../../../host/runners/session-runner.ts";
import { OwnTurnError } from "../../../host/runners/turn-errors.ts";
import type { SessionRegistry } from "../../../host/sessions/registry-entry.ts";
import { moveRegistryEntries, readRegistry, saveRegistry } from "../../../host/sessions/registry-store.ts";
import type { PermissionReply, QuestionAnswers } from "../../../shared/interactions/interaction-requests.ts";
import { t } from "../../../shared/language/ui-language.ts";
import type {
  BranchResult,
  CompactResult,
  RewindResult,
  SessionTimeline,
  SubagentDetails,
  TurnRestorePreview,
  TurnRestoreResult,
} from "../../../shared/protocol/agent-events.ts";
import { type RemoteSessionLink, remoteWorkspaceId } from "../../../shared/sessions/remote-target.ts";
import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { KnownEntries } from "../../../shared/timeline/known-entries.ts";
import type { TimelinePart } from "../../../shared/timeline/timeline-part.ts";
import type { RemoteConnection } from "../connection/connect.ts";
import { isGone } from "../connection/remote-backend.ts";
import { RemoteRpcError } from "../connection/transport.ts";
import type { RemoteWorkspaces } from "../workspaces/workspaces.ts";
import { HostListener } from "./host-listener.ts";
import { type PendingStart, PendingStarts } from "./pending-starts.ts";
import { sessionNames } from "./session-ids.ts";
import { SessionProgress } from "./session-progress.ts";
import {
  otherServer,
  type RegistryAccess,
  RemoteSessionRecords,
  unknownWorkspace,
} from "./session-records.ts";
import { connectAgain, type LostHost, recoverStart, turnCancelled } from "./start-recovery.ts";

interface RemoteRunnerOptions {
  workspaces: RemoteWorkspaces;
  registry?: RegistryAccess;
  now?: () => number;
  /** How often to try again to reach a host that was lost while its agents worked. */
  lookEveryMs?: number;
}

/**
 * In milliseconds; used when the options name no other interval.
 */
const LOOK_EVERY_MS = 15_000;
/** Requests that only read: they may be repeated, so the host need not remember their long answers. */
const READING = ["timeline", "subagentDetails", "changedFiles", "planTurnRestore"];

/**
 * Sessions on other hosts. Their agents run there, whether this desktop is connected or not: it asks, listens, and keeps
 * its own list of sessions in step.
 */
export class RemoteRunner implements SessionRunner {
  readonly #sink: AgentSink;
  readonly #workspaces: RemoteWorkspaces;
  readonly #records: RemoteSessionRecords;
  /**
   * Shared with the starts and the host listener, so a change noted by one of them is seen by all.
   */
  readonly #progress: SessionProgress;
  readonly #starts: PendingStarts;
  readonly #hosts: HostListener;

  constructor(
    sink: AgentSink,
    {
      workspaces,
      registry = { readRegistry, saveRegistry, moveRegistryEntries },
      now = Date.now,
      lookEveryMs = LOOK_EVERY_MS,
    }: RemoteRunnerOptions,
  ) {
    this.#sink = sink;
    this.#workspaces = workspaces;
    // Built in the order of dependence: the starts need the records and the progress, and the host
    // listener needs all three.
    const progress = new SessionProgress(workspaces);
    this.#progress = progress;
    const records = new RemoteSessionRecords(registry, workspaces, now);
    const starts = new PendingStarts(sink, records, progress);
    this.#records = records;
    this.#starts = starts;
    this.#hosts = new HostListener(sink, { workspaces, records, starts, progress, lookEveryMs });
  }

  async start(options: AgentStartOptions): Promise<AgentStartResult> {
    this.#hosts.assertAlive();
    const { draftId, turnId, sessionId } = options;
    // Throws for a follow-up whose session is not on record. A new conversation has no link and
    // takes its workspace from cwd.
    const link = sessionId === undefined ? undefined : this.#records.get(sessionId).remote;
    const workspaceId = link?.workspaceId ?? remoteWorkspaceId(options.cwd);
    if (!workspaceId) throw new Error(t("Selecione uma conexão remota.", "Choose a remote connection."));
    if (!this.#workspaces.get(workspaceId)) throw unknownWorkspace();
    this.#hosts.noteAsked(workspaceId);
    const pending: PendingStart = { workspaceId, options, controller: new AbortController() };
    // The connection, the submission and the adoption all happen within during, so the start can
    // be found by cancel for as long as any of them lasts.
    return this.#starts.during(pending, async () => {
      const { signal } = pending.controller;
      pending.connection = await this.#hosts.connection(workspaceId, signal);
      // The last check before the turn leaves this machine.
      if (signal.aborted) throw turnCancelled();
      // Compared only if the link holds a server id; a link without one has nothing to compare.
      if (link?.serverId !== undefined && pending.connection.identity.serverId !== link.serverId) {
        throw new Error("Remote session server identity changed.");
      }
      const result = await this.#submit(pending, link);
      // Submitting can take long and the runner may be disposed meanwhile; a turn must not be
      // adopted after that.
      this.#hosts.assertAlive();
      return { ...result, sessionId: this.#starts.adopt(workspaceId, draftId, result.sessionId, turnId) };
    });
  }

  async steer(sessionId: string, prompt: string, options?: SteerOptions): Promise<{ accepted: boolean }> {
    const { workspaceId } = this.#records.get(sessionId).remote;
    // Told to the listener before the connection is asked for, as in start.
    this.#hosts.noteAsked(workspaceId);
    // A host that can't be reached has not got the message.
    await this.#hosts.connection(workspaceId);
    // Only failures after the connection stood are caught here. The message may then have reached
    // the host or not, so the loss is shown as an error event and the call answers that it was not
    // accepted.
    try {
      return (await this.#request(sessionId, "steer", { prompt, ...options })) as { accepted: boolean };
    } catch (error) {
      // The host itself refused, so the caller gets that answer.
      if (error instanceof RemoteRpcError) throw error;
      void this.#sink.sessionEvent(sessionId, { type: "error", message: errorMessage(error) });
      return { accepted: false };
    }
  }

  /**
   * A pending start is stopped through the listener, which can act on a turn without a session id;
   * otherwise the session is cancelled on its host. Progress is noted only after that has
   * succeeded.
   */
  async cancel(sessionId: string): Promise<void> {
    const pending = this.#starts.get(sessionId);
    if (!pending) {
      await this.#workspaces.awaited(this.#request(sessionId, "cancel"));
      this.#progress.noteStopped(sessionId);
      return;
    }
    await this.#workspaces.awaited(this.#hosts.stop(pending));
    // Once the host has named the session, its progress is kept under that id, even if the cancel
    // came by draft.
    this.#progress.noteStopped(pending.sessionId ?? sessionId);
  }

  async close(sessionId: string): Promise<void> {
    const { remote } = this.#records.get(sessionId);
    // A folder that was given up can't be reached; its sessions are only listed here.
    if (!this.#workspaces.isForgotten(remote.workspaceId)) {
      // An error that isGone recognises for this target must not keep the session listed, since no
      // later attempt could close it there. Any other error leaves the record in place.
      await this.#request(sessionId, "close").catch((error) => {
        if (!isGone(remote.target, error)) throw error;
      });
    }
    this.#records.remove(sessionId);
    this.#progress.forget(sessionId);
    this.#sink.sessionsChanged();
  }

  async compact(sessionId: string): Promise<CompactResult> {
    return (await this.#request(sessionId, "compact")) as CompactResult;
  }

  async changedFiles(sessionId: string): Promise<string[]> {
    return (await this.#request(sessionId, "changedFiles")) as string[];
  }

  async planTurnRestore(sessionId: string, turnIndex: number): Promise<TurnRestorePreview> {
    return (await this.#request(sessionId, "planTurnRestore", { turnIndex })) as TurnRestorePreview;
  }

  async restoreTurn(sessionId: string, turnIndex: number, asOf?: string): Promise<TurnRestoreResult> {
    // Sent only when given, so the host sees no empty field.
    const params = { turnIndex, ...(asOf && { asOf }) };
    return (await this.#request(sessionId, "restoreTurn", params)) as TurnRestoreResult;
  }

  async rewindTurn(
    sessionId: string,
    turnIndex: number,
    restoreFiles: boolean,
    asOf?: string,
  ): Promise<RewindResult> {
    const params = { turnIndex, restoreFiles, ...(asOf && { asOf }) };
    const result = (await this.#request(sessionId, "rewindTurn", params)) as RewindResult;
    // The conversation was rewound in place and keeps its id; there is no fork to list.
    if (!result.forked || !result.sessionId) return result;
    return { ...result, sessionId: this.#listFork(sessionId, result.sessionId, false) };
  }

  async branch(sessionId: string, turnIndex: number, keepSource = false): Promise<BranchResult> {
    const result = (await this.#request(sessionId, "branch", { turnIndex, keepSource })) as BranchResult;
    // The host's answer names the new session by its own id, which is replaced with the local one
    // from the records.
    return { ...result, sessionId: this.#listFork(sessionId, result.sessionId, keepSource) };
  }

  async replyQuestion(sessionId: string, requestId: string, answers: QuestionAnswers): Promise<void> {
    await this.#request(sessionId, "replyQuestion", { requestId, answers });
  }

  async rejectQuestion(sessionId: string, requestId: string): Promise<void> {
    await this.#request(sessionId, "rejectQuestion", { requestId });
  }

  /** Permission rules belong to this machine, so an answer for a remote session never makes one. */
  async replyPermission(sessionId: string, requestId: string, reply: PermissionReply): Promise<undefined> {
    await this.#request(sessionId, "replyPermission", { requestId, reply });
  }

  async rejectPermission(sessionId: string, requestId: string): Promise<undefined> {
    await this.#request(sessionId, "rejectPermission", { requestId });
  }

  /**
   * Nobody awaits this, so a failure is told as an error event. The record changes only after the
   * host has accepted the model.
   */
  setModel(sessionId: string, model: string): void {
    const set = async () => {
      await this.#request(sessionId, "setModel", { model });
      this.#records.setModel(sessionId, model);
    };
    set().catch((error) => {
      void this.#sink.sessionEvent(sessionId, { type: "error", message: errorMessage(error) });
    });
  }

  async setModes(sessionId: string, modes: SessionModes): Promise<void> {
    // The connection is needed first, because the host's capabilities are known from its identity.
    const { identity } = await this.#hosts.connection(this.#records.get(sessionId).remote.workspaceId);
    // Hosts of earlier versions get them with the next request.
    if (identity.capabilities.includes(KEEPS_MODES)) await this.#request(sessionId, "setModes", modes);
  }

  /**
   * Besides returning the timeline, this corrects what is kept here: runs that changed are told,
   * and cards that are no longer open on the host are ended.
   */
  async timeline(sessionId: string, part?: TimelinePart): Promise<SessionTimeline> {
    const { remote } = this.#records.get(sessionId);
    // One that comes up from now on may be missing in the answer.
    const cards = this.#progress.cards(sessionId);
    const there = (await this.#request(sessionId, "timeline", { ...(part && { part }) })) as SessionTimeline;
    const timeline = sessionNames(remote.workspaceId).timeline(there);
    const { runs, questions = [], permissions = [], historyUnavailable } = timeline;
    // Without runs in the answer nothing is noted. Otherwise noteRuns picks those that are to be
    // told as events.
    for (const run of runs ? this.#progress.noteRuns(sessionId, runs) : []) {
      void this.#sink.sessionEvent(sessionId, { type: "subagent-run", run });
    }
    // The ids still open on the host. If q1 and p1 were open here before the request and the
    // answer holds only p1, the end kept for q1 is noted and told. When the history is
    // unavailable, a missing card proves nothing and none is ended.
    const open = new Set([...questions, ...permissions].map(({ id }) => id));
    // The host may have started anew, or another desktop has answered: the session would seem to wait for good.
    const gone = historyUnavailable ? [] : cards.filter(([id]) => !open.has(id));
    for (const [, end] of gone) {
      // Noted before it is told, so a listener that asks back finds the card closed.
      this.#progress.note(sessionId, end);
      void this.#sink.sessionEvent(sessionId, end);
    }
    return timeline;
  }

  listSubagentRuns(sessionId: string): SubagentRun[] {
    return this.#progress.runs(sessionId);
  }

  async subagentDetails(sessionId: string, runId: string, known?: KnownEntries): Promise<SubagentDetails> {
    const { remote } = this.#records.get(sessionId);
    // The entries the caller already has are passed along only if it named them.
    const asked = { runId, ...(known && { known }) };
    const there = (await this.#request(sessionId, "subagentDetails", asked)) as SubagentDetails;
    return sessionNames(remote.workspaceId).details(there);
  }

  async cancelSubagent(sessionId: string, runId: string): Promise<void> {
    await this.#request(sessionId, "cancelSubagent", { runId });
  }

  activeSessions(registry: SessionRegistry): Set<string> {
    // A draft is not in the registry yet; the second argument lets its mark stay while its start
    // is pending.
    return this.#progress.active(registry, (id) => this.#starts.get(id) !== undefined);
  }

  /** Turns go on at their hosts; only starts that have not reached one are given up. */
  dispose(): void {
    this.#hosts.dispose();
    this.#starts.dispose();
  }

  /**
   * Hands the turn over. If the answer is lost on the way, only the answer is asked for again: the turn is sent once.
   */
  async #submit(pending: PendingStart, link: RemoteSessionLink | undefined): Promise<AgentStartResult> {
    const { workspaceId, options, connection } = pending;
    const { draftId, turnId } = options;
    const { signal } = pending.controller;
    // The same options in the host's terms: its own root as the folder and, for a follow-up, its
    // own session id.
    const there = {
      ...options,
      cwd: this.#workspaces.get(workspaceId)?.root,
      ...(link && { sessionId: link.sessionId }),
    };
    try {
      return (await connection?.request("agent/start", { options: there }, signal)) as AgentStartResult;
    } catch (error) {
      // The host reports that the session is at work already. This is checked before the general
      // case, so callers can tell it from other refusals by its type.
      if (error instanceof RemoteRpcError && error.isAtWork) throw new OwnTurnError();
      // A cancelled start and a host's refusal are final. Only a failure without an answer leaves
      // the turn's fate open and is worth recovering.
      if (signal.aborted || error instanceof RemoteRpcError) throw error;
      const host = this.#lostHost(workspaceId, signal);
      // Wraps the plain reconnect so that the pending start always holds the latest connection,
      // which a cancel during recovery needs.
      const reconnect = async () => {
        pending.connection = await host.reconnect();
        return pending.connection;
      };
      const result = await recoverStart({ draftId, turnId, signal, host: { ...host, reconnect } });
      // With no result found, the first error is thrown, as it tells what went wrong.
      if (result) return result;
      throw error;
    }
  }

  /**
   * What recovery needs to know of a lost host. isWanted is asked afresh each time it is called,
   * so trying can end once the workspace is no longer held.
   */
  #lostHost = (workspaceId: string, signal?: AbortSignal): LostHost => ({
    isWanted: () => this.#workspaces.isHeld(workspaceId),
    reconnect: () => this.#hosts.connection(workspaceId, signal),
  });

  /**
   * If the records can't write the fork, this throws before any progress is forgotten. Progress of
   * the source goes only when the fork takes its place.
   */
  #listFork(sessionId: string, innerId: string, keepSource: boolean): string {
    const id = this.#records.writeFork(sessionId, innerId, keepSource);
    if (!keepSource) this.#progress.forget(sessionId);
    this.#sink.sessionsChanged();
    return id;
  }

  /**
   * Asks again when the connection was lost. By the request's name the host knows it and carries it out only once.
   */
  async #request(sessionId: string, method: string, params: object = {}): Promise<unknown> {
    const { remote } = this.#records.get(sessionId);
    const isReading = READING.includes(method);
    if (!isReading) this.#hosts.noteAsked(remote.workspaceId);
    // Made once, outside ask, so that the second attempt carries the same name. A new name would
    // make the host carry the request out twice.
    const name = isReading ? {} : { requestName: randomUUID() };
    // The identity is checked for each connection used, because the one after a loss might lead to
    // another server. The session id is spread last and can't be overridden by params.
    const ask = (connection: RemoteConnection) => {
      this.#refuseOther(remote, connection);
      return connection.request(`agent/${method}`, { ...params, ...name, sessionId: remote.sessionId });
    };
    const connection = await this.#hosts.connection(remote.workspaceId);
    try {
      // The await matters: without it a rejected request would pass by the catch below.
      return await ask(connection);
    } catch (error) {
      const isAnswer = error instanceof RemoteRpcError;
      // An answer, even a refusal, is never asked for again. A host without this capability could
      // not recognise a repeat, so the loss is passed on.
      if (isAnswer || !connection.identity.capabilities.includes(KNOWS_REQUESTS)) throw error;
      const next = await connectAgain(this.#lostHost(remote.workspaceId));
      // The same connection still stands and was only slow.
      if (!next || next === connection) throw error;
      // Outside the try, so a second loss reaches the caller: a request goes out at most twice.
      return ask(next);
    }
  }

  /**
   * The link, the stored workspace and the connected host must name the same root, and the same
   * server if the link knows one. Otherwise the session id could hit an unrelated session.
   */
  #refuseOther({ workspaceId, root, serverId }: RemoteSessionLink, { identity }: RemoteConnection): void {
    const known = this.#workspaces.get(workspaceId);
    const isSame =
      [known?.root, identity.root].every((other) => other === root) &&
      (serverId === undefined || [known?.serverId, identity.serverId].every((other) => other === serverId));
    if (!isSame) throw otherServer();
  }
}
