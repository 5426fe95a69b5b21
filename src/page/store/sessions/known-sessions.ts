import { type Signal, signal } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { Host } from "../../host/bridge.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";
import { type Activity, createActivity } from "./activity.ts";
import { createOpenedSessions, type OpenedSessions } from "./opened-sessions.ts";
import { createReadings, type Readings } from "./readings.ts";

/** All sessions: as the host lists them, and those that the page holds. */
export interface KnownSessions {
  readonly host: Host;
  readonly now: () => number;
  readonly list: Signal<readonly SessionMeta[]>;
  readonly archived: Signal<readonly SessionMeta[]>;
  readonly isKnown: Signal<boolean>;
  readonly withheld: Signal<number>;
  readonly starting: Signal<readonly Session[]>;
  readonly activity: Activity;
  readonly opened: OpenedSessions;
  readonly readings: Readings;
  /** Told of each session that was deleted, or belongs to an account that left. */
  readonly goneListeners: ((session: Session) => void)[];
  metaOf(sessionId: string | null): SessionMeta | undefined;
}

export function knowSessions(host: Host, layout: Layout, now: () => number): KnownSessions {
  const list = signal<readonly SessionMeta[]>([]);
  const archived = signal<readonly SessionMeta[]>([]);
  const starting = signal<readonly Session[]>([]);
  const metaOf = (sessionId: string | null) => {
    const isIt = ({ id }: SessionMeta) => id === sessionId;
    return list.value.find(isIt) ?? archived.value.find(isIt);
  };
  return {
    host,
    now,
    list,
    archived,
    isKnown: signal(false),
    withheld: signal(0),
    starting,
    activity: createActivity(host),
    opened: createOpenedSessions(layout, (session) => starting.value.includes(session)),
    readings: createReadings(host, (session) => metaOf(session.id.value), now),
    goneListeners: [],
    metaOf,
  };
}
