import {
  type InputOf,
  integer,
  list,
  literal,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";
import { ComputerToolCall, ComputerToolCallOutput } from "./computer-use.ts";
import { InputMessage, ItemReference } from "./message-inputs.ts";
import { OutputAudioItem, OutputMessage, Reasoning, ResponseCompactionItem } from "./output-messages.ts";
import {
  FileSearchToolCall,
  LocalShellCall,
  LocalShellCallOutput,
  MCPApprovalRequest,
  MCPApprovalResponse,
  MCPListTools,
  MCPToolCall,
  ShellCall,
  ShellCallOutput,
  WebSearchToolCall,
} from "./search-and-shell-calls.ts";
import {
  CodeInterpreterToolCall,
  CustomToolCall,
  CustomToolCallOutput,
  FunctionToolCall,
  FunctionToolCallOutput,
  ImageGenerationCall,
} from "./tool-calls.ts";

/** Anything that a response takes in or gives out. A message that is no complete output reads as an input. */
export const Item = union(
  ComputerToolCall,
  CodeInterpreterToolCall,
  OutputMessage,
  OutputAudioItem,
  LocalShellCall,
  ShellCall,
  MCPApprovalRequest,
  MCPToolCall,
  FileSearchToolCall,
  WebSearchToolCall,
  FunctionToolCall,
  ImageGenerationCall,
  ShellCallOutput,
  MCPListTools,
  CustomToolCall,
  ComputerToolCallOutput,
  FunctionToolCallOutput,
  Reasoning,
  LocalShellCallOutput,
  MCPApprovalResponse,
  CustomToolCallOutput,
  ResponseCompactionItem,
  InputMessage,
  ItemReference,
);
export type Item = ValueOf<typeof Item>;

/** The part of the input tokens that came from the cache. */
export const InputTokensDetails = object({
  cached_tokens: integer,
});
export interface InputTokensDetails extends ValueOf<typeof InputTokensDetails> {}

/** The part of the output tokens that went into thinking. */
export const OutputTokensDetails = object({
  reasoning_tokens: integer,
});
export interface OutputTokensDetails extends ValueOf<typeof OutputTokensDetails> {}

/** The tokens that a response took. */
export const Usage = object({
  input_tokens: integer,
  input_tokens_details: InputTokensDetails,
  output_tokens: integer,
  output_tokens_details: OutputTokensDetails,
  total_tokens: integer,
});
export interface Usage extends ValueOf<typeof Usage> {}

/** Compacts a conversation once it has grown to the threshold. */
export const CompactionContextManagement = object({
  type: literal("compaction"),
  compact_threshold: integer,
});
export interface CompactionContextManagement extends ValueOf<typeof CompactionContextManagement> {}

/** What to compact: a text, or items. */
export const CompactResponseRequestInput = union(string, list(Item));
export type CompactResponseRequestInput = InputOf<typeof CompactResponseRequestInput>;

/** Asks a model to shorten a conversation, given here or by its last response. */
export const CompactResponseRequest = object({
  model: string,
  input: optional(CompactResponseRequestInput),
  previous_response_id: optional(string),
});
export interface CompactResponseRequest extends InputOf<typeof CompactResponseRequest> {}

/** A shortened conversation, to go on from. */
export const CompactedResponse = object({
  id: string,
  created_at: integer,
  object: literal("response.compaction"),
  output: list(Item),
  usage: Usage,
});
export interface CompactedResponse extends ValueOf<typeof CompactedResponse> {}
