import { agentConnectorsActivateAgentConnector } from "../funcs/agentConnectorsActivateAgentConnector.ts";
import { agentConnectorsCreateAgentConnector } from "../funcs/agentConnectorsCreateAgentConnector.ts";
import { agentConnectorsDeleteAgentConnector } from "../funcs/agentConnectorsDeleteAgentConnector.ts";
import { agentConnectorsGetAgentConnector } from "../funcs/agentConnectorsGetAgentConnector.ts";
import { agentConnectorsListAgentConnectors } from "../funcs/agentConnectorsListAgentConnectors.ts";
import { agentConnectorsSetupWhatsAppAppWebhook } from "../funcs/agentConnectorsSetupWhatsAppAppWebhook.ts";
import { group } from "../lib/group.ts";

/** Where people reach an agent: Telegram and WhatsApp. */
export class AgentConnectors extends group({
  listAgentConnectors: agentConnectorsListAgentConnectors,
  createAgentConnector: agentConnectorsCreateAgentConnector,
  setupWhatsAppAppWebhook: agentConnectorsSetupWhatsAppAppWebhook,
  getAgentConnector: agentConnectorsGetAgentConnector,
  deleteAgentConnector: agentConnectorsDeleteAgentConnector,
  activateAgentConnector: agentConnectorsActivateAgentConnector,
}) {}
