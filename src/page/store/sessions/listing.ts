import { batch } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { BridgePush } from "../../../shared/protocol/bridge-push.ts";
import { applyAgentEvent } from "../session/agent-events.ts";
import type { Session } from "../session/session.ts";
import { beginRun } from "../session/turn-run.ts";
import type { KnownSessions } from "./known-sessions.ts";

/** A listing taken just before a run began still calls the session idle. */
const RUN_GRACE_MS = 5000;

/** Asks the host which sessions there are, and carries that into those that the page holds. */
export async function readList(known: KnownSessions): Promise<void> {
  const { archived, host, isKnown, list, opened, withheld } = known;
  const before = [...list.peek(), ...archived.peek()];
  const answer = await host.request("sessions/list", { includeArchived: true });
  const { sessions } = answer;
  host.settle();
  batch(() => {
    withheld.value = answer.withheld ?? 0;
    isKnown.value = true;
    archived.value = sessions.filter((meta) => meta.archived);
    takeList(
      known,
      sessions.filter((meta) => !meta.archived),
    );
    for (const { id, cwd } of archived.value) {
      const session = opened.byKey(id);
      if (session) session.folder.value = cwd;
    }
    letGoneGo(known, before);
  });
}

/** The host tells those that are not archived. */
export function takeChangedList(
  known: KnownSessions,
  push: Extract<BridgePush, { kind: "sessions-changed" }>,
): void {
  known.withheld.value = push.withheld ?? 0;
  const listed = new Set(push.sessions.map(({ id }) => id));
  const hasLost = known.list.peek().some(({ id }) => !listed.has(id));
  // Only the whole list tells the archived ones from those that are gone.
  if (hasLost) void readList(known).catch(() => takeList(known, push.sessions));
  else takeList(known, push.sessions);
}

function takeList(known: KnownSessions, sessions: readonly SessionMeta[]): void {
  const { list, opened, readings } = known;
  const before = list.peek();
  list.value = sessions;
  for (const meta of sessions) {
    const session = opened.byKey(meta.id);
    if (!session) continue;
    session.folder.value = meta.cwd;
    readings.takeMeta(session, meta);
    // Its account has been confirmed since.
    const isBack = session.history.peek() === "unavailable" && !before.some(({ id }) => id === meta.id);
    if (isBack) void readings.read(session);
    if (meta.status === "idle") endMissedRun(known, session);
  }
}

function endMissedRun({ now, readings, starting }: KnownSessions, session: Session): void {
  // The host has a session as soon as its place exists; the agent begins when that is ready.
  if (starting.peek().includes(session)) return;
  const startedAt = session.startedAt.peek() ?? 0;
  if (session.status.peek() !== "running" || now() - startedAt <= RUN_GRACE_MS) return;
  applyAgentEvent(session, { type: "status", status: "idle" }, now());
  void readings.read(session);
}

function letGoneGo(known: KnownSessions, before: readonly SessionMeta[]): void {
  const { archived, goneListeners, list, opened } = known;
  const listed = new Set([...list.peek(), ...archived.peek()].map(({ id }) => id));
  for (const { id } of before) {
    const session = listed.has(id) ? undefined : opened.byKey(id);
    // After a rewind it goes on under another name.
    if (!session || session.isRewinding || session.id.peek() !== id) continue;
    for (const listener of goneListeners) listener(session);
    opened.letGo(session);
  }
}

/** A run whose beginning was missed: by a page that was just loaded, or one that was cut off. */
export function joinRun({ activity, now }: KnownSessions, session: Session): void {
  const ended = session.turns.peek().at(-1)?.endedAt ?? 0;
  if (session.status.peek() === "running" || now() - ended < RUN_GRACE_MS) return;
  const row = activity.now.peek().sessions.find(({ id }) => id === session.id.peek());
  beginRun(session, row?.startedAt ?? now());
}
