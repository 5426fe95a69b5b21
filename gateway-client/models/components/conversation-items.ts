import {
  boolean,
  enumeration,
  integer,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { Status } from "./computer-use.ts";
import { OutputText, Refusal } from "./message-inputs.ts";
import { ReasoningText, SummaryText } from "./output-messages.ts";
import {
  FileSearchResult,
  LocalShellAction,
  MCPTool,
  ShellCallAction,
  WebSearchAction,
} from "./search-and-shell-calls.ts";

/** What the gateway keeps beside every stored item. */
const stored = {
  response_id: optional(nullable(string)),
  metadata: optional(nullable(map(string))),
};

/** A stored call of a custom tool, whose input is one string. */
export const CustomToolCallWithId = object({
  type: literal("custom_tool_call"),
  call_id: string,
  input: string,
  name: string,
  id: string,
  ...stored,
});
export interface CustomToolCallWithId extends ValueOf<typeof CustomToolCallWithId> {}

/** The stored output of a custom tool call. */
export const CustomToolCallOutputWithId = object({
  type: literal("custom_tool_call_output"),
  call_id: string,
  output: string,
  id: string,
  ...stored,
});
export interface CustomToolCallOutputWithId extends ValueOf<typeof CustomToolCallOutputWithId> {}

/** How far a file search has come. */
export const FileSearchToolCallWithIdStatus = enumeration({
  InProgress: "in_progress",
  Searching: "searching",
  Completed: "completed",
  Incomplete: "incomplete",
  Failed: "failed",
});
export type FileSearchToolCallWithIdStatus = ValueOf<typeof FileSearchToolCallWithIdStatus>;

/** A stored file search call with its queries and optional results. */
export const FileSearchToolCallWithId = object({
  type: literal("file_search_call"),
  id: string,
  queries: list(string),
  status: FileSearchToolCallWithIdStatus,
  results: optional(list(FileSearchResult)),
  ...stored,
});
export interface FileSearchToolCallWithId extends ValueOf<typeof FileSearchToolCallWithId> {}

/** A stored call of a function tool. */
export const FunctionToolCallWithId = object({
  type: literal("function_call"),
  arguments: string,
  call_id: string,
  name: string,
  id: string,
  status: optional(Status),
  ...stored,
});
export interface FunctionToolCallWithId extends ValueOf<typeof FunctionToolCallWithId> {}

/** The stored output of a function call. */
export const FunctionToolCallOutputWithId = object({
  type: literal("function_call_output"),
  call_id: string,
  output: string,
  id: string,
  status: optional(Status),
  ...stored,
});
export interface FunctionToolCallOutputWithId extends ValueOf<typeof FunctionToolCallOutputWithId> {}

/** A stored image generation call with its result, its revised prompt and its image settings. */
export const ImageGenerationCallWithId = object({
  type: literal("image_generation_call"),
  id: string,
  status: string,
  result: string,
  background: optional(string),
  output_format: optional(string),
  quality: optional(string),
  size: optional(string),
  revised_prompt: optional(string),
  ...stored,
});
export interface ImageGenerationCallWithId extends ValueOf<typeof ImageGenerationCallWithId> {}

/** A stored reference to another item. */
export const ItemReferenceWithId = object({
  type: withDefault(literal("item_reference"), "item_reference"),
  id: string,
  ...stored,
});
export interface ItemReferenceWithId extends ValueOf<typeof ItemReferenceWithId> {}

/** A stored call that runs a command in a local shell. */
export const LocalShellCallWithId = object({
  type: literal("local_shell_call"),
  id: string,
  call_id: string,
  action: LocalShellAction,
  status: string,
  ...stored,
});
export interface LocalShellCallWithId extends ValueOf<typeof LocalShellCallWithId> {}

/** The stored output of a local shell call. */
export const LocalShellCallOutputWithId = object({
  type: literal("local_shell_call_output"),
  id: string,
  output: string,
  status: optional(Status),
  ...stored,
});
export interface LocalShellCallOutputWithId extends ValueOf<typeof LocalShellCallOutputWithId> {}

/** A stored request for approval of a call of a tool on an MCP server. */
export const MCPApprovalRequestWithId = object({
  type: literal("mcp_approval_request"),
  id: string,
  arguments: string,
  name: string,
  server_label: string,
  ...stored,
});
export interface MCPApprovalRequestWithId extends ValueOf<typeof MCPApprovalRequestWithId> {}

/** The stored answer to an approval request. */
export const MCPApprovalResponseWithId = object({
  type: literal("mcp_approval_response"),
  approval_request_id: string,
  approve: boolean,
  id: string,
  reason: optional(string),
  ...stored,
});
export interface MCPApprovalResponseWithId extends ValueOf<typeof MCPApprovalResponseWithId> {}

/** The stored list of the tools that an MCP server offers. */
export const MCPListToolsWithId = object({
  type: literal("mcp_list_tools"),
  id: string,
  server_label: string,
  tools: list(MCPTool),
  error: optional(string),
  ...stored,
});
export interface MCPListToolsWithId extends ValueOf<typeof MCPListToolsWithId> {}

/** A stored call of a tool on an MCP server, with its output or error. */
export const MCPToolCallWithId = object({
  type: literal("mcp_call"),
  id: string,
  approval_request_id: optional(nullable(string)),
  arguments: string,
  name: string,
  server_label: string,
  error: optional(string),
  output: optional(string),
  ...stored,
});
export interface MCPToolCallWithId extends ValueOf<typeof MCPToolCallWithId> {}

/** A stored spoken answer with its transcript. */
export const OutputAudioItemWithId = object({
  type: literal("output_audio"),
  data: string,
  transcript: string,
  id: string,
  status: Status,
  ...stored,
});
export interface OutputAudioItemWithId extends ValueOf<typeof OutputAudioItemWithId> {}

/** One part of a stored answer; a part of another kind arrives as unknown. */
export const OutputMessageWithIdContent = tagged("type", OutputText, Refusal);
export type OutputMessageWithIdContent = ValueOf<typeof OutputMessageWithIdContent>;

/** Whether an answer comments on the work or concludes it. */
export const OutputMessageWithIdPhase = enumeration({
  Commentary: "commentary",
  FinalAnswer: "final_answer",
});
export type OutputMessageWithIdPhase = ValueOf<typeof OutputMessageWithIdPhase>;

/** A stored answer of the model. */
export const OutputMessageWithId = object({
  type: literal("message"),
  id: string,
  role: literal("assistant"),
  content: list(OutputMessageWithIdContent),
  status: Status,
  phase: optional(OutputMessageWithIdPhase),
  ...stored,
});
export interface OutputMessageWithId extends ValueOf<typeof OutputMessageWithId> {}

/** The stored reasoning of the model. */
export const ReasoningWithId = object({
  type: literal("reasoning"),
  id: string,
  summary: list(SummaryText),
  content: optional(list(ReasoningText)),
  encrypted_content: optional(nullable(string)),
  status: optional(nullable(Status)),
  ...stored,
});
export interface ReasoningWithId extends ValueOf<typeof ReasoningWithId> {}

/** The stored summary that took the place of earlier items. */
export const ResponseCompactionItemWithId = object({
  type: literal("compaction"),
  id: string,
  content: string,
  encrypted_content: optional(string),
  created_by: optional(string),
  ...stored,
});
export interface ResponseCompactionItemWithId extends ValueOf<typeof ResponseCompactionItemWithId> {}

/** Whether a shell command ended by itself or ran out of time. */
export const ShellCallOutputWithIdType = enumeration({ Exit: "exit", Timeout: "timeout" });
export type ShellCallOutputWithIdType = ValueOf<typeof ShellCallOutputWithIdType>;

/** How a shell command ended. */
export const ShellCallOutputWithIdOutcome = object({
  type: ShellCallOutputWithIdType,
  exit_code: nullable(integer),
});
export interface ShellCallOutputWithIdOutcome extends ValueOf<typeof ShellCallOutputWithIdOutcome> {}

/** What a shell command printed, and how it ended. */
export const ShellCallOutputWithIdOutput = object({
  stdout: string,
  stderr: string,
  outcome: ShellCallOutputWithIdOutcome,
});
export interface ShellCallOutputWithIdOutput extends ValueOf<typeof ShellCallOutputWithIdOutput> {}

/** The stored output of a shell call. */
export const ShellCallOutputWithId = object({
  type: literal("shell_call_output"),
  id: string,
  call_id: string,
  output: ShellCallOutputWithIdOutput,
  status: optional(Status),
  ...stored,
});
export interface ShellCallOutputWithId extends ValueOf<typeof ShellCallOutputWithId> {}

/** A stored call of the shell tool. */
export const ShellCallWithId = object({
  type: literal("shell_call"),
  id: string,
  call_id: string,
  action: ShellCallAction,
  status: Status,
  ...stored,
});
export interface ShellCallWithId extends ValueOf<typeof ShellCallWithId> {}

/** A stored web search. */
export const WebSearchToolCallWithId = object({
  type: literal("web_search_call"),
  id: string,
  action: WebSearchAction,
  status: string,
  ...stored,
});
export interface WebSearchToolCallWithId extends ValueOf<typeof WebSearchToolCallWithId> {}

/** Stored items tell how far they have come in the same words as others. */
export {
  Status as OutputAudioItemWithIdStatus,
  Status as OutputMessageWithIdStatus,
  Status as ShellCallWithIdStatus,
} from "./computer-use.ts";
