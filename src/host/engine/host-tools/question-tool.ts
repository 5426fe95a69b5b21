/*
 * Offers the agent a single tool with which it asks the person a question, bound to one engine,
 * session and turn. The executor ignores the name it is given, since `takes` admits only this one,
 * and passes the call's id on with its arguments and abort signal.
 */
import { ASK_USER_QUESTION_HOST_TOOL } from "../../tools/question.ts";
import { askUserQuestion } from "../cards/ask-question.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import type { ToolFamily } from "./tool-families.ts";

export function questionTool(engine: Engine, session: LiveSession, run: TurnRun): ToolFamily {
  return {
    tools: [ASK_USER_QUESTION_HOST_TOOL],
    takes: (name) => name === ASK_USER_QUESTION_HOST_TOOL.name,
    executor: (_name, args, signal, { toolCallId }) =>
      askUserQuestion(engine, session, run, { args, signal, toolCallId }),
    options: { rejectOversize: true },
    asksItself: true,
  };
}
