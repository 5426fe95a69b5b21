/*
 * Declares what a caller sends to open a spoken conversation and what comes back. A request wraps
 * the model settings and optional silence limits; the reply carries the token, address and room
 * name. Request types come from `InputOf`, the reply from `ValueOf`. The model settings reuse
 * schemas from the response modules, so a change there reaches speech requests too.
 */
import {
  boolean,
  type InputOf,
  integer,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { CompactionContextManagement } from "./items.ts";
import { ResponsesCreateRequestConversation } from "./response-request.ts";
import {
  PromptTemplate,
  ReasoningConfiguration,
  ServiceTier,
  TextConfiguration,
  ToolChoice,
  Truncation,
} from "./response-settings.ts";
import { Tools } from "./tool-definitions.ts";

/** How long a speaker may be silent. */
export const SttConfig = object({
  silence_timeout_ms: optional(integer),
  initial_silence_timeout_ms: optional(integer),
});
/**
 * Both limits are in milliseconds, so 1500 is a second and a half; neither has a default here.
 */
export interface SttConfig extends InputOf<typeof SttConfig> {}

/** The settings of the model that answers in a spoken conversation. */
export const Llm = object({
  model: string,
  instructions: optional(string),
  conversation: optional(nullable(ResponsesCreateRequestConversation)),
  previous_response_id: optional(string),
  prompt: optional(PromptTemplate),
  tools: optional(list(Tools)),
  tool_choice: optional(ToolChoice),
  parallel_tool_calls: withDefault(boolean, true),
  max_tool_calls: withDefault(integer, 64),
  reasoning: optional(ReasoningConfiguration),
  max_output_tokens: optional(integer),
  temperature: optional(number),
  top_p: optional(number),
  truncation: withDefault(Truncation, "auto"),
  presence_penalty: optional(number),
  frequency_penalty: optional(number),
  context_management: optional(list(CompactionContextManagement)),
  service_tier: withDefault(ServiceTier, "auto"),
  metadata: optional(map(string)),
  text: optional(TextConfiguration),
});
/**
 * `model` is the one field with neither a default nor `optional`. Sampling settings such as
 * `temperature` have no default, so leaving one out is different from sending 0.
 */
export interface Llm extends InputOf<typeof Llm> {}

/** Asks for a spoken conversation with a model. */
export const LivekitTokenRequest = object({
  llm: Llm,
  stt: optional(SttConfig),
});
/**
 * The smallest request is an `llm` that holds just a `model`.
 */
export interface LivekitTokenRequest extends InputOf<typeof LivekitTokenRequest> {}

/** The room of a spoken conversation, and the token that opens it. */
export const LivekitTokenResponse = object({
  token: string,
  url: string,
  room_name: string,
});
/**
 * All three fields are required.
 */
export interface LivekitTokenResponse extends ValueOf<typeof LivekitTokenResponse> {}
