import { agentsCreateAgent } from "../funcs/agentsCreateAgent.ts";
import { agentsDeleteAgent } from "../funcs/agentsDeleteAgent.ts";
import { agentsGetAgent } from "../funcs/agentsGetAgent.ts";
import { agentsListAgents } from "../funcs/agentsListAgents.ts";
import { agentsUpdateAgent } from "../funcs/agentsUpdateAgent.ts";
import { group } from "../lib/group.ts";

/** Agents that run on the gateway. */
export class Agents extends group({
  listAgents: agentsListAgents,
  createAgent: agentsCreateAgent,
  getAgent: agentsGetAgent,
  updateAgent: agentsUpdateAgent,
  deleteAgent: agentsDeleteAgent,
}) {}
