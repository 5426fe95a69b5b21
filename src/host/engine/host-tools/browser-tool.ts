/*
 * Builds the tool family through which a child drives the browser. The context made here goes with
 * each action and carries the owning session, the mode and two callbacks, one that asks the child
 * about image support and one that asks for approval.
 */
import {
  BROWSER_CHILD_HOST_TOOL,
  BROWSER_HOST_TOOL,
  BROWSER_RESULT_BYTES,
  type BrowserHost,
  type BrowserToolContext,
  browserModelSupportsImages,
  executeBrowserAction,
} from "../../tools/browser.ts";
import { authorizeBrowserAction } from "../cards/host-approvals.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import type { ToolFamily } from "./tool-families.ts";

/** A subagent drives the browser of its parent's session. */
export function browserTool(
  engine: Engine,
  host: BrowserHost,
  session: LiveSession,
  run: TurnRun,
): ToolFamily {
  const { subagentChild, child } = session;
  const context: BrowserToolContext = {
    sessionId: subagentChild?.parentSessionId ?? session.id,
    delegated: subagentChild !== undefined,
    mode: session.mode,
    host,
    // Asked of the child when an action needs it, not when the family is built.
    modelSupportsImages: async () => browserModelSupportsImages(await child.request("get_state")),
    authorize: (action, signal) => authorizeBrowserAction(engine, session, run, action, signal),
  };
  return {
    tools: [subagentChild ? BROWSER_CHILD_HOST_TOOL : BROWSER_HOST_TOOL],
    // Holds for subagents too, so both tool definitions must carry the same name.
    takes: (name) => name === BROWSER_HOST_TOOL.name,
    executor: (_name, args, signal) => executeBrowserAction(args, context, signal),
    options: { resultByteLimit: BROWSER_RESULT_BYTES, rejectOversize: true },
    asksItself: true,
  };
}
