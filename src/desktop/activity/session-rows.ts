import type { SessionMeta } from "../../shared/protocol/agent-events.ts";
import type { ActivityState, MenuBarRow } from "../../shared/protocol/shell-protocol.ts";
import { ActivityCopy } from "../../shared/shell-texts/activity-copy.ts";
import { ShellCopy } from "../../shared/shell-texts/shell-copy.ts";
import { iconFor } from "../../shared/shell-texts/tool-texts.ts";
import { type Activity, receiptOf } from "./activity.ts";

/** In which order the states are listed: what needs the person comes first. */
const RANKED: ActivityState[] = ["waiting", "running", "failed", "finished", "idle"];

/** A session in the lists outside the page. */
export function sessionRow(
  session: SessionMeta,
  activity: Activity | undefined,
  unseen: boolean,
): MenuBarRow {
  const state = activity?.state ?? (session.status === "running" ? "running" : "idle");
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

/** Rows of one state stay in the order in which they came. */
export const ranked = (rows: readonly MenuBarRow[]): MenuBarRow[] =>
  RANKED.flatMap((state) => rows.filter((row) => row.state === state));
