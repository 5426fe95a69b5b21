import { type Signal, signal } from "@preact/signals";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import type { Host } from "../../host/bridge.ts";
import type { Layout } from "../kept/layout.ts";
import type { Session } from "../session/session.ts";
import { type Activity, createActivity } from "./activity.ts";
import { createOpenedSessions, type OpenedSessions } from "./opened-sessions.ts";
import { createReadings, type Readings } from "./readings.ts";

/** `heir` is the session that takes the place of the one that is gone, if any does. */
export type GoneListener = (gone: Session, heir?: Session) => void;

/** The sessions in the host's list, and those open in the page. */
export interface KnownSessions {
  readonly host: Host;
  readonly layout: Layout;
  readonly now: () => number;
  readonly list: Signal<readonly SessionMeta[]>;
  readonly archived: Signal<readonly SessionMeta[]>;
  readonly isKnown: Signal<boolean>;
  readonly withheld: Signal<number>;
  readonly starting: Signal<readonly Session[]>;
  readonly activity: Activity;
  readonly opened: OpenedSessions;
  readonly readings: Readings;
  /** Called for each session that was deleted, belongs to a signed-out account or gave its place to another. */
  readonly goneListeners: GoneListener[];
  /** Called for each session whose run has ended without an event, once the page shows how. */
  readonly missedEndListeners: ((session: Session) => void)[];
  /** Reads the list again while another program works on an open session. */
  looking?: ReturnType<typeof setTimeout>;
  metaOf(sessionId: string | null): SessionMeta | undefined;
}

/** Whether the session had this id before requests in it were edited. */
export const wasNamed = ({ formerIds }: SessionMeta, sessionId: string | null): boolean =>
  sessionId !== null && formerIds?.includes(sessionId) === true;

export function knowSessions(host: Host, layout: Layout, now: () => number): KnownSessions {
  const list = signal<readonly SessionMeta[]>([]);
  const archived = signal<readonly SessionMeta[]>([]);
  const starting = signal<readonly Session[]>([]);
  const metaOf = (sessionId: string | null) => {
    const all = [...list.value, ...archived.value];
    return all.find(({ id }) => id === sessionId) ?? all.find((meta) => wasNamed(meta, sessionId));
  };
  return {
    host,
    layout,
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
    missedEndListeners: [],
    metaOf,
  };
}
