import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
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
import { Conversation } from "./conversations.ts";
import { CompactionContextManagement, Item } from "./items.ts";
import {
  PrefillThink,
  PromptTemplate,
  ReasoningConfiguration,
  ServiceTier,
  Stop,
  TextConfiguration,
  ToolChoice,
  Truncation,
} from "./response-settings.ts";
import { Tools } from "./tool-definitions.ts";

/** What the model is asked: plain text, or a list of items. */
export const ResponsesCreateRequestInput = union(string, list(Item));
export type ResponsesCreateRequestInput = InputOf<typeof ResponsesCreateRequestInput>;

/** The conversation that is continued, as a record or by its id. */
export const ResponsesCreateRequestConversation = union(Conversation, string);
export type ResponsesCreateRequestConversation = InputOf<typeof ResponsesCreateRequestConversation>;

/** Details of the output that come only when asked for. */
export const Include = enumeration({
  WebSearchCallActionSources: "web_search_call.action.sources",
  CodeInterpreterCallOutputs: "code_interpreter_call.outputs",
  ComputerCallOutputOutputImageUrl: "computer_call_output.output.image_url",
  FileSearchCallResults: "file_search_call.results",
  MessageInputImageImageUrl: "message.input_image.image_url",
  MessageOutputTextLogprobs: "message.output_text.logprobs",
  ReasoningEncryptedContent: "reasoning.encrypted_content",
});
export type Include = ValueOf<typeof Include>;

/** What a stream is to carry beside the answer. */
export const ResponsesCreateRequestStreamOptions = object({
  include_usage: optional(boolean),
  include_obfuscation: optional(boolean),
});
export interface ResponsesCreateRequestStreamOptions
  extends InputOf<typeof ResponsesCreateRequestStreamOptions> {}

/** Whether the answer is written or spoken. */
export const Modalities = enumeration({ Text: "text", Audio: "audio" });
export type Modalities = ValueOf<typeof Modalities>;

/** The encoding of a spoken answer. */
export const ResponsesCreateRequestFormat = enumeration({
  Wav: "wav",
  Mp3: "mp3",
  Flac: "flac",
  Opus: "opus",
  Pcm16: "pcm16",
});
export type ResponsesCreateRequestFormat = ValueOf<typeof ResponsesCreateRequestFormat>;

/** The voice and the encoding of a spoken answer. */
export const Audio = object({
  voice: withDefault(string, "alloy"),
  format: withDefault(ResponsesCreateRequestFormat, "wav"),
});
export interface Audio extends InputOf<typeof Audio> {}

/** Asks a model for a response. */
export const ResponsesCreateRequest = object({
  model: string,
  input: optional(ResponsesCreateRequestInput),
  instructions: optional(string),
  conversation: optional(nullable(ResponsesCreateRequestConversation)),
  previous_response_id: optional(string),
  prompt: optional(PromptTemplate),
  include: optional(list(Include)),
  text: optional(TextConfiguration),
  stream: withDefault(boolean, false),
  stream_options: optional(nullable(ResponsesCreateRequestStreamOptions)),
  stream_events: optional(boolean),
  store: withDefault(boolean, true),
  background: withDefault(boolean, false),
  webhook_url: optional(string),
  webhook_secret: optional(string),
  tools: optional(list(Tools)),
  tool_choice: optional(ToolChoice),
  parallel_tool_calls: withDefault(boolean, true),
  max_tool_calls: withDefault(integer, 64),
  reasoning: optional(ReasoningConfiguration),
  max_output_tokens: optional(integer),
  temperature: optional(number),
  top_p: optional(number),
  stop: optional(Stop),
  top_k: optional(integer),
  min_p: optional(number),
  repetition_penalty: optional(number),
  do_sample: optional(boolean),
  extra_body: optional(map(json)),
  chat_template_kwargs: optional(map(json)),
  prefill_think: optional(PrefillThink),
  use_cache: optional(boolean),
  top_logprobs: optional(integer),
  truncation: withDefault(Truncation, "auto"),
  context_management: optional(list(CompactionContextManagement)),
  presence_penalty: optional(number),
  frequency_penalty: optional(number),
  service_tier: withDefault(ServiceTier, "auto"),
  prompt_cache_key: optional(string),
  safety_identifier: optional(string),
  metadata: optional(map(string)),
  modalities: optional(list(Modalities)),
  audio: optional(Audio),
  user: optional(string),
});
export interface ResponsesCreateRequest extends InputOf<typeof ResponsesCreateRequest> {}

/** Further names of the forms above, one for each model that uses them. */
export { ResponsesCreateRequestConversation as LivekitTokenRequestConversation };
