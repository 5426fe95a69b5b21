import type { SubagentRun } from "../../../shared/subagents/subagent-run.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { answerForParent } from "../../subagents/runs/life/child-answer.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { subagentHostTools } from "../../tools/delegation/subagents.ts";
import type { LiveSession } from "../state/sessions/live-session.ts";
import type { TurnRun } from "../state/turns/turn-run.ts";
import type { ToolFamily } from "./tool-families.ts";

const MAX_ERROR = 2000;
/** Else the model would often start again what the person has just stopped. */
const STOPPED = "It was stopped on purpose. Start it again only if the person asks for it.";

/**
 * Takes every call that no other family has taken, so it has to be last in the list. `captureTurn` must have run
 * before.
 */
export function subagentTools(
  subagents: SubagentManager,
  { id }: LiveSession,
  { turnId }: TurnRun,
): ToolFamily {
  const roles = subagents.definitions(id).filter((role) => role.enabled && role.effective);
  return {
    tools: subagentHostTools(roles),
    takes: () => true,
    executor: {
      list: () =>
        roles.map(({ name, description, tools, model, source }) => {
          return { name, description, tools, model, source };
        }),
      run: async (request, signal) => subagentSummary(await subagents.run(id, request, turnId, signal)),
      sendMessage: (message, signal) => subagents.sendMessage(id, message, turnId, signal),
      resume: async (request, signal) => subagentSummary(await subagents.resume(id, request, turnId, signal)),
      wait: async (runId, signal) => subagentSummary(await subagents.wait(id, runId, signal)),
      cancel: (runId) => subagents.cancel(id, runId),
    },
  };
}

/** A subagent's run in short, for the model. */
export function subagentSummary({ id, definition, status, result, error, usage }: SubagentRun) {
  const reason = error || (status === "cancelled" && STOPPED);
  return {
    runId: id,
    agent: definition.name,
    status,
    ...(result && { result: answerForParent(result) }),
    ...(reason && { error: cutText(reason, MAX_ERROR) }),
    ...(usage && { usage }),
  };
}
