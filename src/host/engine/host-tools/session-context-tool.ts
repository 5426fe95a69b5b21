/*
 * Offers the agent one tool that reads the context of a session. The executor doesn't read
 * anything itself: it hands the call to the tool's shared code together with a `reader`, which
 * ties the parsing of the arguments to a read within this engine, session and turn.
 */
import {
  parseReadSessionContextInput,
  type ReadSessionContextInput,
} from "../../sessions/context/context-input.ts";
import {
  executeReadSessionContextTool,
  READ_SESSION_CONTEXT_HOST_TOOL,
} from "../../tools/session-context.ts";
import { readSessionContext } from "../history/session-context.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import type { ToolFamily } from "./tool-families.ts";

export function sessionContextTool(engine: Engine, session: LiveSession, run: TurnRun): ToolFamily {
  const reader = {
    parse: parseReadSessionContextInput,
    // The engine, session and turn are fixed here, so the tool's code supplies only the parsed
    // input and the signal of the call.
    read: (input: ReadSessionContextInput, signal: AbortSignal) =>
      readSessionContext(engine, session, run, input, signal),
  };
  return {
    tools: [READ_SESSION_CONTEXT_HOST_TOOL],
    takes: (name) => name === READ_SESSION_CONTEXT_HOST_TOOL.name,
    executor: (name, args, signal) => executeReadSessionContextTool(name, args, reader, signal),
  };
}
