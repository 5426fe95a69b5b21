/*
 * Turns the tools that a subsystem describes in a `SessionTools` object into a family for one
 * turn. The subsystem supplies definitions, names and execution; this code adds the check for an
 * active turn and the context of the session.
 */
import type { SessionTools, ToolContext } from "../../tools/session-tools.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { requireActiveTurn, type ToolFamily } from "./tool-families.ts";

/** What a subsystem offers the agent, in this turn. */
export function sessionToolFamily(tools: SessionTools, session: LiveSession, run: TurnRun): ToolFamily {
  // Read at each call, since the model can change during a turn.
  const context = (): ToolContext => ({
    sessionId: session.id,
    turnId: run.turnId,
    cwd: session.cwd,
    model: session.model,
    mode: session.mode,
    permissionMode: session.permissionMode,
    ...(run.scheduledRunId !== undefined && { scheduledRunId: run.scheduledRunId }),
  });
  return {
    tools: tools.offered(context()),
    // `names` doesn't depend on the context, unlike `offered`, so a tool left out of this turn's
    // offer can still be taken and gets its answer from `execute`.
    takes: (name) => tools.names.has(name),
    executor: (name, args, signal) => {
      requireActiveTurn(tools.subject, session, run, signal);
      return tools.execute(name, args, context(), signal);
    },
    ...(tools.options && { options: tools.options }),
    ...(tools.asksItself && { asksItself: tools.asksItself }),
  };
}
