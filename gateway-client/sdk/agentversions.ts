import { agentVersionsGetAgentVersion } from "../funcs/agentVersionsGetAgentVersion.ts";
import { agentVersionsListAgentVersions } from "../funcs/agentVersionsListAgentVersions.ts";
import { agentVersionsRollbackAgentVersion } from "../funcs/agentVersionsRollbackAgentVersion.ts";
import { group } from "../lib/group.ts";

/** An agent's earlier configurations. */
export class AgentVersions extends group({
  listAgentVersions: agentVersionsListAgentVersions,
  getAgentVersion: agentVersionsGetAgentVersion,
  rollbackAgentVersion: agentVersionsRollbackAgentVersion,
}) {}
