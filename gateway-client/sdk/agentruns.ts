import { agentRunsCreateAgentRun } from "../funcs/agentRunsCreateAgentRun.ts";
import { agentRunsDecideAgentRunMcpApproval } from "../funcs/agentRunsDecideAgentRunMcpApproval.ts";
import { agentRunsGetAgentRun } from "../funcs/agentRunsGetAgentRun.ts";
import { agentRunsListAgentRuns } from "../funcs/agentRunsListAgentRuns.ts";
import { agentRunsStreamAgentRunEvents } from "../funcs/agentRunsStreamAgentRunEvents.ts";
import { agentRunsWakeAgentRun } from "../funcs/agentRunsWakeAgentRun.ts";
import { group } from "../lib/group.ts";

/** What an agent did, or is doing. */
export class AgentRuns extends group({
  listAgentRuns: agentRunsListAgentRuns,
  createAgentRun: agentRunsCreateAgentRun,
  streamAgentRunEvents: agentRunsStreamAgentRunEvents,
  wakeAgentRun: agentRunsWakeAgentRun,
  decideAgentRunMcpApproval: agentRunsDecideAgentRunMcpApproval,
  getAgentRun: agentRunsGetAgentRun,
}) {}
