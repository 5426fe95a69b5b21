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

/**
 * How long the results for a message that came too late for its turn are kept, in case it is sent again as a turn of
 * its own.
 */
const SENT_AGAIN_WITHIN_MS = 60_000;

/** Runs the subagents that a person names in a message, before the agent gets it. */
export function namedAgents(obtain: () => SubagentManager): AgentMentions {
  /** Results for such messages by session, so that the subagents don't do the same work twice. */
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
          .run(session.id, request, run.turnId, run.halted.signal)
          .then(subagentSummary, (error: unknown) => {
            // An earlier subagent may have written files, which can only be undone if the request reaches the agent:
            // go on.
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
