import {
  enumeration,
  integer,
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
import { ToolCalls, Two1, Two2, Two3, Two4 } from "./chat-completion-request.ts";

/** Why a model stopped: the reasons known by name. */
export const One = enumeration({
  Stop: "stop",
  Length: "length",
  ToolCalls: "tool_calls",
  ContentFilter: "content_filter",
});
export type One = ValueOf<typeof One>;

/** Why a model stopped; reasons without a name pass as their text. */
export const FinishReason = union(One, string);
export type FinishReason = ValueOf<typeof FinishReason>;

/** The log probabilities of an answer's tokens, in four parallel lists. */
export const Logprobs = object({
  tokens: list(string),
  token_logprobs: list(number),
  top_logprobs: list(map(number)),
  text_offset: list(integer),
});
export interface Logprobs extends ValueOf<typeof Logprobs> {}

/** How many of the answer's tokens went into reasoning and audio. */
export const CompletionTokensDetails = object({
  reasoning_tokens: optional(integer),
  audio_tokens: optional(integer),
});
export interface CompletionTokensDetails extends ValueOf<typeof CompletionTokensDetails> {}

/** The token counts of an answer. */
export const OpenAIChatCompletionUsage = object({
  prompt_tokens: integer,
  completion_tokens: integer,
  total_tokens: integer,
  completion_tokens_details: optional(CompletionTokensDetails),
});
export interface OpenAIChatCompletionUsage extends ValueOf<typeof OpenAIChatCompletionUsage> {}

/** One part of an answer's content; a part of another kind arrives as unknown. */
export const Content2 = tagged("type", Two1, Two2, Two3, Two4);
export type Content2 = ValueOf<typeof Content2>;

/** The content of an answer: plain text, or a list of parts. */
export const OpenAIChatCompletionChoiceContent = union(string, list(Content2));
export type OpenAIChatCompletionChoiceContent = ValueOf<typeof OpenAIChatCompletionChoiceContent>;

/** The assistant's message in a finished completion. */
export const Message = object({
  role: literal("assistant"),
  name: optional(string),
  tool_call_id: optional(string),
  content: nullable(OpenAIChatCompletionChoiceContent),
  reasoning: optional(nullable(string)),
  tool_calls: optional(list(ToolCalls)),
});
export interface Message extends ValueOf<typeof Message> {}

/** One of the answers of a completion. */
export const OpenAIChatCompletionChoice = object({
  index: integer,
  message: Message,
  finish_reason: nullable(FinishReason),
  logprobs: optional(nullable(Logprobs)),
});
export interface OpenAIChatCompletionChoice extends ValueOf<typeof OpenAIChatCompletionChoice> {}

/** A finished chat completion. */
export const OpenAIChatCompletion = object({
  id: string,
  object: literal("chat.completion"),
  created: integer,
  model: string,
  choices: list(OpenAIChatCompletionChoice),
  usage: OpenAIChatCompletionUsage,
  system_fingerprint: optional(string),
});
export interface OpenAIChatCompletion extends ValueOf<typeof OpenAIChatCompletion> {}

/** A piece of a called function's name or arguments. */
export const OpenAIChatCompletionChunkFunction = object({
  name: optional(string),
  arguments: optional(string),
});
export interface OpenAIChatCompletionChunkFunction
  extends ValueOf<typeof OpenAIChatCompletionChunkFunction> {}

/** A piece of a tool call; `index` says of which. */
export const OpenAIChatCompletionChunkToolCalls = object({
  id: optional(string),
  type: optional(literal("function")),
  function: optional(OpenAIChatCompletionChunkFunction),
  index: integer,
});
export interface OpenAIChatCompletionChunkToolCalls
  extends ValueOf<typeof OpenAIChatCompletionChunkToolCalls> {}

/** What a chunk adds to the assistant's message. */
export const Delta = object({
  role: optional(literal("assistant")),
  content: optional(nullable(OpenAIChatCompletionChoiceContent)),
  reasoning: optional(nullable(string)),
  tool_calls: optional(list(OpenAIChatCompletionChunkToolCalls)),
});
export interface Delta extends ValueOf<typeof Delta> {}

/** What a chunk adds to one of the answers. */
export const Choices = object({
  index: integer,
  delta: Delta,
  finish_reason: nullable(FinishReason),
  logprobs: optional(nullable(Logprobs)),
});
export interface Choices extends ValueOf<typeof Choices> {}

/** One chunk of a streamed completion. */
export const OpenAIChatCompletionChunk = object({
  id: string,
  object: literal("chat.completion.chunk"),
  created: integer,
  model: string,
  choices: list(Choices),
  usage: optional(OpenAIChatCompletionUsage),
  system_fingerprint: optional(string),
});
export interface OpenAIChatCompletionChunk extends ValueOf<typeof OpenAIChatCompletionChunk> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  CompletionTokensDetails as OpenAIChatCompletionCompletionTokensDetails,
  Content2 as OpenAIChatCompletionChunkContent2,
  FinishReason as OpenAIChatCompletionChunkFinishReason,
  Logprobs as OpenAIChatCompletionChunkLogprobs,
  One as FinishReason1,
  OpenAIChatCompletionChoiceContent as OpenAIChatCompletionChunkContent,
  OpenAIChatCompletionUsage as OpenAIChatCompletionUsage1,
};
