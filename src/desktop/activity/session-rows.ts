import { ActivityCopy } from "../../shared/activity-texts/activity-copy.ts";
import { ShellCopy } from "../../shared/activity-texts/shell-copy.ts";
import { iconFor } from "../../shared/activity-texts/tool-texts.ts";
import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { ActivityState, MenuBarRow } from "../../shared/protocol/shell-protocol.ts";
import { type Activity, receiptOf } from "./activity.ts";

/** The order in which states are listed: sessions that need the person come first. */
const RANKED: ActivityState[] = ["waiting", "running", "failed", "finished", "idle"];

/** A session in the lists outside the page. */
export function sessionRow(
  session: SessionMeta,
  activity: Activity | undefined,
  unseen: boolean,
): MenuBarRow {
  const state = stateOf(session, activity);
  const { id, title, cwd } = session;
  return {
    ...{ id, title, cwd, state, unseen },
    icon: activity?.icon ?? iconFor(state),
    label:
      activity?.label() || (state === "running" ? ShellCopy.sessionRunning() : ActivityCopy.statusIdle()),
    startedAt: activity?.startedAt ?? null,
    receipt: activity ? receiptOf(activity) : "",
  };
}

/** Sorts the sessions by state and keeps their order within each. */
export function byState(
  sessions: readonly SessionMeta[],
  activityOf: (id: string) => Activity | undefined,
): Record<ActivityState, SessionMeta[]> {
  const groups = Object.fromEntries(RANKED.map((state) => [state, [] as SessionMeta[]]));
  for (const session of sessions) groups[stateOf(session, activityOf(session.id))]?.push(session);
  return groups as Record<ActivityState, SessionMeta[]>;
}

const stateOf = ({ status }: SessionMeta, activity: Activity | undefined): ActivityState =>
  activity?.state ?? (status === "running" ? "running" : "idle");
