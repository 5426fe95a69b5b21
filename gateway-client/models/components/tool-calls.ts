import {
  enumeration,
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
} from "../../lib/schema.ts";
import { Status } from "./computer-use.ts";

/** How much memory a container of the code interpreter may use. */
export const MemoryLimit = enumeration({ Oneg: "1g", Fourg: "4g", Sixteeng: "16g", SixtyFourg: "64g" });
export type MemoryLimit = ValueOf<typeof MemoryLimit>;

/** How far a call of the code interpreter is. */
export const CodeInterpreterToolCallStatus = enumeration({
  InProgress: "in_progress",
  Completed: "completed",
  Incomplete: "incomplete",
  Interpreting: "interpreting",
  Failed: "failed",
});
export type CodeInterpreterToolCallStatus = ValueOf<typeof CodeInterpreterToolCallStatus>;

/** How far a stored call of the code interpreter is. */
export const CodeInterpreterToolCallWithIdStatus = CodeInterpreterToolCallStatus;
export type CodeInterpreterToolCallWithIdStatus = CodeInterpreterToolCallStatus;

/** A container that the gateway makes for the code interpreter. */
export const CodeInterpreterContainerAuto = object({
  type: literal("auto"),
  file_ids: optional(nullable(list(string))),
  memory_limit: optional(nullable(MemoryLimit)),
});
export interface CodeInterpreterContainerAuto extends ValueOf<typeof CodeInterpreterContainerAuto> {}

/** Where the code interpreter runs: a new container, or one named by its id. */
export const Container = union(CodeInterpreterContainerAuto, string);
export type Container = ValueOf<typeof Container>;

/** Offers a model to run code. */
export const CodeInterpreterToolDefinition = object({
  type: literal("code_interpreter"),
  container: Container,
});
export interface CodeInterpreterToolDefinition extends ValueOf<typeof CodeInterpreterToolDefinition> {}

/** What the code wrote. */
export const CodeInterpreterOutputLogs = object({
  type: literal("logs"),
  logs: string,
});
export interface CodeInterpreterOutputLogs extends ValueOf<typeof CodeInterpreterOutputLogs> {}

/** A picture that the code made. */
export const CodeInterpreterOutputImage = object({
  type: literal("image"),
  url: string,
});
export interface CodeInterpreterOutputImage extends ValueOf<typeof CodeInterpreterOutputImage> {}

/** One thing that came out of a run of the code interpreter. */
export const CodeInterpreterOutput = tagged("type", CodeInterpreterOutputLogs, CodeInterpreterOutputImage);
export type CodeInterpreterOutput = ValueOf<typeof CodeInterpreterOutput>;

/** Code that a model had run, and what came out. */
export const CodeInterpreterToolCall = object({
  type: literal("code_interpreter_call"),
  id: string,
  code: nullable(string),
  container_id: string,
  outputs: nullable(list(CodeInterpreterOutput)),
  status: CodeInterpreterToolCallStatus,
});
export interface CodeInterpreterToolCall extends ValueOf<typeof CodeInterpreterToolCall> {}

/** Code that a model had run, as a conversation stores it. */
export const CodeInterpreterToolCallWithId = object({
  type: literal("code_interpreter_call"),
  id: string,
  code: nullable(string),
  container_id: string,
  outputs: nullable(list(CodeInterpreterOutput)),
  status: CodeInterpreterToolCallWithIdStatus,
  response_id: optional(nullable(string)),
  metadata: optional(nullable(map(string))),
});
export interface CodeInterpreterToolCallWithId extends ValueOf<typeof CodeInterpreterToolCallWithId> {}

/** A model calls a function of the caller; the arguments are JSON text that nobody has checked. */
export const FunctionToolCall = object({
  type: literal("function_call"),
  arguments: string,
  call_id: string,
  name: string,
  id: optional(string),
  status: optional(Status),
});
export interface FunctionToolCall extends ValueOf<typeof FunctionToolCall> {}

/** What a function gave back to the model. */
export const FunctionToolCallOutput = object({
  type: literal("function_call_output"),
  call_id: string,
  output: string,
  id: optional(string),
  status: optional(Status),
});
export interface FunctionToolCallOutput extends ValueOf<typeof FunctionToolCallOutput> {}

/** A model calls a tool of the caller that takes free text. */
export const CustomToolCall = object({
  type: literal("custom_tool_call"),
  call_id: string,
  input: string,
  name: string,
  id: optional(string),
});
export interface CustomToolCall extends ValueOf<typeof CustomToolCall> {}

/** What a tool that takes free text gave back to the model. */
export const CustomToolCallOutput = object({
  type: literal("custom_tool_call_output"),
  call_id: string,
  output: string,
  id: optional(string),
});
export interface CustomToolCallOutput extends ValueOf<typeof CustomToolCallOutput> {}

/** A picture that a model had made. */
export const ImageGenerationCall = object({
  type: literal("image_generation_call"),
  id: string,
  status: string,
  result: string,
  background: optional(string),
  output_format: optional(string),
  quality: optional(string),
  size: optional(string),
  revised_prompt: optional(string),
});
export interface ImageGenerationCall extends ValueOf<typeof ImageGenerationCall> {}
