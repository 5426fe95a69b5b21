import {
  boolean,
  enumeration,
  type InputOf,
  json,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { AllowedTools } from "./agent-tools.ts";
import { HostedToolDefinitionType } from "./tool-definitions.ts";

/** A tool choice given as a bare string: no tool, the model's own choice, or some tool. */
export const ToolChoiceMode = enumeration({ None: "none", Auto: "auto", Required: "required" });
export type ToolChoiceMode = ValueOf<typeof ToolChoiceMode>;

/** The model must call the named function tool. */
export const FunctionToolChoice = object({
  type: literal("function"),
  name: string,
});
export interface FunctionToolChoice extends ValueOf<typeof FunctionToolChoice> {}

/** The model must call a tool of the MCP server with the given label, optionally the named tool. */
export const MCPToolChoice = object({
  type: literal("mcp"),
  server_label: string,
  name: optional(string),
});
export interface MCPToolChoice extends ValueOf<typeof MCPToolChoice> {}

/** The model must call the named custom tool. */
export const CustomToolChoice = object({
  type: literal("custom"),
  name: string,
});
export interface CustomToolChoice extends ValueOf<typeof CustomToolChoice> {}

/** The model must call a tool of the gateway's own. */
export const HostedToolChoice = object({
  type: HostedToolDefinitionType,
});
export interface HostedToolChoice extends ValueOf<typeof HostedToolChoice> {}

/** Whether the model must call a tool, and which. */
export const ToolChoice = union(
  AllowedTools,
  FunctionToolChoice,
  MCPToolChoice,
  CustomToolChoice,
  HostedToolChoice,
  ToolChoiceMode,
);
export type ToolChoice = ValueOf<typeof ToolChoice>;

/** The answer is plain text. */
export const TextResponseFormat = object({
  type: literal("text"),
});
export interface TextResponseFormat extends ValueOf<typeof TextResponseFormat> {}

/** The answer is JSON that follows the given schema. */
export const JSONSchemaResponseFormat = object({
  type: literal("json_schema"),
  name: string,
  schema: map(json),
  description: optional(string),
  strict: withDefault(boolean, false),
});
export interface JSONSchemaResponseFormat extends ValueOf<typeof JSONSchemaResponseFormat> {}

/** The answer is some JSON object. */
export const JSONObjectResponseFormat = object({
  type: literal("json_object"),
});
export interface JSONObjectResponseFormat extends ValueOf<typeof JSONObjectResponseFormat> {}

/** The form of the answer; another form arrives as unknown. */
export const ResponseFormat = tagged(
  "type",
  TextResponseFormat,
  JSONSchemaResponseFormat,
  JSONObjectResponseFormat,
);
export type ResponseFormat = ValueOf<typeof ResponseFormat>;

/** How much the model says. */
export const Verbosity = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type Verbosity = ValueOf<typeof Verbosity>;

/** The form and the length of the answer. */
export const TextConfiguration = object({
  format: ResponseFormat,
  verbosity: withDefault(Verbosity, "medium"),
});
export interface TextConfiguration extends ValueOf<typeof TextConfiguration> {}

/** How much the model thinks before it answers. */
export const Effort = enumeration({
  None: "none",
  Minimal: "minimal",
  Low: "low",
  Medium: "medium",
  High: "high",
  Xhigh: "xhigh",
});
export type Effort = ValueOf<typeof Effort>;

/** How much of its reasoning the model tells. */
export const Summary = enumeration({ Auto: "auto", Concise: "concise", Detailed: "detailed" });
export type Summary = ValueOf<typeof Summary>;

/** How much the model thinks and tells of it; both must be given, null where it doesn't matter. */
export const ReasoningConfiguration = object({
  effort: nullable(Effort),
  summary: nullable(Summary),
});
export interface ReasoningConfiguration extends ValueOf<typeof ReasoningConfiguration> {}

/** What a variable of a prompt template stands for. */
export const Variables = union(string, json);
export type Variables = ValueOf<typeof Variables>;

/** A prompt template stored at the gateway, named by id, with values for its variables. */
export const PromptTemplate = object({
  id: string,
  variables: optional(map(Variables)),
  version: optional(string),
});
export interface PromptTemplate extends ValueOf<typeof PromptTemplate> {}

/** Whether input that is too long is shortened or refused. */
export const Truncation = enumeration({ Auto: "auto", Disabled: "disabled" });
export type Truncation = ValueOf<typeof Truncation>;

/** How urgently the gateway treats a request. */
export const ServiceTier = enumeration({
  Auto: "auto",
  Default: "default",
  Flex: "flex",
  Priority: "priority",
});
export type ServiceTier = ValueOf<typeof ServiceTier>;

/** One text, or several, at which the model stops. */
export const Stop = union(string, list(string));
export type Stop = InputOf<typeof Stop>;

/** Whether, or with which words, the model's thinking is begun for it. */
export const PrefillThink = union(boolean, string);
export type PrefillThink = InputOf<typeof PrefillThink>;

/** Further names of the forms above, one for each model that uses them. */
export {
  PrefillThink as ResponsesCreateRequestPrefillThink,
  ServiceTier as LivekitTokenRequestServiceTier,
  ServiceTier as ResponseObjectServiceTier,
  ServiceTier as ResponsesCreateRequestServiceTier,
  Stop as EvalGenerationConfigStop,
  Stop as ResponsesCreateRequestStop,
  Truncation as LivekitTokenRequestTruncation,
  Truncation as ResponseObjectTruncation,
  Truncation as ResponsesCreateRequestTruncation,
};
