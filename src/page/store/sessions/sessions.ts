import { type ReadonlySignal, type Signal, untracked } from "@preact/signals";
import type { AgentEvent, SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../../shared/protocol/bridge-push.ts";
import type { Host } from "../../host/bridge.ts";
import { isOfSession } from "../kept/kept-drafts.ts";
import type { Layout } from "../kept/layout.ts";
import { applyAgentEvent } from "../session/agent-events.ts";
import { takeReturned } from "../session/history.ts";
import { createOutputReader, type OutputReader } from "../session/outputs.ts";
import { newSession, type Session } from "../session/session.ts";
import type { Activity } from "./activity.ts";
import { joinNext, nameSession, readMarks, returnUnbegun } from "./changed-ids.ts";
import { type GoneListener, type KnownSessions, knowSessions } from "./known-sessions.ts";
import { joinRun, readList, takeChangedList, tellMissedEnd, watchOthers } from "./listing.ts";
import { isInUse } from "./opened-sessions.ts";

type SessionAdopted = Extract<BridgePush, { kind: "session-adopted" }>;

export interface Sessions extends Pick<Activity, "now" | "activities"> {
  /** Newest first, without the archived ones. */
  readonly list: ReadonlySignal<readonly SessionMeta[]>;
  readonly archived: ReadonlySignal<readonly SessionMeta[]>;
  /** Whether the list has been read; before that, an empty list means nothing. */
  readonly isKnown: ReadonlySignal<boolean>;
  /** The number of sessions hidden until their account is confirmed. */
  readonly withheld: ReadonlySignal<number>;
  /** Sessions that are still starting. */
  readonly starting: Signal<readonly Session[]>;
  open(sessionId: string): Session;
  /** The new session being prepared; once it has started, another one. */
  draft(): Session;
  metaOf(session: Session): SessionMeta | undefined;
  byKey(key: string): Session | undefined;
  /** Sets the session's id, at its start or after the person has gone back to an earlier request. */
  name(session: Session, sessionId: string): void;
  /** Adds the texts of a session that could not start to the next new one, unless that is empty: then false. */
  joinNext(session: Session): boolean;
  /** Called for each session that was deleted, belongs to a signed-out account or gave its place to another. */
  onGone(listener: GoneListener): void;
  /** Called for each session whose run has ended without an event, once the page shows how. */
  onMissedEnd(listener: (session: Session) => void): void;
  readHistory(session: Session): Promise<void>;
  readonly readOutputs: OutputReader;
  readList(): Promise<void>;
  /** Reads everything again if pushes were missed, otherwise only what other programs have changed. */
  refresh(hasMissed: boolean): Promise<void>;
  /** Reads what other programs have changed in this session only: another one's host may be out of reach. */
  catchUp(session: Session): Promise<void>;
}

export function createSessions(host: Host, layout: Layout, now: () => number = Date.now): Sessions {
  const known = knowSessions(host, layout, now);
  const { activity, archived, goneListeners, isKnown, list, opened, readings, starting, withheld } = known;
  host.onPush((push) => {
    if (push.kind === "sessions-changed") takeChangedList(known, push);
    if (push.kind === "session-adopted") {
      const session = opened.byKey(push.draftId);
      if (session) nameSession(known, session, push.sessionId);
      else adoptTexts(known, push);
    }
    if (push.kind === "agent-event") {
      const session = opened.byKey(push.key);
      if (session) takeEvent(known, session, push.event);
      else if (push.event.type === "done") returnUnbegun(known, push.key);
    }
  });
  return {
    list,
    archived,
    isKnown,
    withheld,
    now: activity.now,
    activities: activity.activities,
    starting,
    open: (sessionId) => openSession(known, sessionId),
    draft: opened.draft,
    metaOf: (session) => known.metaOf(session.id.value),
    byKey: opened.byKey,
    name: (session, sessionId) => nameSession(known, session, sessionId),
    joinNext: (session) => joinNext(known, session),
    onGone: (listener) => void goneListeners.push(listener),
    onMissedEnd: (listener) => void known.missedEndListeners.push(listener),
    readHistory: readings.read,
    readOutputs: createOutputReader(host),
    readList: () => readList(known),
    refresh: (hasMissed) => refresh(known, hasMissed),
    async catchUp(session) {
      await readList(known);
      if (readings.isBehind(session)) await readings.read(session);
    },
  };
}

function openSession(known: KnownSessions, sessionId: string): Session {
  const { opened, readings } = known;
  const meta = untracked(() => known.metaOf(sessionId));
  // While the person goes back to an earlier request, the list can have the new id before the session does.
  const renamed = meta?.formerIds?.map(opened.byKey).find((former) => former?.isRewinding);
  const held = opened.byKey(sessionId) ?? renamed;
  if (held) {
    opened.touch(held);
    readings.readIfOutdated(held);
    return held;
  }
  if (meta && meta.id !== sessionId) return openSession(known, meta.id);
  const session = newSession(sessionId, sessionId, meta?.cwd ?? "");
  opened.add(session);
  if (meta?.status === "running") joinRun(known, session);
  watchOthers(known);
  void readings.read(session);
  void readMarks(known, session, sessionId);
  return session;
}

function takeEvent({ now, opened, readings }: KnownSessions, session: Session, event: AgentEvent): void {
  const startsByItself =
    event.type === "status" && event.status === "running" && session.status.peek() !== "running";
  if (event.type === "request-returned") takeReturned(session, event.request);
  else applyAgentEvent(session, event, now());
  if (session.status.peek() === "running") readings.follow(session);
  // A host that is back invalidates all its conversations at once, and its line may be slow.
  if (event.type === "timeline-invalidated" && opened.isResting(session)) readings.putOff(session);
  // The request of a run that another program has started is only in the history.
  else if (startsByItself || event.type === "timeline-invalidated") void readings.read(session);
}

/** The page was loaded anew while the session was starting. */
function adoptTexts(known: KnownSessions, { draftId, sessionId }: SessionAdopted): void {
  known.layout.moveTexts(draftId, sessionId);
  if (known.layout.followUps().has(sessionId)) openSession(known, sessionId);
}

async function refresh(known: KnownSessions, hasMissed: boolean): Promise<void> {
  const { activity, layout, list, opened, readings } = known;
  const isNewPage = !known.isKnown.peek();
  if (hasMissed) await activity.watch();
  await readList(known);
  for (const { id, status } of list.peek()) {
    const session = opened.byKey(id);
    if (session && status === "running") joinRun(known, session);
  }
  const isStarting = (draftId: string) => activity.activities.peek()[draftId]?.state === "running";
  for (const id of layout.writtenFor()) if (!isStarting(id)) returnUnbegun(known, id);
  // Sessions with waiting messages are opened, since those are sent when the turn ends. It may have ended while the page
  // was loaded anew; but with a text in the console, which may be a request that came back, the person decides.
  for (const id of layout.followUps().keys()) {
    const session = isOfSession(id) && openSession(known, id);
    const mayHaveEnded = isNewPage && known.metaOf(id)?.status === "idle";
    if (session && mayHaveEnded && !isInUse(session)) tellMissedEnd(known, session);
  }
  const shown = layout.panes.peek();
  const behind = opened.all().filter((session) => hasMissed || readings.isBehind(session));
  const isShown = (session: Session) => shown.includes(session.id.peek() ?? "");
  for (const session of behind) if (!isShown(session)) readings.putOff(session);
  await Promise.all(behind.filter(isShown).map(readings.read));
}
