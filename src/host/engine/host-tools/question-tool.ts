import { ASK_USER_QUESTION_HOST_TOOL } from "../../tools/question.ts";
import { askUserQuestion } from "../cards/ask-question.ts";
import type { Engine } from "../state/engine.ts";
import type { LiveSession } from "../state/live-session.ts";
import type { TurnRun } from "../state/turn-run.ts";
import type { ToolFamily } from "./host-tool-set.ts";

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
