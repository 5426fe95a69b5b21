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
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { Stop } from "./response-settings.ts";

/** Who speaks in a message. */
export const Role = enumeration({
  System: "system",
  User: "user",
  Assistant: "assistant",
  Tool: "tool",
  Developer: "developer",
});
export type Role = ValueOf<typeof Role>;

/** The part of a message that is text. */
export const Two1 = object({
  type: literal("text"),
  text: string,
});
export interface Two1 extends ValueOf<typeof Two1> {}

/** How closely the model looks at an image. */
export const TwoDetail = enumeration({ Auto: "auto", Low: "low", High: "high" });
export type TwoDetail = ValueOf<typeof TwoDetail>;

/** An image by its address, which may hold the data itself. */
export const ImageUrl = object({
  url: string,
  detail: optional(TwoDetail),
});
export interface ImageUrl extends ValueOf<typeof ImageUrl> {}

/** The part of a message that is an image. */
export const Two2 = object({
  type: literal("image_url"),
  image_url: ImageUrl,
});
export interface Two2 extends ValueOf<typeof Two2> {}

/** The encoding of recorded sound. */
export const TwoFormat = enumeration({ Wav: "wav", Mp3: "mp3" });
export type TwoFormat = ValueOf<typeof TwoFormat>;

/** Recorded sound with its encoding. */
export const TwoInputAudio = object({
  data: string,
  format: TwoFormat,
});
export interface TwoInputAudio extends ValueOf<typeof TwoInputAudio> {}

/** The part of a message that is sound. */
export const Two3 = object({
  type: literal("input_audio"),
  input_audio: TwoInputAudio,
});
export interface Two3 extends ValueOf<typeof Two3> {}

/** A file given with its data. */
export const File1 = object({
  filename: string,
  file_data: string,
});
export interface File1 extends ValueOf<typeof File1> {}

/** A file given by its id. */
export const File2 = object({
  file_id: string,
  filename: optional(string),
});
export interface File2 extends ValueOf<typeof File2> {}

/** A file, either with its data or by the id of an upload. */
export const TwoFile = union(File1, File2);
export type TwoFile = ValueOf<typeof TwoFile>;

/** The part of a message that is a file. */
export const Two4 = object({
  type: literal("file"),
  file: TwoFile,
});
export interface Two4 extends ValueOf<typeof Two4> {}

/** One part of a message. */
export const Two = union(Two1, Two2, Two3, Two4);
export type Two = InputOf<typeof Two>;

/** What a message says: plain text, or a list of parts. */
export const Content = union(string, list(Two));
export type Content = InputOf<typeof Content>;

/** A called function with its arguments, which are JSON as text. */
export const OpenAIRequestMessageFunction = object({
  name: string,
  arguments: string,
});
export interface OpenAIRequestMessageFunction extends ValueOf<typeof OpenAIRequestMessageFunction> {}

/** A function that the model called earlier in the conversation. */
export const ToolCalls = object({
  id: string,
  type: literal("function"),
  function: OpenAIRequestMessageFunction,
});
export interface ToolCalls extends ValueOf<typeof ToolCalls> {}

/** One message of the conversation, whoever speaks. */
export const OpenAIRequestMessage = object({
  role: Role,
  name: optional(string),
  tool_call_id: optional(string),
  content: nullable(Content),
  tool_calls: optional(list(ToolCalls)),
});
export interface OpenAIRequestMessage extends InputOf<typeof OpenAIRequestMessage> {}

/** A function's name, purpose and parameters, as the model sees them. */
export const FunctionT = object({
  name: string,
  description: optional(string),
  parameters: optional(json),
});
export interface FunctionT extends InputOf<typeof FunctionT> {}

/** A function offered to the model. */
export const OpenAIToolDefinition = object({
  type: literal("function"),
  function: FunctionT,
});
export interface OpenAIToolDefinition extends InputOf<typeof OpenAIToolDefinition> {}

/** The forms of an answer known by name. */
export const Type2 = enumeration({ Text: "text", JsonObject: "json_object" });
export type Type2 = ValueOf<typeof Type2>;

/** The form of the answer; any text is accepted. */
export const OpenAIChatCompletionRequestParamsType = union(string, Type2);
export type OpenAIChatCompletionRequestParamsType = InputOf<typeof OpenAIChatCompletionRequestParamsType>;

/** The schema that a JSON answer must follow. */
export const JsonSchema = object({
  name: string,
  schema: map(json),
  strict: optional(boolean),
});
export interface JsonSchema extends InputOf<typeof JsonSchema> {}

/** The form that the answer must have. */
export const OpenAIChatCompletionRequestParamsResponseFormat = object({
  type: OpenAIChatCompletionRequestParamsType,
  json_schema: optional(JsonSchema),
});
export interface OpenAIChatCompletionRequestParamsResponseFormat
  extends InputOf<typeof OpenAIChatCompletionRequestParamsResponseFormat> {}

/** What a stream is to carry beside the answer. */
export const StreamOptions = object({
  include_usage: optional(boolean),
});
export interface StreamOptions extends InputOf<typeof StreamOptions> {}

/** How much the model thinks before it answers. */
export const ReasoningEffort = enumeration({
  None: "none",
  Minimal: "minimal",
  Low: "low",
  Medium: "medium",
  High: "high",
  Xhigh: "xhigh",
});
export type ReasoningEffort = ValueOf<typeof ReasoningEffort>;

/** Asks for a chat completion, whole or as a stream. */
export const OpenAIChatCompletionRequestParams = object({
  model: string,
  messages: list(OpenAIRequestMessage),
  tools: optional(list(OpenAIToolDefinition)),
  tool_choice: optional(json),
  stream: optional(boolean),
  n: optional(integer),
  max_tokens: optional(integer),
  temperature: optional(number),
  top_p: optional(number),
  frequency_penalty: optional(number),
  presence_penalty: optional(number),
  seed: optional(integer),
  stop: optional(Stop),
  response_format: optional(OpenAIChatCompletionRequestParamsResponseFormat),
  logprobs: optional(boolean),
  top_logprobs: optional(integer),
  user: optional(string),
  stream_options: optional(StreamOptions),
  parallel_tool_calls: withDefault(boolean, true),
  reasoning_effort: optional(nullable(ReasoningEffort)),
});
export interface OpenAIChatCompletionRequestParams
  extends InputOf<typeof OpenAIChatCompletionRequestParams> {}

/** Names the function that the model must call. */
export const ToolChoiceFunction = object({
  name: string,
});
export interface ToolChoiceFunction extends InputOf<typeof ToolChoiceFunction> {}

/** A tool choice that names one function. */
export const Four = object({
  type: literal("function"),
  function: ToolChoiceFunction,
});
export interface Four extends InputOf<typeof Four> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  File1 as OpenAIChatCompletionChoiceFile1,
  File1 as OpenAIChatCompletionChunkFile1,
  File2 as OpenAIChatCompletionChoiceFile2,
  File2 as OpenAIChatCompletionChunkFile2,
  ImageUrl as TwoImageUrl,
  ImageUrl as OpenAIChatCompletionChunk2ImageUrl,
  OpenAIRequestMessageFunction as OpenAIChatCompletionChoiceFunction,
  ToolCalls as OpenAIChatCompletionChoiceToolCalls,
  Two1 as OpenAIChatCompletionChoice21,
  Two1 as OpenAIChatCompletionChunk21,
  Two2 as OpenAIChatCompletionChoice22,
  Two2 as OpenAIChatCompletionChunk22,
  Two3 as OpenAIChatCompletionChoice23,
  Two3 as OpenAIChatCompletionChunk23,
  Two4 as OpenAIChatCompletionChoice24,
  Two4 as OpenAIChatCompletionChunk24,
  TwoDetail as OpenAIChatCompletionChoice2Detail,
  TwoDetail as OpenAIChatCompletionChunk2Detail,
  TwoFile as OpenAIChatCompletionChoice2File,
  TwoFile as OpenAIChatCompletionChunk2File,
  TwoFormat as OpenAIChatCompletionChoice2Format,
  TwoFormat as OpenAIChatCompletionChunk2Format,
  TwoInputAudio as OpenAIChatCompletionChoice2InputAudio,
  TwoInputAudio as OpenAIChatCompletionChunk2InputAudio,
};
