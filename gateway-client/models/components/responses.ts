import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
} from "../../lib/schema.ts";
import { ComputerUseToolDefinition } from "./computer-use.ts";
import { Conversation, ErrorT, IncompleteDetails } from "./conversations.ts";
import { ComparisonFilter } from "./filters.ts";
import { CompactionContextManagement, Item, Usage } from "./items.ts";
import {
  PromptTemplate,
  ReasoningConfiguration,
  ServiceTier,
  TextConfiguration,
  ToolChoice,
  Truncation,
} from "./response-settings.ts";
import { ShellToolDefinition } from "./shell-environments.ts";
import { CodeInterpreterToolDefinition } from "./tool-calls.ts";
import {
  CustomToolDefinition,
  FunctionToolDefinition,
  HistoryToolDefinition,
  HostedToolDefinition,
  ImageGenerationToolDefinition,
  LocalShellToolDefinition,
  RankingOptions,
  SleepToolDefinition,
  WebSearchPreviewToolDefinition,
  WebSearchToolDefinition,
} from "./tool-definitions.ts";

/** How far a response has come. */
export const ResponseStatus = enumeration({
  Completed: "completed",
  Failed: "failed",
  InProgress: "in_progress",
  Cancelled: "cancelled",
  Queued: "queued",
  Incomplete: "incomplete",
});
export type ResponseStatus = ValueOf<typeof ResponseStatus>;

/** The instructions of a response: plain text, or a list of items. */
export const Instructions = union(string, list(Item));
export type Instructions = ValueOf<typeof Instructions>;

/** Whether all conditions must hold or one of them. */
export const FiltersType = enumeration({ And: "and", Or: "or" });
export type FiltersType = ValueOf<typeof FiltersType>;

/** Joins the conditions inside a joined filter, which are kept as they came. */
export const ResponseObjectFilters2 = object({
  type: FiltersType,
  filters: list(json),
});
export interface ResponseObjectFilters2 extends ValueOf<typeof ResponseObjectFilters2> {}

/** A condition inside a joined filter; one of another kind arrives as unknown. */
export const FiltersFilters = tagged("type", ComparisonFilter, ResponseObjectFilters2);
export type FiltersFilters = ValueOf<typeof FiltersFilters>;

/** Joins several conditions. */
export const Filters2 = object({
  type: FiltersType,
  filters: list(FiltersFilters),
});
export interface Filters2 extends ValueOf<typeof Filters2> {}

/** The filter of a file search; one of another kind arrives as unknown. */
export const ToolsFilters = tagged("type", ComparisonFilter, Filters2);
export type ToolsFilters = ValueOf<typeof ToolsFilters>;

/** The file search as a response reports it: its filter is never refused. */
export const ToolsFileSearchToolDefinition = object({
  type: literal("file_search"),
  vector_store_ids: list(string),
  filters: optional(ToolsFilters),
  max_num_results: optional(integer),
  ranking_options: optional(RankingOptions),
});
export interface ToolsFileSearchToolDefinition extends ValueOf<typeof ToolsFileSearchToolDefinition> {}

/** A tool that the model could call; one that the client doesn't know is kept as it came. */
export const ResponseObjectTools = union(
  FunctionToolDefinition,
  ComputerUseToolDefinition,
  ToolsFileSearchToolDefinition,
  CodeInterpreterToolDefinition,
  CustomToolDefinition,
  WebSearchToolDefinition,
  ImageGenerationToolDefinition,
  LocalShellToolDefinition,
  ShellToolDefinition,
  WebSearchPreviewToolDefinition,
  HostedToolDefinition,
  SleepToolDefinition,
  HistoryToolDefinition,
  json,
);
export type ResponseObjectTools = ValueOf<typeof ResponseObjectTools>;

/** One response of a model: its settings, its state, what it produced and what it used. */
export const ResponseObject = object({
  id: string,
  object: literal("response"),
  created_at: number,
  completed_at: nullable(number),
  status: ResponseStatus,
  error: nullable(ErrorT),
  incomplete_details: nullable(IncompleteDetails),
  background: boolean,
  conversation: optional(Conversation),
  instructions: nullable(Instructions),
  max_output_tokens: nullable(integer),
  max_tool_calls: nullable(integer),
  metadata: map(string),
  model: string,
  resolved_model: optional(string),
  output: list(Item),
  output_text: optional(string),
  parallel_tool_calls: boolean,
  previous_response_id: nullable(string),
  prompt: optional(PromptTemplate),
  prompt_cache_key: optional(string),
  reasoning: optional(ReasoningConfiguration),
  safety_identifier: optional(string),
  service_tier: optional(ServiceTier),
  store: boolean,
  temperature: optional(number),
  presence_penalty: optional(number),
  frequency_penalty: optional(number),
  text: TextConfiguration,
  tool_choice: ToolChoice,
  tools: list(ResponseObjectTools),
  top_logprobs: optional(integer),
  top_p: optional(number),
  truncation: Truncation,
  context_management: optional(list(CompactionContextManagement)),
  usage: Usage,
  user: nullable(string),
});
export interface ResponseObject extends ValueOf<typeof ResponseObject> {}

/** One page of responses. */
export const ResponseListObject = object({
  object: literal("list"),
  data: list(ResponseObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface ResponseListObject extends ValueOf<typeof ResponseListObject> {}

/** New metadata for a stored response. */
export const UpdateResponseRequest = object({
  metadata: map(string),
});
export interface UpdateResponseRequest extends InputOf<typeof UpdateResponseRequest> {}

/** Further names of the forms above, one for each model that uses them. */
export { FiltersType as ResponseObjectFiltersType };
