/*
 * Builds the family of whiteboard tools for one turn, with its own limit for the size of results.
 * Calls are checked for an active turn before they reach the whiteboard host.
 */
import {
  executeWhiteboardTool,
  WHITEBOARD_RESULT_BYTES,
  WHITEBOARD_TOOL_NAMES,
  type WhiteboardToolHost,
  whiteboardHostTools,
} from "../../tools/whiteboard.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import { requireActiveTurn, type ToolFamily } from "./tool-families.ts";

export function whiteboardTools(host: WhiteboardToolHost, session: LiveSession, run: TurnRun): ToolFamily {
  // Copied once, so that the calls of this family run with the same mode that its definitions were
  // chosen for, even if the session's mode changes meanwhile.
  const { id: sessionId, cwd, mode } = session;
  return {
    tools: whiteboardHostTools(mode),
    takes: (name) => WHITEBOARD_TOOL_NAMES.has(name),
    executor: (name, args, signal) => {
      requireActiveTurn("whiteboard", session, run, signal);
      return executeWhiteboardTool(name, args, host, { sessionId, cwd, mode }, signal);
    },
    options: { resultByteLimit: WHITEBOARD_RESULT_BYTES, rejectOversize: true },
    asksItself: true,
  };
}
