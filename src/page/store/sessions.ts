import { batch, type ReadonlySignal, type Signal, signal, untracked } from "@preact/signals";
import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import type { MenuBarSnapshot, PaneActivity } from "../../shared/protocol/shell-protocol.ts";
import { PALETTE_LIMIT } from "../../shared/shell-texts/activity-lines.ts";
import type { Host } from "../host/bridge.ts";
import { applyAgentEvent, beginRun } from "./agent-events.ts";
import { createHistoryReader, takeBack } from "./history.ts";
import type { Layout } from "./layout.ts";
import { createOpenedSessions } from "./opened-sessions.ts";
import { newSession, type Session } from "./session.ts";

/** A listing taken just before a run began still calls the session idle. */
const RUN_GRACE_MS = 5000;

export interface Sessions {
  /** Newest first, without the archived ones. */
  readonly list: ReadonlySignal<readonly SessionMeta[]>;
  readonly archived: ReadonlySignal<readonly SessionMeta[]>;
  /** Whether the host has told them: until then nobody knows that there are none. */
  readonly isKnown: ReadonlySignal<boolean>;
  /** How many sessions wait for their account to be confirmed. */
  readonly withheld: ReadonlySignal<number>;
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
  /** Told of each session that was deleted, or belongs to an account that left. */
  onGone(listener: (session: Session) => void): void;
  readHistory(session: Session): Promise<void>;
  readList(): Promise<void>;
  /** Reads again what may have changed: everything where pushes were missed, else what another program has done. */
  refresh(hasMissed: boolean): Promise<void>;
}

export function createSessions(host: Host, layout: Layout, now: () => number = Date.now): Sessions {
  const list = signal<readonly SessionMeta[]>([]);
  const archived = signal<readonly SessionMeta[]>([]);
  const isKnown = signal(false);
  const withheld = signal(0);
  const snapshot = signal<MenuBarSnapshot>(NOTHING_RUNS);
  const activities = signal<Record<string, PaneActivity>>({});
  const starting = signal<readonly Session[]>([]);
  const opened = createOpenedSessions(layout, (session) => starting.value.includes(session));
  const reader = createHistoryReader(host, now);
  const goneListeners: ((session: Session) => void)[] = [];
  /** What pushes may have been missed for, to be read when it is opened again. */
  const outdated = new WeakSet<Session>();
  /** Their runs are told to this page, until the list that follows the end. */
  const followed = new WeakSet<Session>();
  /** The last use of a session that its conversation shows. */
  const shownUse = new WeakMap<Session, number | undefined>();

  const metaOfId = (sessionId: string | null) => {
    const isIt = ({ id }: SessionMeta) => id === sessionId;
    return list.value.find(isIt) ?? archived.value.find(isIt);
  };
  const metaOf = (session: Session) => metaOfId(session.id.value);
  const readHistory = async (session: Session) => {
    const lastUse = untracked(() => metaOf(session)?.updatedAt);
    await reader(session);
    shownUse.set(session, lastUse);
  };
  /** Whether another program works on the session, or has since it was read. */
  const isBehind = (session: Session) =>
    !followed.has(session) &&
    (session.status.peek() === "running" ||
      session.history.peek() !== "read" ||
      shownUse.get(session) !== metaOf(session)?.updatedAt);

  const readMarks = async (session: Session, sessionId: string) => {
    // Without them the conversation reads as well.
    const answer = await host.request("app/sessions/chapters", { sessionId }).catch(() => null);
    if (answer) session.marks.value = answer.chapters;
  };

  const name = (session: Session, sessionId: string) => {
    opened.addKey(session, sessionId);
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
    const before = list.peek();
    list.value = sessions;
    for (const meta of sessions) {
      const session = opened.byKey(meta.id);
      if (!session) continue;
      session.folder.value = meta.cwd;
      if (followed.has(session)) shownUse.set(session, meta.updatedAt);
      if (meta.status !== "running") followed.delete(session);
      // Its account has been confirmed since.
      const isBack = session.history.peek() === "unavailable" && !before.some(({ id }) => id === meta.id);
      if (isBack) void readHistory(session);
      const startedAt = session.startedAt.peek() ?? 0;
      // The host has a session as soon as its place exists; the agent begins when that is ready.
      if (starting.peek().includes(session)) continue;
      // The end of the run was missed.
      if (meta.status === "idle" && session.status.peek() === "running" && now() - startedAt > RUN_GRACE_MS) {
        applyAgentEvent(session, { type: "status", status: "idle" }, now());
        void readHistory(session);
      }
    }
  };

  const readList = async () => {
    const before = [...list.peek(), ...archived.peek()];
    const answer = await host.request("sessions/list", { includeArchived: true });
    const { sessions } = answer;
    host.settle();
    batch(() => {
      withheld.value = answer.withheld ?? 0;
      isKnown.value = true;
      archived.value = sessions.filter((meta) => meta.archived);
      takeList(sessions.filter((meta) => !meta.archived));
      for (const { id, cwd } of archived.value) {
        const session = opened.byKey(id);
        if (session) session.folder.value = cwd;
      }
      letGoneGo(before);
    });
  };

  const letGoneGo = (before: readonly SessionMeta[]) => {
    const listed = new Set([...list.peek(), ...archived.peek()].map(({ id }) => id));
    for (const { id } of before) {
      const session = listed.has(id) ? undefined : opened.byKey(id);
      // After a rewind it goes on under another name.
      if (!session || session.isRewinding || session.id.peek() !== id) continue;
      for (const listener of goneListeners) listener(session);
      opened.letGo(session);
    }
  };

  const open = (sessionId: string) => {
    const known = opened.byKey(sessionId);
    if (known) {
      opened.touch(known);
      if (outdated.delete(known)) void readHistory(known);
      return known;
    }
    const meta = untracked(() => metaOfId(sessionId));
    const session = newSession(sessionId, sessionId, meta?.cwd ?? "");
    opened.add(session);
    if (meta?.status === "running") joinRun(session);
    void readHistory(session);
    void readMarks(session, sessionId);
    return session;
  };

  const take = (push: BridgePush) => {
    if (push.kind === "sessions-changed") {
      withheld.value = push.withheld ?? 0;
      const listed = new Set(push.sessions.map(({ id }) => id));
      const hasLost = list.peek().some(({ id }) => !listed.has(id));
      // Only the whole list tells the archived ones from those that are gone.
      if (hasLost) void readList().catch(() => takeList(push.sessions));
      else takeList(push.sessions);
    }
    if (push.kind === "session-adopted") {
      const session = opened.byKey(push.draftId);
      if (session) name(session, push.sessionId);
    }
    if (push.kind !== "agent-event") return;
    const session = opened.byKey(push.key);
    if (!session) return;
    const { event } = push;
    const startsByItself =
      event.type === "status" && event.status === "running" && session.status.peek() !== "running";
    if (event.type === "request-returned") takeBack(session, event.request);
    else applyAgentEvent(session, event, now());
    if (session.status.peek() === "running") followed.add(session);
    // A run that this page did not start has a request that only the history tells.
    if (startsByItself || event.type === "timeline-invalidated") void readHistory(session);
  };
  /** From now on the host tells what is at work. */
  const watch = async () => {
    const [rows, panes] = await Promise.all([
      host.request("app/shell/sessions", { watch: true, limit: PALETTE_LIMIT }),
      host.request("app/shell/activity", { watch: true }),
    ]);
    batch(() => {
      snapshot.value = rows.snapshot;
      activities.value = panes.activities;
    });
  };
  host.onPush(take);
  host.onShellEvent((event) => {
    if (event.kind === "sessions") snapshot.value = event.snapshot;
    if (event.kind === "activity") activities.value = event.activities;
  });

  return {
    list,
    archived,
    isKnown,
    withheld,
    now: snapshot,
    activities,
    starting,
    open,
    draft: opened.draft,
    metaOf,
    byKey: opened.byKey,
    name,
    onGone: (listener) => void goneListeners.push(listener),
    readHistory,
    readList,
    async refresh(hasMissed) {
      if (hasMissed) await watch();
      await readList();
      for (const { id, status } of list.peek()) {
        const session = opened.byKey(id);
        if (session && status === "running") joinRun(session);
      }
      // Their texts are sent when the turn ends, so somebody has to see it end.
      for (const sessionId of layout.followUps().keys()) open(sessionId);
      const isShown = (session: Session) => layout.panes.peek().includes(session.id.peek() ?? "");
      const [shown, others] = [opened.all().filter(isShown), opened.all().filter((one) => !isShown(one))];
      const hasChanged = (session: Session) => hasMissed || isBehind(session);
      for (const session of others.filter(hasChanged)) outdated.add(session);
      await Promise.all(shown.filter(hasChanged).map(readHistory));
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
