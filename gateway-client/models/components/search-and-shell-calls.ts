import {
  boolean,
  enumeration,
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
import { Status } from "./computer-use.ts";

/** How far a file search is. */
export const FileSearchToolCallStatus = enumeration({
  InProgress: "in_progress",
  Searching: "searching",
  Completed: "completed",
  Incomplete: "incomplete",
  Failed: "failed",
});
export type FileSearchToolCallStatus = ValueOf<typeof FileSearchToolCallStatus>;

/** How far a shell call is. */
export const ShellCallStatus = enumeration({
  InProgress: "in_progress",
  Completed: "completed",
  Incomplete: "incomplete",
});
export type ShellCallStatus = ValueOf<typeof ShellCallStatus>;

/** Whether a command ended by itself or ran out of time. */
export const ShellCallOutputType = enumeration({ Exit: "exit", Timeout: "timeout" });
export type ShellCallOutputType = ValueOf<typeof ShellCallOutputType>;

/** What an attribute of a file can hold. */
export const Attributes = union(string, boolean, number);
export type Attributes = ValueOf<typeof Attributes>;

/** A passage that a file search found, and the file that it stands in. */
export const FileSearchResult = object({
  attributes: optional(map(Attributes)),
  file_id: optional(string),
  filename: optional(string),
  score: optional(number),
  text: optional(string),
});
export interface FileSearchResult extends ValueOf<typeof FileSearchResult> {}

/** A model searched files. */
export const FileSearchToolCall = object({
  type: literal("file_search_call"),
  id: string,
  queries: list(string),
  status: FileSearchToolCallStatus,
  results: optional(list(FileSearchResult)),
});
export interface FileSearchToolCall extends ValueOf<typeof FileSearchToolCall> {}

/** A program to run on the caller's machine, with its arguments and environment. */
export const LocalShellAction = object({
  type: literal("exec"),
  command: list(string),
  env: map(string),
  timeout_ms: optional(integer),
  user: optional(string),
  working_directory: optional(string),
});
export interface LocalShellAction extends ValueOf<typeof LocalShellAction> {}

/** A model asks the caller to run a program. */
export const LocalShellCall = object({
  type: literal("local_shell_call"),
  id: string,
  call_id: string,
  action: LocalShellAction,
  status: string,
});
export interface LocalShellCall extends ValueOf<typeof LocalShellCall> {}

/** What a program on the caller's machine wrote. Unlike other outputs it has no `call_id`. */
export const LocalShellCallOutput = object({
  type: literal("local_shell_call_output"),
  id: string,
  output: string,
  status: optional(Status),
});
export interface LocalShellCallOutput extends ValueOf<typeof LocalShellCallOutput> {}

/** One command line, and how long it may take and write. */
export const ShellCallAction = object({
  type: literal("exec"),
  command: optional(string),
  timeout_ms: optional(integer),
  max_output_length: optional(integer),
});
export interface ShellCallAction extends ValueOf<typeof ShellCallAction> {}

/** A model asks for a shell command. */
export const ShellCall = object({
  type: literal("shell_call"),
  id: string,
  call_id: string,
  action: ShellCallAction,
  status: ShellCallStatus,
});
export interface ShellCall extends ValueOf<typeof ShellCall> {}

/** How a command ended; one that ran out of time has no exit code. */
export const Outcome = object({
  type: ShellCallOutputType,
  exit_code: nullable(integer),
});
export interface Outcome extends ValueOf<typeof Outcome> {}

/** What a command wrote, and how it ended. */
export const Output = object({
  stdout: string,
  stderr: string,
  outcome: Outcome,
});
export interface Output extends ValueOf<typeof Output> {}

/** What came of a shell call. */
export const ShellCallOutput = object({
  type: literal("shell_call_output"),
  id: string,
  call_id: string,
  output: Output,
  status: optional(Status),
});
export interface ShellCallOutput extends ValueOf<typeof ShellCallOutput> {}

/** A tool of an MCP server, and the schema of what it takes. */
export const MCPTool = object({
  name: string,
  input_schema: map(json),
  annotations: optional(map(json)),
  description: optional(string),
});
export interface MCPTool extends ValueOf<typeof MCPTool> {}

/** The tools that an MCP server offers, or why they could not be listed. */
export const MCPListTools = object({
  type: literal("mcp_list_tools"),
  id: string,
  server_label: string,
  tools: list(MCPTool),
  error: optional(string),
});
export interface MCPListTools extends ValueOf<typeof MCPListTools> {}

/** A model waits for leave to call a tool of an MCP server. */
export const MCPApprovalRequest = object({
  type: literal("mcp_approval_request"),
  id: string,
  arguments: string,
  name: string,
  server_label: string,
});
export interface MCPApprovalRequest extends ValueOf<typeof MCPApprovalRequest> {}

/** Whether a model may make the call that it asked leave for. */
export const MCPApprovalResponse = object({
  type: literal("mcp_approval_response"),
  approval_request_id: string,
  approve: boolean,
  id: optional(string),
  reason: optional(string),
});
export interface MCPApprovalResponse extends ValueOf<typeof MCPApprovalResponse> {}

/** A model called a tool of an MCP server. */
export const MCPToolCall = object({
  type: literal("mcp_call"),
  id: string,
  approval_request_id: optional(nullable(string)),
  arguments: string,
  name: string,
  server_label: string,
  error: optional(string),
  output: optional(string),
});
export interface MCPToolCall extends ValueOf<typeof MCPToolCall> {}

/** A page that a web search drew on. */
export const SearchActionSource = object({
  type: literal("url"),
  url: string,
});
export interface SearchActionSource extends ValueOf<typeof SearchActionSource> {}

/** Searches the web. */
export const SearchAction = object({
  type: literal("search"),
  query: string,
  sources: optional(list(SearchActionSource)),
});
export interface SearchAction extends ValueOf<typeof SearchAction> {}

/** Reads a page. */
export const OpenPageAction = object({
  type: literal("open_page"),
  url: string,
});
export interface OpenPageAction extends ValueOf<typeof OpenPageAction> {}

/** Looks for a text in a page. */
export const FindAction = object({
  type: literal("find"),
  pattern: string,
  url: string,
});
export interface FindAction extends ValueOf<typeof FindAction> {}

/** One step of a web search. */
export const WebSearchAction = tagged("type", SearchAction, OpenPageAction, FindAction);
export type WebSearchAction = ValueOf<typeof WebSearchAction>;

/** A model took a step of a web search. */
export const WebSearchToolCall = object({
  type: literal("web_search_call"),
  id: string,
  action: WebSearchAction,
  status: string,
});
export interface WebSearchToolCall extends ValueOf<typeof WebSearchToolCall> {}
