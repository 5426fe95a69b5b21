import {
  boolean,
  dateTime,
  enumeration,
  integer,
  json,
  list,
  map,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { ToolDefinition } from "./agent-tools.ts";

/** How long an agent's model thinks before it answers. */
export const AgentReasoningConfigurationEffort = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type AgentReasoningConfigurationEffort = ValueOf<typeof AgentReasoningConfigurationEffort>;

/** The reasoning settings of an agent's model. */
export const AgentReasoningConfiguration = object({
  effort: optional(AgentReasoningConfigurationEffort),
});
export interface AgentReasoningConfiguration extends ValueOf<typeof AgentReasoningConfiguration> {}

/** Whether an agent answers in free text or in JSON. */
export const AgentTextConfigurationType = enumeration({ Text: "text", JsonObject: "json_object" });
export type AgentTextConfigurationType = ValueOf<typeof AgentTextConfigurationType>;

/** How much an agent says. */
export const AgentTextConfigurationVerbosity = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type AgentTextConfigurationVerbosity = ValueOf<typeof AgentTextConfigurationVerbosity>;

/** The form of an agent's answers. */
export const AgentTextConfigurationFormat = object({
  type: optional(AgentTextConfigurationType),
});
export interface AgentTextConfigurationFormat extends ValueOf<typeof AgentTextConfigurationFormat> {}

/** The form and length of an agent's answers. */
export const AgentTextConfiguration = object({
  format: optional(AgentTextConfigurationFormat),
  verbosity: optional(AgentTextConfigurationVerbosity),
});
export interface AgentTextConfiguration extends ValueOf<typeof AgentTextConfiguration> {}

/** What stands under `object` in an agent. */
export const AgentObject = enumeration({ Agent: "agent" });
export type AgentObject = ValueOf<typeof AgentObject>;

/** What stands under `object` in a saved version of an agent. */
export const AgentVersionObject = enumeration({ AgentVersion: "agent.version" });
export type AgentVersionObject = ValueOf<typeof AgentVersionObject>;

/** What stands under `object` in a connector. */
export const AgentConnectorObject = enumeration({ AgentConnector: "agent.connector" });
export type AgentConnectorObject = ValueOf<typeof AgentConnectorObject>;

/** What stands under `object` in the answer to a deletion of a connector. */
export const AgentConnectorDeletedObject = enumeration({ AgentConnectorDeleted: "agent.connector.deleted" });
export type AgentConnectorDeletedObject = ValueOf<typeof AgentConnectorDeletedObject>;

/** What stands under `object` in a page of agents. */
export const AgentListObject = enumeration({ List: "list" });
export type AgentListObject = ValueOf<typeof AgentListObject>;

/** What stands under `object` in a page of versions. */
export const AgentVersionListObject = enumeration({ List: "list" });
export type AgentVersionListObject = ValueOf<typeof AgentVersionListObject>;

/** What stands under `object` in a page of connectors. */
export const AgentConnectorListObject = enumeration({ List: "list" });
export type AgentConnectorListObject = ValueOf<typeof AgentConnectorListObject>;

/** An agent as the gateway stores it now; `version` is the number of its current version. */
export const Agent = object({
  object: AgentObject,
  id: string,
  name: string,
  description: nullable(string),
  model: string,
  instructions: nullable(string),
  tools: list(ToolDefinition),
  tool_choice: optional(json),
  parallel_tool_calls: boolean,
  max_tool_calls: nullable(integer),
  text: nullable(AgentTextConfiguration),
  reasoning: nullable(AgentReasoningConfiguration),
  metadata: map(string),
  version: integer,
  created_at: dateTime,
  updated_at: dateTime,
  deleted_at: nullable(dateTime),
});
export interface Agent extends ValueOf<typeof Agent> {}

/** An agent's settings as they stood in one version, and the version that they were restored from. */
export const AgentVersion = object({
  object: AgentVersionObject,
  id: string,
  agent_id: string,
  version: integer,
  is_current: boolean,
  restored_from_version: nullable(integer),
  name: string,
  description: nullable(string),
  model: string,
  instructions: nullable(string),
  tools: list(ToolDefinition),
  tool_choice: optional(json),
  parallel_tool_calls: boolean,
  max_tool_calls: nullable(integer),
  text: nullable(AgentTextConfiguration),
  reasoning: nullable(AgentReasoningConfiguration),
  metadata: map(string),
  created_at: dateTime,
});
export interface AgentVersion extends ValueOf<typeof AgentVersion> {}

/** The messaging services through which people can write to an agent. */
export const Provider = enumeration({ Telegram: "telegram", Whatsapp: "whatsapp" });
export type Provider = ValueOf<typeof Provider>;

/** Links an agent to one account of a messaging service. The account's credentials never travel in it. */
export const AgentConnector = object({
  object: AgentConnectorObject,
  id: string,
  agent_id: string,
  provider: Provider,
  name: nullable(string),
  status: string,
  provider_account_id: string,
  provider_account_name: nullable(string),
  config: optional(json),
  credentials_configured: boolean,
  last_error: optional(json),
  created_at: dateTime,
  updated_at: dateTime,
  deleted_at: nullable(dateTime),
});
export interface AgentConnector extends ValueOf<typeof AgentConnector> {}

/** The answer to the deletion of a connector. */
export const AgentConnectorDeleted = object({
  object: AgentConnectorDeletedObject,
  id: string,
  deleted: boolean,
});
export interface AgentConnectorDeleted extends ValueOf<typeof AgentConnectorDeleted> {}

/** A page of agents. */
export const AgentList = object({
  object: AgentListObject,
  data: list(Agent),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface AgentList extends ValueOf<typeof AgentList> {}

/** A page of an agent's versions. */
export const AgentVersionList = object({
  object: AgentVersionListObject,
  data: list(AgentVersion),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface AgentVersionList extends ValueOf<typeof AgentVersionList> {}

/** A page of an agent's connectors. */
export const AgentConnectorList = object({
  object: AgentConnectorListObject,
  data: list(AgentConnector),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface AgentConnectorList extends ValueOf<typeof AgentConnectorList> {}
