import { ActivityCopy } from "../../shared/activity-texts/activity-copy.ts";
import {
  type ActivityStats,
  MENU_BAR_LIMIT,
  notificationLine,
} from "../../shared/activity-texts/activity-lines.ts";
import { askedCall, describeTool, toolFamily, toolPath } from "../../shared/activity-texts/tool-texts.ts";
import {
  type PermissionRequest,
  type QuestionRequest,
  questionTitle,
} from "../../shared/interactions/interaction-requests.ts";
import { isSubagentRunTerminal } from "../../shared/prompts/subagent-names.ts";
import type { AgentEvent, SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { ActivityState, MenuBarSnapshot, PaneActivity } from "../../shared/protocol/shell-protocol.ts";
import type { SubagentRun } from "../../shared/subagents/subagent-run.ts";
import { oneLine } from "../../shared/text/cut-text.ts";
import { type Activity, hasEnded, isLive, noStats, paneActivity, type Wording } from "./activity.ts";
import { ActivityBoard } from "./activity-board.ts";
import { RunRecord } from "./run-record.ts";
import { byState, sessionRow } from "./session-rows.ts";
import { type Attention, UnseenSessions } from "./unseen-sessions.ts";

/** A list read just before a run began still shows the session as stopped. */
const RECONCILE_GRACE_MS = 5000;
const NOTICE_CHARACTERS = 90;

const IDLE = { state: "idle", label: ActivityCopy.statusIdle, icon: "circle" } as const;

export type NoticeKind = "finished" | "failed" | "question" | "permission";

export interface AgentNotifier {
  /** Called when a run begins: a good moment to ask the system whether notifications are allowed. */
  prepare(): void;
  post(kind: NoticeKind, sessionId: string, title: string, body: string): void;
}

interface ActivityCenterOptions extends Attention {
  notifier: AgentNotifier;
}

/** Keeps track of what every session is doing, for everything outside of the workbench page. */
export class AgentActivityCenter {
  readonly #options: ActivityCenterOptions;
  readonly #board = new ActivityBoard();
  readonly #runs = new Map<string, RunRecord>();
  readonly #unseen: UnseenSessions;
  readonly #announced = new Set<string>();
  readonly #adopted = new Map<string, string>();
  readonly #deleted = new Set<string>();
  #sessions: readonly SessionMeta[] = [];
  /** Their places in the list. */
  #places: ReadonlyMap<string, number> = new Map();
  #running: readonly string[] = [];
  #account: string | null = null;

  constructor(options: ActivityCenterOptions) {
    this.#options = options;
    this.#unseen = new UnseenSessions(options);
  }

  /** The number of running and waiting sessions, including unlisted ones. */
  get runningCount(): number {
    return this.#board.runningCount;
  }

  onChange(listener: () => void): () => void {
    return this.#board.onChange(listener);
  }

  /** Elapsed times are only updated while they are shown. */
  setWatched(watched: boolean): void {
    this.#board.setWatched(watched);
  }

  /** Called after a change of the language, since all texts are different then. */
  languageChanged(): void {
    this.#board.tell();
  }

  dispose(): void {
    this.#board.dispose();
  }

  ingest(push: BridgePush): void {
    if (push.kind === "agent-event") this.#event(push.key, push.event);
    else if (push.kind === "session-adopted") this.#adopt(push.draftId, push.sessionId);
    else if (push.kind === "sessions-changed") this.#noteSessions(push.sessions);
    else if (push.kind === "auth-changed") this.#noteAccount(push.state.user?.email ?? null);
  }

  /** Removes a deleted session. */
  forget(sessionId: string): void {
    this.#deleted.add(sessionId);
    this.#list(this.#sessions);
    this.#board.remove(sessionId);
    this.#runs.delete(sessionId);
    this.#unseen.see([sessionId]);
    this.#board.tell();
  }

  /** The session goes on under another id, without its last turns. Subagents of the others may wait for an answer. */
  follow(from: string, to: string): void {
    // Those that go on have told of themselves under the new one.
    this.#runs.get(from)?.subagents.clear();
    this.#showRest(from);
    if (this.#board.get(from)?.state !== "waiting") return;
    this.#adopt(from, to);
    this.#run(to).after = IDLE;
  }

  /** Reports a scheduled task that failed before it had a session, since nothing else can show that. */
  taskFailed(runId: string, name: string, reason: string): void {
    this.forget(runId);
    const { notifier } = this.#options;
    notifier.prepare();
    notifier.post("failed", "", name, oneLine(reason, NOTICE_CHARACTERS));
  }

  markAllSeen(): void {
    if (this.#unseen.see(this.#unseen.list())) this.#board.tell();
  }

  /** Marks the sessions visible in a focused window as seen. */
  settleVisible(): void {
    if (this.#unseen.seeVisible()) this.#board.tell();
  }

  /**
   * The sessions for a menu. There may be thousands, and this runs at each step of every agent: only those that do
   * something are sorted, and only those that are shown get a row.
   */
  snapshot(limit = MENU_BAR_LIMIT): MenuBarSnapshot {
    const activityOf = (id: string) => this.#board.get(id);
    const groups = byState(this.#active(), activityOf);
    const ended = [...groups.failed, ...groups.finished];
    const isUnseen = ({ id }: SessionMeta) => this.#unseen.has(id);
    // What the person has seen must not take the place of news.
    const first = [
      ...groups.waiting,
      ...groups.running,
      ...ended.filter(isUnseen),
      ...ended.filter((session) => !isUnseen(session)),
    ];
    const isFirst = new Set(first);
    for (const session of this.#sessions) {
      if (first.length >= limit) break;
      if (!isFirst.has(session)) first.push(session);
    }
    return {
      sessions: first
        .slice(0, limit)
        .map((session) => sessionRow(session, activityOf(session.id), isUnseen(session))),
      total: this.#sessions.length,
      running: this.runningCount,
      unseen: this.#unseen.count,
      waiting: groups.waiting.length,
      unseenFailed: groups.failed.filter(isUnseen).length,
    };
  }

  paneActivities(): Record<string, PaneActivity> {
    return Object.fromEntries(
      this.#board.all().map(([id, activity]) => [id, paneActivity(activity, this.#unseen.has(id))]),
    );
  }

  #event(id: string, event: AgentEvent): void {
    if (this.#deleted.has(id)) return;
    switch (event.type) {
      case "status":
        this.#status(id, event.status, event.since);
        return;
      case "assistant-delta":
      case "assistant-message":
        // The host's own notes are no answer.
        if ("synthetic" in event) return;
        this.#setLabel(id, ActivityCopy.activityWritingAnswer, "text.alignleft");
        return;
      case "reasoning-delta":
      case "reasoning-message":
        this.#setLabel(id, ActivityCopy.thinking, "brain");
        return;
      case "tool-start": {
        const { callId, name, args } = event;
        const label = () => describeTool(name, args).label;
        const { icon } = describeTool(name, args);
        this.#setLabel(id, label, icon);
        const run = this.#run(id);
        run.begin(callId, { label, icon });
        run.tally.start(callId, toolFamily(name), toolPath(args));
        return;
      }
      case "tool-end": {
        const run = this.#run(id);
        const { tally } = run;
        if (run.end(event.callId)) {
          // If no tool is running, the model is working.
          const { label, icon } = run.tool ?? { label: ActivityCopy.thinking, icon: "brain" };
          if (this.#board.get(id)?.state === "running") this.#setLabel(id, label, icon);
        }
        if (tally.end(event.callId, event.isError, event.detail?.path)) {
          this.#updateStats(id, { files: tally.files, commands: tally.commands });
        }
        return;
      }
      case "subagent-run":
        this.#noteSubagent(id, event.run);
        // One that the person calls works without the agent, whose steps would tell of it.
        if (this.#board.get(id)?.label === ActivityCopy.activityStarting) {
          this.#setLabel(id, ActivityCopy.activityDelegating, describeTool("subagent_run", {}).icon);
        }
        return;
      case "question-asked":
        this.#askQuestion(id, event.request);
        return;
      case "question-resolved":
        this.#resolve(id, `question:${event.requestID}`);
        return;
      case "permission-asked":
        this.#askPermission(id, event.request);
        return;
      case "permission-resolved":
        this.#resolve(id, `permission:${event.requestID}`);
        return;
      case "usage":
        this.#updateStats(id, { tokens: this.#run(id).countTokens(event.usage) });
        return;
      default:
    }
  }

  #status(id: string, status: string, since?: number): void {
    const run = this.#runs.get(id);
    const isHeld = run !== undefined && run.pending.size > 0;
    switch (status) {
      case "running":
        if (!isHeld || run.after) this.#beginRun(id, since);
        return;
      case "idle":
        // Nothing more may be heard of them, as from a host that was given up.
        run?.subagents.clear();
        if (!isHeld) this.#finish(id, "idle", ActivityCopy.statusIdle, "circle");
        this.#showRest(id);
        return;
      case "done":
        this.#finish(id, "finished", ActivityCopy.done, "checkmark.circle", "finished");
        return;
      case "cancelled":
        this.#finish(id, "finished", ActivityCopy.statusCancelled, "stop.circle");
        return;
      case "error":
        this.#finish(id, "failed", ActivityCopy.runFailed, "exclamationmark.triangle", "failed");
        return;
      default:
    }
  }

  #beginRun(id: string, since?: number): void {
    this.#options.notifier.prepare();
    const last = this.#runs.get(id);
    if (this.#board.get(id)?.state === "running" && !last?.after) return;
    const run = new RunRecord(last, true);
    this.#runs.set(id, run);
    this.#unseen.see([id]);
    const label = since === undefined ? ActivityCopy.activityStarting : ActivityCopy.thinking;
    this.#update(id, {
      startedAt: since ?? Date.now(),
      stats: noStats(),
      ...(run.pending.size === 0 && { state: "running", label, icon: "hourglass" }),
    });
  }

  #finish(id: string, state: ActivityState, label: Wording, icon: string, notice?: NoticeKind): void {
    const activity = this.#board.get(id);
    const last = this.#runs.get(id);
    const before = last?.after ?? activity;
    if (!activity || before?.state === state) return;
    const wasLive = isLive(before?.state);
    const { startedAt } = activity;
    const seconds = startedAt === null ? 0 : Math.max(1, Math.round((Date.now() - startedAt) / 1000));
    const stats = { ...activity.stats, seconds };
    const run = new RunRecord(last);
    this.#runs.set(id, run);
    const ended = { state, label, icon };
    if (run.pending.size + run.subagents.size > 0) run.after = ended;
    this.#update(id, { stats, ...(!run.after && ended) });
    this.#showRest(id);
    if (!notice || !wasLive) return;
    this.#flag(id);
    this.#notify(notice, id, notificationLine(stats));
  }

  #askQuestion(id: string, request: QuestionRequest): void {
    const key = `question:${request.id}`;
    this.#wait(id, key, request, ActivityCopy.activityAwaitingAnswer);
    const [question] = request.questions;
    const body = question
      ? oneLine(questionTitle(question), NOTICE_CHARACTERS)
      : ActivityCopy.notificationOpenToAnswer();
    this.#announce(key, "question", id, body);
  }

  #askPermission(id: string, request: PermissionRequest): void {
    this.#options.notifier.prepare();
    const key = `permission:${request.id}`;
    // A card of an app's view does not make the run wait.
    if (request.lifetime !== "view") this.#wait(id, key, request, ActivityCopy.activityAwaitingApproval);
    const body =
      oneLine(askedCall(request) ?? request.title, NOTICE_CHARACTERS).trim() ||
      ActivityCopy.notificationOpenToApprove();
    this.#announce(key, "permission", id, body);
  }

  #wait(id: string, key: string, { subagent }: Pick<QuestionRequest, "subagent">, label: Wording): void {
    if (subagent) this.#keepEnd(id);
    this.#run(id).pending.set(key, subagent !== undefined);
    const startedAt = this.#board.get(id)?.startedAt ?? Date.now();
    this.#update(id, { state: "waiting", label, icon: "questionmark.bubble", startedAt });
  }

  #announce(key: string, kind: NoticeKind, id: string, body: string): void {
    // Each agent numbers its requests by itself.
    const own = `${id} ${key}`;
    if (this.#announced.has(own)) return;
    this.#announced.add(own);
    this.#flag(id);
    this.#notify(kind, id, body);
  }

  #resolve(id: string, key: string): void {
    this.#announced.delete(`${id} ${key}`);
    const run = this.#runs.get(id);
    if (!run?.pending.delete(key) || run.pending.size > 0) return;
    if (this.#board.get(id)?.state !== "waiting") return;
    // The tool that waited for the answer is running now.
    const { label, icon } = run.tool ?? { label: ActivityCopy.activityResuming, icon: "hourglass" };
    if (run.after) this.#showRest(id);
    else this.#update(id, { state: "running", label, icon });
  }

  #noteSubagent(id: string, { id: runId, status }: SubagentRun): void {
    const { subagents } = this.#run(id);
    if (isSubagentRunTerminal(status)) subagents.delete(runId);
    else {
      subagents.add(runId);
      this.#keepEnd(id);
    }
    this.#showRest(id);
  }

  /** A subagent in the background may work or ask when the agent's own turn is over. */
  #keepEnd(id: string): void {
    const { state, label, icon } = this.#board.get(id) ?? IDLE;
    if (!isLive(state)) this.#run(id).after = { state, label, icon };
  }

  /** Shows what is left to tell of a session whose agent's own turn is over. */
  #showRest(id: string): void {
    const run = this.#runs.get(id);
    if (!run?.after || run.pending.size > 0) return;
    if (run.subagents.size > 0) {
      const { icon } = describeTool("subagent_run", {});
      this.#update(id, { state: "running", label: ActivityCopy.activitySubagentWorking, icon });
      return;
    }
    this.#update(id, run.after);
    run.after = undefined;
  }

  #setLabel(id: string, label: Wording, icon: string): void {
    const activity = this.#board.get(id);
    const state = activity?.state ?? "idle";
    // A late delta must not show an ended run as running again, and what waits for the person says so.
    if (hasEnded(state) || state === "waiting" || this.#runs.get(id)?.after) return;
    if (state !== "idle") {
      this.#update(id, { label, icon });
      return;
    }
    this.#options.notifier.prepare();
    this.#update(id, { state: "running", label, icon, startedAt: activity?.startedAt ?? Date.now() });
  }

  /** Moves everything known about a draft to its session. */
  #adopt(draftId: string, sessionId: string): void {
    this.#adopted.set(draftId, sessionId);
    if (!this.#board.get(draftId) || draftId === sessionId) return;
    this.#board.rename(draftId, sessionId);
    const run = this.#runs.get(draftId);
    this.#runs.delete(draftId);
    if (run) this.#runs.set(sessionId, run);
    this.#unseen.rename(draftId, sessionId);
    this.#board.tell();
  }

  #list(sessions: readonly SessionMeta[]): void {
    this.#sessions = sessions.filter(({ id }) => !this.#deleted.has(id));
    this.#places = new Map(this.#sessions.map(({ id }, place) => [id, place]));
    this.#running = this.#sessions.flatMap(({ id, status }) => (status === "running" ? id : []));
  }

  #session(id: string): SessionMeta | undefined {
    return this.#sessions[this.#places.get(id) ?? -1];
  }

  /** The listed sessions of which an activity is known, or which another program works on, in the list's order. */
  #active(): SessionMeta[] {
    const ids = new Set([...this.#board.all().map(([id]) => id), ...this.#running]);
    const places = [...ids].flatMap((id) => this.#places.get(id) ?? []);
    return places.sort((one, other) => one - other).flatMap((place) => this.#sessions[place] ?? []);
  }

  #noteSessions(sessions: SessionMeta[]): void {
    this.#list(sessions);
    this.#settleUnlisted();
    for (const session of this.#active()) {
      const activity = this.#board.get(session.id);
      if (!activity) continue;
      activity.title = session.title;
      const isYoung = activity.startedAt !== null && Date.now() - activity.startedAt < RECONCILE_GRACE_MS;
      const isOwnTurn = activity.state === "running" && !this.#runs.get(session.id)?.after;
      // The end of the run was never reported.
      if (session.status !== "running" && isOwnTurn && !isYoung) {
        this.#finish(session.id, "idle", ActivityCopy.statusIdle, "circle");
      }
    }
    this.#board.tell();
  }

  /** Removes ended activities of sessions that are not in the list: these were archived, or never began. */
  #settleUnlisted(): boolean {
    const isOver = (id: string) => !this.#places.has(id) && !isLive(this.#board.get(id)?.state);
    return this.#unseen.see(this.#unseen.list().filter(isOver));
  }

  /** After a change of the account, activities that are not in the new list belong to the old one. */
  #noteAccount(account: string | null): void {
    const before = this.#account;
    this.#account = account;
    // The first confirmed account does not replace another one.
    if (before === null || account === before) return;
    const isLeft = (id: string) => !this.#places.has(id);
    for (const [id] of this.#board.all()) {
      if (!isLeft(id)) continue;
      this.#board.remove(id);
      this.#runs.delete(id);
    }
    this.#unseen.see(this.#unseen.list().filter(isLeft));
    this.#board.tell();
  }

  #flag(id: string): void {
    if (this.#unseen.add(id)) this.#board.tell();
  }

  /** Sends the notification in a later tick: the list with the session's title arrives right after a run's end. */
  #notify(kind: NoticeKind, id: string, body: string): void {
    const account = this.#account;
    setImmediate(() => {
      if (this.#settleUnlisted()) this.#board.tell();
      const target = this.#adopted.get(id) ?? id;
      if (this.#deleted.has(target)) return;
      const session = this.#session(target);
      if (!session && account !== this.#account) return;
      const title = this.#board.get(target)?.title ?? session?.title;
      this.#options.notifier.post(kind, target, title?.trim() || ActivityCopy.notificationUntitled(), body);
    });
  }

  #run(id: string): RunRecord {
    const known = this.#runs.get(id);
    if (known) return known;
    const fresh = new RunRecord();
    this.#runs.set(id, fresh);
    return fresh;
  }

  #updateStats(id: string, change: Partial<ActivityStats>): void {
    this.#update(id, { stats: { ...(this.#board.get(id)?.stats ?? noStats()), ...change } });
  }

  #update(id: string, change: Partial<Activity>): void {
    this.#board.update(id, change, () => this.#session(id)?.title ?? "");
  }
}
