import { untracked } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { Host } from "../../host/bridge.ts";
import { createHistoryReader } from "../session/history.ts";
import type { Session } from "../session/session.ts";

/** Reads conversations, and knows which of them went on without this page. */
export interface Readings {
  read(session: Session): Promise<void>;
  /** The session is opened: what was put off is read now. */
  readIfOutdated(session: Session): void;
  /** Pushes may have been missed for it: it is read when it is opened again. */
  putOff(session: Session): void;
  /** Its run is told to this page, until the list that follows the end. */
  follow(session: Session): void;
  takeMeta(session: Session, meta: SessionMeta): void;
  /** Whether another program works on the session, or has since it was read. */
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
  /** The last use of a session that its conversation shows. */
  const shownUse = new WeakMap<Session, number | undefined>();

  const read = async (session: Session) => {
    const lastUse = untracked(() => metaOf(session)?.updatedAt);
    await readHistory(session);
    shownUse.set(session, lastUse);
  };
  return {
    read,
    readIfOutdated(session) {
      if (outdated.delete(session)) void read(session);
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
