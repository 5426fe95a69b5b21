import {
  agentMentionCandidates,
  explicitAgentMentions,
  withoutAgentMentions,
} from "../../../shared/prompts/agent-mentions.ts";
import { withoutSkillText } from "../../../shared/prompts/prompt-text.ts";
import { REQUESTED_RESULT_START } from "../../../shared/prompts/subagent-results.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { SubagentManager } from "../../subagents/runs/subagent-manager.ts";
import { subagentSummary } from "../host-tools/subagent-tools.ts";
import type { AgentMentions } from "../state/subagent-access.ts";
import { isLive, noteOutput } from "../state/turns/turn-run.ts";

/** How long a message that its turn did not wait for may take to come again as a turn of its own. */
const SENT_AGAIN_WITHIN_MS = 60_000;

/** Runs the subagents that a person names in a message, before the agent gets it. */
export function namedAgents(obtain: () => SubagentManager): AgentMentions {
  /** What they did for such a message, by session: they must not do it twice. */
  const late = new Map<string, { prompt: string; results: Map<string, string>; at: number }>();
  const doneBefore = (sessionId: string, prompt: string) => {
    const message = late.get(sessionId);
    if (message?.prompt !== prompt) return undefined;
    late.delete(sessionId);
    return Date.now() - message.at < SENT_AGAIN_WITHIN_MS ? message.results : undefined;
  };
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
      const hasSkill = withoutSkillText(prompt) !== prompt;
      const results = new Map(doneBefore(session.id, prompt));
      for (const agent of named) {
        if (!isLive(session, run)) break;
        if (results.has(agent)) continue;
        noteOutput(run, "tool");
        run.delegated = true;
        const request = {
          ...{ agent, assignment, mode: "foreground" as const },
          ...(hasSkill && { context: prompt }),
        };
        const summary = await subagents
          .run(session.id, request, run.turnId)
          .then(subagentSummary, (error: unknown) => {
            // What one of them has written can be undone only with a request that reaches the agent.
            if (results.size === 0) throw error;
            return { agent, status: "failed", error: errorMessage(error) };
          });
        results.set(agent, `${REQUESTED_RESULT_START}${agent} result:\n${JSON.stringify(summary)}`);
      }
      if (run.outcome === "done") late.set(session.id, { prompt, results, at: Date.now() });
      return [...results.values()].join("");
    },
  };
}
