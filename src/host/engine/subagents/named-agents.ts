import {
  agentMentionCandidates,
  explicitAgentMentions,
  withoutAgentMentions,
} from "../../../shared/prompts/agent-mentions.ts";
import { REQUESTED_RESULT_START } from "../../../shared/prompts/subagent-results.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { subagentSummary } from "../host-tools/subagent-tools.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import { isLive, noteOutput } from "../state/turns/turn-run.ts";

/** Runs the subagents that a person names in a message, before the agent gets it. */
export function namedAgents(obtain: () => SubagentManager): AgentMentions {
  return {
    mayBeIn: (prompt) => agentMentionCandidates(prompt).length > 0,
    async run(session, run, prompt) {
      if (agentMentionCandidates(prompt).length === 0) return "";
      const subagents = obtain();
      const known = subagents
        .definitions(session.id)
        .filter(({ enabled, effective }) => enabled && effective);
      const named = explicitAgentMentions(
        prompt,
        known.map(({ name }) => name),
      );
      const assignment = withoutAgentMentions(prompt, named) || prompt;
      const results: string[] = [];
      for (const agent of named) {
        if (!isLive(session, run)) break;
        noteOutput(run, "tool");
        const request = { agent, assignment, mode: "foreground" as const };
        const summary = subagentSummary(await subagents.run(session.id, request, run.turnId));
        results.push(`${REQUESTED_RESULT_START}${agent} result:\n${JSON.stringify(summary)}`);
      }
      return results.join("");
    },
  };
}
