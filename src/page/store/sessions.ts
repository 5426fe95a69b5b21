import { batch, effect, type ReadonlySignal, type Signal, signal } from "@preact/signals";
import type { SessionMeta, SessionTimeline } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { MenuBarSnapshot, PaneActivity } from "../../shared/protocol/shell-protocol.ts";
import { PALETTE_LIMIT } from "../../shared/shell-texts/activity-lines.ts";
import { toolFamily } from "../../shared/shell-texts/tool-texts.ts";
import { planFromTodoOutput } from "../../shared/todo-plan/todo-plan.ts";
import type { Host } from "../host/bridge.ts";
import { applyAgentEvent, beginRun } from "./agent-events.ts";
import { joinHistory } from "./join-history.ts";
import type { Layout } from "./layout.ts";
import { type Card, hasContent, NOTHING_WRITTEN, newSession, type Session } from "./session.ts";
import { newRun, startedRun, type Turn, turnsOf } from "./turn.ts";

/** Sessions left behind stay in memory, so that going back costs nothing. */
const KEPT_SESSIONS = 12;
/** A listing taken just before a run began still calls the session idle. */
const RUN_GRACE_MS = 5000;

export interface Sessions {
  /** Newest first, without the archived ones. */
  readonly list: ReadonlySignal<readonly SessionMeta[]>;
  readonly archived: ReadonlySignal<readonly SessionMeta[]>;
  /** What needs the person or runs, of all projects. */
  readonly now: ReadonlySignal<MenuBarSnapshot>;
  /** By session, or by draft until the session exists. */
  readonly activities: ReadonlySignal<Record<string, PaneActivity>>;
  /** Sessions that the host is still preparing. */
  readonly starting: Signal<readonly Session[]>;
  open(sessionId: string): Session;
  /** The session that the person is setting up; a new one once that has started. */
  draft(): Session;
  metaOf(session: Session): SessionMeta | undefined;
  byKey(key: string): Session | undefined;
  /** The host has given the conversation an id, or another one after a rewind. */
  name(session: Session, sessionId: string): void;
  readHistory(session: Session): Promise<void>;
  readList(): Promise<void>;
  /** Reads again what pushes may have been missed for. */
  refresh(): Promise<void>;
}

export function createSessions(host: Host, layout: Layout, now: () => number = Date.now): Sessions {
  const list = signal<readonly SessionMeta[]>([]);
  const archived = signal<readonly SessionMeta[]>([]);
  const snapshot = signal<MenuBarSnapshot>(NOTHING_RUNS);
  const activities = signal<Record<string, PaneActivity>>({});
  const starting = signal<readonly Session[]>([]);
  const keys = new Map<string, Session>();
  /** The ones opened, last first. */
  const recent = new Map<Session, () => void>();
  const reading = new Map<Session, { isWished: boolean; done: Promise<void> }>();
  /** What pushes may have been missed for, to be read when it is opened again. */
  const outdated = new WeakSet<Session>();

  /** Only the session that is being set up has no name: the next one can be begun while it starts. */
  const draftKey = (session: Session) =>
    session.id.value ?? (starting.value.includes(session) ? session.draftId : "");

  const add = (session: Session) => {
    const { permissionMode, draftId: _, ...writing } = layout.draftOf(session.id.peek() ?? "");
    session.writing.value = writing;
    session.permissionMode.value = permissionMode;
    session.followUps.value = layout.followUps().get(session.id.peek() ?? "") ?? [];
    const stopKeeping = effect(() => {
      const mode = session.permissionMode.value;
      const writing = session.writing.value;
      const hasDraftFiles = session.id.value === null && writing.attachments.length > 0;
      const key = draftKey(session);
      layout.keepDraft(key, {
        ...writing,
        ...(mode && { permissionMode: mode }),
        ...(hasDraftFiles && { draftId: session.draftId }),
      });
      return () => {
        if (draftKey(session) !== key) layout.keepDraft(key, NOTHING_WRITTEN);
      };
    });
    const stopKeepingFollowUps = effect(() => {
      const sessionId = session.id.value;
      if (!sessionId) return undefined;
      layout.keepFollowUps(sessionId, session.followUps.value);
      return () => {
        if (session.id.value !== sessionId) layout.keepFollowUps(sessionId, []);
      };
    });
    keys.set(session.draftId, session);
    recent.set(session, () => {
      stopKeeping();
      stopKeepingFollowUps();
    });
    forgetOldest();
  };

  const forgetOldest = () => {
    // The newest is just being opened.
    const others = [...recent.keys()].slice(0, -1);
    const idle = others.filter(
      (session) =>
        session.id.peek() !== null &&
        session.id.peek() !== layout.openSession.peek() &&
        session.status.peek() !== "running" &&
        !hasContent(session.writing.peek()) &&
        session.attaching.peek().length === 0 &&
        session.followUps.peek().length === 0,
    );
    for (const session of idle.slice(0, Math.max(0, recent.size - KEPT_SESSIONS))) {
      recent.get(session)?.();
      recent.delete(session);
      for (const [key, keyed] of keys) if (keyed === session) keys.delete(key);
    }
  };

  const metaOf = (session: Session) => {
    const isIt = ({ id }: SessionMeta) => id === session.id.value;
    return list.value.find(isIt) ?? archived.value.find(isIt);
  };

  const name = (session: Session, sessionId: string) => {
    keys.set(sessionId, session);
    if (session.id.peek() !== null) void readMarks(session, sessionId);
    session.id.value = sessionId;
    starting.value = starting.peek().filter((other) => other !== session);
  };

  /** A run whose beginning was missed: by a page that was just loaded, or one that was cut off. */
  const joinRun = (session: Session) => {
    const ended = session.turns.peek().at(-1)?.endedAt ?? 0;
    if (session.status.peek() === "running" || now() - ended < RUN_GRACE_MS) return;
    const row = snapshot.peek().sessions.find(({ id }) => id === session.id.peek());
    beginRun(session, row?.startedAt ?? now());
  };

  const takeList = (sessions: readonly SessionMeta[]) => {
    list.value = sessions;
    for (const meta of sessions) {
      const session = keys.get(meta.id);
      if (!session) continue;
      session.folder.value = meta.cwd;
      const startedAt = session.startedAt.peek() ?? 0;
      // The end of the run was missed.
      if (meta.status === "idle" && session.status.peek() === "running" && now() - startedAt > RUN_GRACE_MS) {
        applyAgentEvent(session, { type: "status", status: "idle" }, now());
        void readHistory(session);
      }
    }
  };

  const readList = async () => {
    const { sessions } = await host.request("sessions/list", { includeArchived: true });
    host.settle();
    batch(() => {
      archived.value = sessions.filter((meta) => meta.archived);
      takeList(sessions.filter((meta) => !meta.archived));
    });
  };

  /** One reading at a time; a wish that comes meanwhile repeats it once. */
  const readHistory = (session: Session): Promise<void> => {
    const current = reading.get(session);
    if (current) {
      current.isWished = true;
      return current.done;
    }
    const wish = { isWished: true, done: Promise.resolve() };
    reading.set(session, wish);
    wish.done = (async () => {
      while (wish.isWished) {
        wish.isWished = false;
        if (!(await readOnce(session))) wish.isWished = true;
      }
      reading.delete(session);
    })();
    return wish.done;
  };

  /** False when the turn ended meanwhile: then the answer may lack its end. */
  const readOnce = async (session: Session): Promise<boolean> => {
    const sessionId = session.id.peek();
    if (!sessionId) return true;
    if (session.history.peek() === "unread") session.history.value = "reading";
    const wasRunning = session.status.peek() === "running";
    const cards = session.cards.peek();
    const timeline = await host.request("sessions/timeline", { sessionId }).catch(() => null);
    // Events that the host sent before its answer may still wait for their frame.
    host.settle();
    if (timeline && wasRunning && session.status.peek() !== "running") return false;
    // After a rewind the conversation is another one.
    if (sessionId === session.id.peek()) batch(() => showHistory(session, timeline, cards, now()));
    return true;
  };

  const readMarks = async (session: Session, sessionId: string) => {
    // Without them the conversation reads as well.
    const answer = await host.request("app/sessions/chapters", { sessionId }).catch(() => null);
    if (answer) session.marks.value = answer.chapters;
  };

  const open = (sessionId: string) => {
    const known = keys.get(sessionId);
    if (known) {
      const stopKeeping = recent.get(known);
      recent.delete(known);
      if (stopKeeping) recent.set(known, stopKeeping);
      if (outdated.delete(known)) void readHistory(known);
      return known;
    }
    const meta = list.peek().find(({ id }) => id === sessionId);
    const session = newSession(sessionId, sessionId, meta?.cwd ?? "");
    add(session);
    if (meta?.status === "running") joinRun(session);
    void readHistory(session);
    void readMarks(session, sessionId);
    return session;
  };

  const draft = () => {
    const known = [...recent.keys()].find(
      (session) => session.id.peek() === null && !starting.peek().includes(session),
    );
    if (known) return known;
    const draftId = layout.draftOf("").draftId;
    const isFree = draftId !== undefined && !keys.has(draftId);
    const session = newSession(isFree ? draftId : `draft-${crypto.randomUUID()}`, null, "");
    add(session);
    return session;
  };

  const take = (push: BridgePush) => {
    if (push.kind === "sessions-changed") takeList(push.sessions);
    if (push.kind === "session-adopted") {
      const session = keys.get(push.draftId);
      if (session) name(session, push.sessionId);
    }
    if (push.kind !== "agent-event") return;
    const session = keys.get(push.key);
    if (!session) return;
    const startsByItself =
      push.event.type === "status" && push.event.status === "running" && session.status.peek() !== "running";
    applyAgentEvent(session, push.event, now());
    // A run that this page did not start has a request that only the history tells.
    if (startsByItself || push.event.type === "timeline-invalidated") void readHistory(session);
  };
  host.onPush(take);
  host.onShellEvent((event) => {
    if (event.kind === "sessions") snapshot.value = event.snapshot;
    if (event.kind === "activity") activities.value = event.activities;
  });

  return {
    list,
    archived,
    now: snapshot,
    activities,
    starting,
    open,
    draft,
    metaOf,
    byKey: (key) => keys.get(key),
    name,
    readHistory,
    readList,
    async refresh() {
      const [rows, panes] = await Promise.all([
        host.request("app/shell/sessions", { watch: true, limit: PALETTE_LIMIT }),
        host.request("app/shell/activity", { watch: true }),
      ]);
      batch(() => {
        snapshot.value = rows.snapshot;
        activities.value = panes.activities;
      });
      await readList();
      for (const { id, status } of list.peek()) {
        const session = keys.get(id);
        if (session && status === "running") joinRun(session);
      }
      // Their texts are sent when the turn ends, so somebody has to see it end.
      for (const sessionId of layout.followUps().keys()) open(sessionId);
      const shown = keys.get(layout.openSession.peek() ?? "");
      for (const session of recent.keys()) if (session !== shown) outdated.add(session);
      if (shown) await readHistory(shown);
    },
  };
}

const NOTHING_RUNS: MenuBarSnapshot = {
  sessions: [],
  total: 0,
  running: 0,
  unseen: 0,
  waiting: 0,
  unseenFailed: 0,
};

function showHistory(
  session: Session,
  timeline: SessionTimeline | null,
  cardsBefore: readonly Card[],
  now: number,
): void {
  if (!timeline || timeline.historyUnavailable) {
    if (session.history.peek() !== "read") session.history.value = "unavailable";
    return;
  }
  const isRunning = session.status.peek() === "running";
  const read = turnsOf(timeline.entries);
  session.turns.value = joinHistory(session.turns.peek(), read, isRunning ? session.arrived : []);
  session.history.value = "read";
  session.runs.value = new Map(timeline.runs?.map((run) => [run.id, run]));
  if (timeline.mode) session.mode.value = timeline.mode;
  if (timeline.usage) session.usage.value = timeline.usage;
  showCards(session, timeline, cardsBefore);
  for (const run of timeline.runs ?? []) placeRun(session.turns.peek(), run);
  session.plan.value = lastPlan(session.turns.peek()) ?? session.plan.peek();
  if (isRunning) beginRun(session, session.startedAt.peek() ?? now);
}

/** Cards opened or answered while the history was read are newer than what it says of them. */
function showCards(session: Session, timeline: SessionTimeline, before: readonly Card[]): void {
  const shown = session.cards.peek();
  const isIn = (cards: readonly Card[], id: string) => cards.some(({ request }) => request.id === id);
  const read: Card[] = [
    ...(timeline.questions ?? []).map((request): Card => ({ kind: "question", request })),
    ...(timeline.permissions ?? []).map((request): Card => ({ kind: "permission", request })),
  ];
  const stillOpen = read
    .filter(({ request: { id } }) => !isIn(before, id) || isIn(shown, id))
    // The card that is there may carry an offer, which the history does not tell.
    .map((card) => shown.find(({ request }) => request.id === card.request.id) ?? card);
  const opened = shown.filter(({ request: { id } }) => !isIn(before, id) && !isIn(read, id));
  session.cards.value = [...stillOpen, ...opened];
}

/** Delegated work without a call of its own stands at the start of the turn in which it began. */
function placeRun(turns: readonly Turn[], run: Parameters<typeof startedRun>[1]): void {
  const isShown = turns.some((turn) =>
    turn.items.peek().some((item) => (item.kind === "run" ? item.runId === run.id : startedRun(item, run))),
  );
  if (isShown) return;
  const turn = turns.findLast(({ request }) => (request?.at ?? 0) <= run.createdAt);
  if (turn) turn.items.value = [newRun(run.id), ...turn.items.peek()];
}

function lastPlan(turns: readonly Turn[]) {
  for (const turn of turns.toReversed()) {
    const tools = turn.items
      .peek()
      .filter((item) => item.kind === "tool" && toolFamily(item.name) === "todo");
    const last = tools.at(-1);
    if (last?.kind === "tool") return planFromTodoOutput(last.result.peek()?.output ?? "");
  }
  return null;
}
