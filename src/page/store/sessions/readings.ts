import { untracked } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { Host } from "../../host/bridge.ts";
import { createHistoryReader } from "../session/history.ts";
import type { Session } from "../session/session.ts";

/** Reads conversations, and notes which have continued without this page. */
export interface Readings {
  read(session: Session): Promise<void>;
  /** Reads a session that is opened, if that was postponed or has failed. */
  readIfOutdated(session: Session): void;
  /** Pushes for the session may have been missed: read it when it is opened again. */
  putOff(session: Session): void;
  /** The page gets the events of this session's run, until the first list after its end. */
  follow(session: Session): void;
  takeMeta(session: Session, meta: SessionMeta): void;
  /** Whether another program is working on the session, or has since it was read. */
  isBehind(session: Session): boolean;
}

export function createReadings(
  host: Host,
  metaOf: (session: Session) => SessionMeta | undefined,
  now: () => number,
): Readings {
  const readHistory = createHistoryReader(host, now);
  const outdated = new WeakSet<Session>();
  const followed = new WeakSet<Session>();
  /** The time of last use up to which each conversation was read. */
  const shownUse = new WeakMap<Session, number | undefined>();

  const read = async (session: Session) => {
    const lastUse = untracked(() => metaOf(session)?.updatedAt);
    await readHistory(session);
    shownUse.set(session, lastUse);
  };
  return {
    read,
    readIfOutdated(session) {
      if (outdated.delete(session) || session.history.peek() === "unavailable") void read(session);
    },
    putOff: (session) => void outdated.add(session),
    follow: (session) => void followed.add(session),
    takeMeta(session, { status, updatedAt }) {
      if (followed.has(session)) shownUse.set(session, updatedAt);
      if (status !== "running") followed.delete(session);
    },
    isBehind: (session) =>
      !followed.has(session) &&
      (session.status.peek() === "running" ||
        session.history.peek() !== "read" ||
        shownUse.get(session) !== metaOf(session)?.updatedAt),
  };
}
