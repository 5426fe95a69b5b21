import type { PermissionRequest, QuestionRequest } from "../../shared/interactions/interaction-requests.ts";
import type { AgentEvent, SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type {
  ActivityState,
  MenuBarRow,
  MenuBarSnapshot,
  PaneActivity,
} from "../../shared/protocol/shell-protocol.ts";
import { ActivityCopy } from "../../shared/shell-texts/activity-copy.ts";
import {
  type ActivityStats,
  MENU_BAR_LIMIT,
  notificationLine,
  summaryLine,
} from "../../shared/shell-texts/activity-lines.ts";
import { ShellCopy } from "../../shared/shell-texts/shell-copy.ts";
import { describeTool, iconFor, oneLine, toolFamily, toolPath } from "../../shared/shell-texts/tool-texts.ts";
import { ToolTally } from "./tool-tally.ts";

/** In which order the states are listed: what needs the person comes first. */
const RANKED: ActivityState[] = ["waiting", "running", "failed", "finished", "idle"];
/** A listing taken just before a run began reports it as stopped. */
const RECONCILE_GRACE_MS = 5000;
const TICK_MS = 1000;
const NOTICE_CHARACTERS = 90;

export type NoticeKind = "finished" | "failed" | "question" | "permission";

export interface AgentNotifier {
  /** A run began: a good moment to ask the system whether notices are allowed. */
  prepare(): void;
  post(kind: NoticeKind, sessionId: string, title: string, body: string): void;
}

interface ActivityCenterOptions {
  notifier: AgentNotifier;
  /** Some window of the application has the focus. */
  isAppActive(): boolean;
  visibleSessions(): ReadonlySet<string>;
  onUnseenChanged(count: number): void;
}

/** Words that are chosen when they are shown: the language can change after the run. */
type Wording = () => string;

interface Activity {
  state: ActivityState;
  label: Wording;
  /** Null lets the state choose. */
  icon: string | null;
  startedAt: number | null;
  stats: ActivityStats;
  title: string;
}

/** What is kept of a run beside what is shown of it. */
interface RunRecord {
  tally: ToolTally;
  /** The tool that runs now. */
  tool?: { callId: string; label: Wording; icon: string };
  /** The open cards that hold the run. */
  pending: Set<string>;
  /** Usage reports already counted, as "input:output". */
  usage: Set<string>;
}

const noStats = (): ActivityStats => ({ seconds: 0, files: 0, commands: 0, tokens: 0 });
const isLive = (state: ActivityState) => state === "running" || state === "waiting";
const hasEnded = (state: ActivityState) => state === "finished" || state === "failed";
const hasWork = ({ files, commands, tokens }: ActivityStats) => files + commands + tokens > 0;

/** The live account of what every session is doing, for all that lies outside the workbench page. */
export class AgentActivityCenter {
  readonly #options: ActivityCenterOptions;
  readonly #activities = new Map<string, Activity>();
  readonly #runs = new Map<string, RunRecord>();
  readonly #unseen = new Set<string>();
  readonly #announced = new Set<string>();
  readonly #adopted = new Map<string, string>();
  readonly #deleted = new Set<string>();
  readonly #listeners = new Set<() => void>();
  #sessions: SessionMeta[] = [];
  #account: string | null = null;
  #watched = false;
  #ticker: NodeJS.Timeout | undefined;

  constructor(options: ActivityCenterOptions) {
    this.#options = options;
  }

  /** Running and waiting sessions, listed or not. */
  get runningCount(): number {
    let count = 0;
    for (const { state } of this.#activities.values()) if (isLive(state)) count++;
    return count;
  }

  onChange(listener: () => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Elapsed times need a clock only while somebody looks at them. */
  setWatched(watched: boolean): void {
    this.#watched = watched;
    this.#retime();
  }

  /** The words have changed: the language is another one. */
  languageChanged(): void {
    this.#publish();
  }

  dispose(): void {
    this.setWatched(false);
    this.#listeners.clear();
  }

  ingest(push: BridgePush): void {
    if (push.kind === "agent-event") this.#event(push.key, push.event);
    else if (push.kind === "session-adopted") this.#adopt(push.draftId, push.sessionId);
    else if (push.kind === "sessions-changed") this.#noteSessions(push.sessions);
    else if (push.kind === "auth-changed") this.#noteAccount(push.state.user?.email ?? null);
  }

  /** The session was deleted. */
  forget(sessionId: string): void {
    this.#deleted.add(sessionId);
    this.#activities.delete(sessionId);
    this.#runs.delete(sessionId);
    if (this.#unseen.delete(sessionId)) this.refreshBadge();
    this.#retime();
    this.#publish();
  }

  markAllSeen(): void {
    if (this.#unseen.size === 0) return;
    this.#unseen.clear();
    this.refreshBadge();
    this.#publish();
  }

  /** What is on screen in a focused window has been seen. */
  settleVisible(): void {
    if (this.#unseen.size === 0 || !this.#options.isAppActive()) return;
    const visible = this.#options.visibleSessions();
    const seen = [...this.#unseen].filter((sessionId) => visible.has(sessionId));
    if (seen.length === 0) return;
    for (const sessionId of seen) this.#unseen.delete(sessionId);
    this.refreshBadge();
    this.#publish();
  }

  refreshBadge(): void {
    this.#options.onUnseenChanged(this.#unseen.size);
  }

  snapshot(limit = MENU_BAR_LIMIT): MenuBarSnapshot {
    const ranks: MenuBarRow[][] = RANKED.map(() => []);
    for (const session of this.#sessions) {
      if (this.#deleted.has(session.id)) continue;
      const row = this.#row(session);
      ranks[RANKED.indexOf(row.state)]?.push(row);
    }
    const rows = ranks.flat();
    return {
      sessions: rows.slice(0, limit),
      total: rows.length,
      running: this.runningCount,
      unseen: this.#unseen.size,
      waiting: rows.filter((row) => row.state === "waiting").length,
      unseenFailed: rows.filter((row) => row.state === "failed" && row.unseen).length,
    };
  }

  paneActivities(): Record<string, PaneActivity> {
    return Object.fromEntries(
      [...this.#activities].map(([id, { state, label, icon, stats }]) => [
        id,
        {
          state,
          label: label(),
          icon: icon ?? iconFor(state),
          summary: hasEnded(state) && hasWork(stats) ? summaryLine(stats) : "",
        },
      ]),
    );
  }

  #row(session: SessionMeta): MenuBarRow {
    const activity = this.#activities.get(session.id);
    const state = activity?.state ?? (session.status === "running" ? "running" : "idle");
    return {
      id: session.id,
      title: session.title,
      cwd: session.cwd,
      state,
      icon: activity?.icon ?? iconFor(state),
      label:
        activity?.label() || (state === "running" ? ShellCopy.sessionRunning() : ActivityCopy.statusIdle()),
      startedAt: activity?.startedAt ?? null,
      receipt: activity && hasEnded(state) && hasWork(activity.stats) ? notificationLine(activity.stats) : "",
      unseen: this.#unseen.has(session.id),
    };
  }

  #event(id: string, event: AgentEvent): void {
    if (this.#deleted.has(id)) return;
    switch (event.type) {
      case "status":
        this.#status(id, event.status);
        return;
      case "assistant-delta":
      case "assistant-message":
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
        run.tool = { callId, label, icon };
        run.tally.start(callId, toolFamily(name), toolPath(args));
        return;
      }
      case "tool-end": {
        const run = this.#run(id);
        const { tally } = run;
        if (run.tool?.callId === event.callId) delete run.tool;
        if (tally.end(event.callId, event.isError, event.detail?.path)) {
          this.#updateStats(id, { files: tally.files, commands: tally.commands });
        }
        return;
      }
      case "question-asked":
        this.#askQuestion(event.request);
        return;
      case "question-resolved":
        this.#resolve(id, `question:${event.requestID}`);
        return;
      case "permission-asked":
        this.#askPermission(event.request);
        return;
      case "permission-resolved":
        this.#resolve(id, `permission:${event.requestID}`);
        return;
      case "usage":
        this.#countTokens(id, event.usage);
        return;
      default:
    }
  }

  #status(id: string, status: string): void {
    const isHeld = (this.#runs.get(id)?.pending.size ?? 0) > 0;
    switch (status) {
      case "running":
        if (!isHeld) this.#beginRun(id);
        return;
      case "idle":
        if (!isHeld) this.#finish(id, "idle", ActivityCopy.statusIdle, "circle");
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

  #beginRun(id: string): void {
    this.#options.notifier.prepare();
    if (this.#activities.get(id)?.state === "running") return;
    this.#runs.delete(id);
    if (this.#unseen.delete(id)) this.refreshBadge();
    this.#update(id, {
      state: "running",
      startedAt: Date.now(),
      stats: noStats(),
      label: ActivityCopy.activityStarting,
      icon: "hourglass",
    });
    this.#retime();
  }

  #finish(id: string, state: ActivityState, label: Wording, icon: string, notice?: NoticeKind): void {
    const activity = this.#activities.get(id);
    if (!activity || activity.state === state) return;
    const wasLive = isLive(activity.state);
    const { startedAt } = activity;
    const seconds = startedAt === null ? 0 : Math.max(1, Math.round((Date.now() - startedAt) / 1000));
    const stats = { ...activity.stats, seconds };
    const run = this.#runs.get(id);
    // Usage that arrives after the end still belongs to this run.
    if (run) this.#runs.set(id, { tally: new ToolTally(), pending: new Set(), usage: run.usage });
    this.#update(id, { state, label, icon, stats });
    this.#retime();
    if (!notice || !wasLive) return;
    this.#flag(id);
    this.#notify(notice, id, notificationLine(stats));
  }

  #askQuestion(request: QuestionRequest): void {
    const id = request.sessionID;
    if (this.#deleted.has(id)) return;
    const key = `question:${request.id}`;
    this.#wait(id, key, ActivityCopy.activityAwaitingAnswer);
    const [question] = request.questions;
    const text = question?.header.trim() ? question.header : question?.question;
    const body =
      text === undefined ? ActivityCopy.notificationOpenToAnswer() : oneLine(text, NOTICE_CHARACTERS);
    this.#announce(key, "question", id, body);
  }

  #askPermission(request: PermissionRequest): void {
    const id = request.sessionID;
    if (this.#deleted.has(id)) return;
    this.#options.notifier.prepare();
    const key = `permission:${request.id}`;
    // One that belongs to an app's view does not hold the run.
    if (request.lifetime !== "view") this.#wait(id, key, ActivityCopy.activityAwaitingApproval);
    const body = request.title.trim()
      ? oneLine(request.title, NOTICE_CHARACTERS)
      : ActivityCopy.notificationOpenToApprove();
    this.#announce(key, "permission", id, body);
  }

  #wait(id: string, key: string, label: Wording): void {
    this.#run(id).pending.add(key);
    const startedAt = this.#activities.get(id)?.startedAt ?? Date.now();
    this.#update(id, { state: "waiting", label, icon: "questionmark.bubble", startedAt });
    this.#retime();
  }

  #announce(key: string, kind: NoticeKind, id: string, body: string): void {
    if (this.#announced.has(key)) return;
    this.#announced.add(key);
    this.#flag(id);
    this.#notify(kind, id, body);
  }

  #resolve(id: string, key: string): void {
    this.#announced.delete(key);
    const pending = this.#runs.get(id)?.pending;
    if (!pending?.delete(key) || pending.size > 0) return;
    if (this.#activities.get(id)?.state !== "waiting") return;
    // What it waited for runs now.
    const { label, icon } = this.#run(id).tool ?? {
      label: ActivityCopy.activityResuming,
      icon: "hourglass",
    };
    this.#update(id, { state: "running", label, icon });
  }

  #setLabel(id: string, label: Wording, icon: string): void {
    const activity = this.#activities.get(id);
    const state = activity?.state ?? "idle";
    // A late delta never lights an ended run again.
    if (hasEnded(state)) return;
    if (state !== "idle") {
      this.#update(id, { label, icon });
      return;
    }
    this.#options.notifier.prepare();
    this.#update(id, { state: "running", label, icon, startedAt: activity?.startedAt ?? Date.now() });
    this.#retime();
  }

  /** The largest context that went in, and all that came out, in whatever order the reports arrive. */
  #countTokens(id: string, usage: { inputTokens: number; outputTokens: number }): void {
    const { usage: reports } = this.#run(id);
    const report = `${Math.max(0, usage.inputTokens)}:${Math.max(0, usage.outputTokens)}`;
    if (reports.has(report)) return;
    reports.add(report);
    let largestInput = 0;
    let output = 0;
    for (const known of reports) {
      const [input = 0, out = 0] = known.split(":").map(Number);
      largestInput = Math.max(largestInput, input);
      output += out;
    }
    this.#updateStats(id, { tokens: largestInput + output });
  }

  /** Everything known of a draft moves to the session that it has become. */
  #adopt(draftId: string, sessionId: string): void {
    this.#adopted.set(draftId, sessionId);
    const activity = this.#activities.get(draftId);
    if (!activity || draftId === sessionId) return;
    const title = this.#activities.get(sessionId)?.title ?? activity.title;
    this.#activities.delete(draftId);
    this.#activities.set(sessionId, { ...activity, title });
    const run = this.#runs.get(draftId);
    this.#runs.delete(draftId);
    if (run) this.#runs.set(sessionId, run);
    if (this.#unseen.delete(draftId)) this.#unseen.add(sessionId);
    this.#publish();
  }

  #noteSessions(sessions: SessionMeta[]): void {
    this.#sessions = sessions;
    for (const session of sessions) {
      const activity = this.#activities.get(session.id);
      if (!activity) continue;
      activity.title = session.title;
      const isYoung = activity.startedAt !== null && Date.now() - activity.startedAt < RECONCILE_GRACE_MS;
      // Its end was never reported.
      if (session.status !== "running" && activity.state === "running" && !isYoung) {
        this.#finish(session.id, "idle", ActivityCopy.statusIdle, "circle");
      }
    }
    this.#publish();
  }

  /** What the listing leaves out after a change of account belongs to the one that left. */
  #noteAccount(account: string | null): void {
    const before = this.#account;
    this.#account = account;
    // An account that is only confirmed now takes nobody's place.
    if (before === null || account === before) return;
    const listed = new Set(this.#sessions.map(({ id }) => id));
    for (const id of [...this.#activities.keys(), ...this.#unseen]) {
      if (listed.has(id)) continue;
      this.#activities.delete(id);
      this.#runs.delete(id);
      this.#unseen.delete(id);
    }
    this.refreshBadge();
    this.#retime();
    this.#publish();
  }

  #flag(id: string): void {
    const isSeen = this.#options.isAppActive() && this.#options.visibleSessions().has(id);
    if (isSeen || this.#unseen.has(id)) return;
    this.#unseen.add(id);
    this.refreshBadge();
    this.#publish();
  }

  /** Posts one loop turn later: the listing that brings the session's title comes right after a run's end. */
  #notify(kind: NoticeKind, id: string, body: string): void {
    const account = this.#account;
    setImmediate(() => {
      const target = this.#adopted.get(id) ?? id;
      const session = this.#sessions.find((candidate) => candidate.id === target);
      if (!session && account !== this.#account) return;
      const title = this.#activities.get(target)?.title ?? session?.title;
      this.#options.notifier.post(kind, target, title?.trim() || ActivityCopy.notificationUntitled(), body);
    });
  }

  #run(id: string): RunRecord {
    const known = this.#runs.get(id);
    if (known) return known;
    const fresh: RunRecord = { tally: new ToolTally(), pending: new Set(), usage: new Set() };
    this.#runs.set(id, fresh);
    return fresh;
  }

  #updateStats(id: string, change: Partial<ActivityStats>): void {
    this.#update(id, { stats: { ...(this.#activities.get(id)?.stats ?? noStats()), ...change } });
  }

  /** Publishes only what can be seen, so a stream of deltas costs one publication. */
  #update(id: string, change: Partial<Activity>): void {
    const current = this.#activities.get(id);
    if (current && !changes(current, change)) return;
    const title = this.#sessions.find((session) => session.id === id)?.title ?? "";
    const fresh: Activity = {
      state: "idle",
      label: () => "",
      icon: null,
      startedAt: null,
      stats: noStats(),
      title,
    };
    this.#activities.set(id, { ...(current ?? fresh), ...change });
    this.#publish();
  }

  #publish(): void {
    for (const listener of this.#listeners) listener();
  }

  #retime(): void {
    const wanted = this.#watched && this.runningCount > 0;
    if (wanted === (this.#ticker !== undefined)) return;
    if (wanted) this.#ticker = setInterval(() => this.#publish(), TICK_MS).unref();
    else {
      clearInterval(this.#ticker);
      this.#ticker = undefined;
    }
  }
}

function changes(current: Activity, { stats, label, ...change }: Partial<Activity>): boolean {
  const changedStats =
    stats &&
    (Object.keys(stats) as (keyof ActivityStats)[]).some((name) => stats[name] !== current.stats[name]);
  return (
    changedStats === true ||
    (label !== undefined && label() !== current.label()) ||
    (Object.keys(change) as (keyof typeof change)[]).some((name) => change[name] !== current[name])
  );
}
