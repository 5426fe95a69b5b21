import {
  boolean,
  extensible,
  type InputOf,
  integer,
  json,
  list,
  map,
  nullable,
  object,
  optional,
  string,
  union,
  withDefault,
} from "../../lib/schema.ts";
import { AgentCompactionContextManagement, AgentScheduleSpec } from "./agent-runs.ts";
import { ToolDefinition } from "./agent-tools.ts";
import { AgentReasoningConfiguration, AgentTextConfiguration } from "./agents.ts";

/** Creates an agent: a model with its instructions, tools and settings. */
export const CreateAgentRequest = object({
  name: string,
  description: optional(nullable(string)),
  model: string,
  instructions: optional(nullable(string)),
  tools: optional(list(ToolDefinition)),
  tool_choice: optional(json),
  parallel_tool_calls: withDefault(boolean, true),
  max_tool_calls: optional(nullable(integer)),
  text: optional(nullable(AgentTextConfiguration)),
  reasoning: optional(nullable(AgentReasoningConfiguration)),
  metadata: optional(map(string)),
});
export interface CreateAgentRequest extends InputOf<typeof CreateAgentRequest> {}

/** Changes to an agent; what is left out stays as it was. */
export const UpdateAgentRequest = object({
  name: optional(string),
  description: optional(nullable(string)),
  model: optional(string),
  instructions: optional(nullable(string)),
  tools: optional(list(ToolDefinition)),
  tool_choice: optional(json),
  parallel_tool_calls: optional(boolean),
  max_tool_calls: optional(nullable(integer)),
  text: optional(nullable(AgentTextConfiguration)),
  reasoning: optional(nullable(AgentReasoningConfiguration)),
  metadata: optional(map(string)),
});
export interface UpdateAgentRequest extends InputOf<typeof UpdateAgentRequest> {}

/** One free-form input item: the gateway reads its further keys, the client keeps them as they are. */
export const CreateAgentRunRequestInput2 = extensible({ type: optional(string) });
export interface CreateAgentRunRequestInput2 extends InputOf<typeof CreateAgentRunRequestInput2> {}

/** What an agent is given to work on: plain text, or a list of items. */
export const CreateAgentRunRequestInput = union(string, list(CreateAgentRunRequestInput2));
export type CreateAgentRunRequestInput = InputOf<typeof CreateAgentRunRequestInput>;

/** Starts a run of an agent. */
export const CreateAgentRunRequest = object({
  input: CreateAgentRunRequestInput,
  conversation: optional(json),
  previous_response_id: optional(string),
  context_management: optional(list(AgentCompactionContextManagement)),
  stream: withDefault(boolean, false),
  metadata: optional(map(string)),
});
export interface CreateAgentRunRequest extends InputOf<typeof CreateAgentRunRequest> {}

/** Approves or refuses one MCP approval request of a run. */
export const DecideAgentRunMcpApprovalRequest = object({
  approval_request_id: string,
  approve: boolean,
  reason: optional(string),
});
export interface DecideAgentRunMcpApprovalRequest extends InputOf<typeof DecideAgentRunMcpApprovalRequest> {}

/** Follow-up input that ends the sleep of a waiting run. */
export const WakeAgentRunRequest = object({
  input: CreateAgentRunRequestInput,
});
export interface WakeAgentRunRequest extends InputOf<typeof WakeAgentRunRequest> {}

/** Creates a schedule that runs an agent with the given input. */
export const CreateAgentScheduleRequest = object({
  name: optional(string),
  schedule: AgentScheduleSpec,
  input: CreateAgentRunRequestInput,
  conversation: optional(json),
  previous_response_id: optional(string),
  context_management: optional(list(AgentCompactionContextManagement)),
  metadata: optional(map(string)),
});
export interface CreateAgentScheduleRequest extends InputOf<typeof CreateAgentScheduleRequest> {}

/** Changes to an agent schedule; what is left out stays as it was. */
export const UpdateAgentScheduleRequest = object({
  name: optional(nullable(string)),
  schedule: optional(AgentScheduleSpec),
  input: optional(CreateAgentRunRequestInput),
  conversation: optional(json),
  previous_response_id: optional(nullable(string)),
  context_management: optional(nullable(list(AgentCompactionContextManagement))),
  metadata: optional(map(string)),
});
export interface UpdateAgentScheduleRequest extends InputOf<typeof UpdateAgentScheduleRequest> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  CreateAgentRunRequestInput as CreateAgentScheduleRequestInput,
  CreateAgentRunRequestInput as UpdateAgentScheduleRequestInput,
  CreateAgentRunRequestInput as WakeAgentRunRequestInput,
  CreateAgentRunRequestInput2 as Input2,
  CreateAgentRunRequestInput2 as UpdateAgentScheduleRequestInput2,
  CreateAgentRunRequestInput2 as WakeAgentRunRequestInput2,
};
