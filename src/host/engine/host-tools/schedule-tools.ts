/*
 * Builds the family of schedule tools for one turn. The definitions are worked out once, when the
 * family is built, whereas each call first has to pass the check for an active turn and then runs
 * with a context put together at that moment.
 */
import {
  executeScheduleTool,
  SCHEDULE_TOOL_NAMES,
  type ScheduleToolContext,
  type ScheduleToolHost,
  scheduleHostTools,
} from "../../tools/schedule.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { requireActiveTurn, type ToolFamily } from "./tool-families.ts";

export function scheduleTools(host: ScheduleToolHost, session: LiveSession, run: TurnRun): ToolFamily {
  // The model can change during a turn.
  const context = (): ScheduleToolContext => ({
    sessionId: session.id,
    turnId: run.turnId,
    cwd: session.cwd,
    model: session.model,
    mode: session.mode,
    permissionMode: session.permissionMode,
    ...(run.scheduledRunId !== undefined && { scheduledRunId: run.scheduledRunId }),
  });
  return {
    tools: scheduleHostTools(context()),
    takes: (name) => SCHEDULE_TOOL_NAMES.has(name),
    executor: (name, args, signal) => {
      // This has to come first: it throws for a turn that is over or a call that was aborted, so
      // such a call never reaches the schedule host.
      requireActiveTurn("schedule", session, run, signal);
      return executeScheduleTool(name, args, host, context(), signal);
    },
  };
}
