/*
 * Describes a chat completion call that can come back in two forms, a parsed JSON record or the
 * raw text of an event stream. The default accept value asks for JSON, and a caller can override
 * it for a single call.
 */
import { answer, text } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, union, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const CreateChatCompletionRequest = object({
  "X-On-Behalf-Of": optional(string),
  OpenAIChatCompletionRequestParams: components.OpenAIChatCompletionRequestParams,
});
export interface CreateChatCompletionRequest extends InputOf<typeof CreateChatCompletionRequest> {}

/**
 * The string member covers the event stream form, so callers have to narrow the type before they
 * read fields of the completion.
 */
export const CreateChatCompletionResponse = union(components.OpenAIChatCompletion, string);
export type CreateChatCompletionResponse = ValueOf<typeof CreateChatCompletionResponse>;

/** What `acceptHeaderOverride` can ask for. */
export const CreateChatAcceptEnum = {
  applicationJson: "application/json",
  textEventStream: "text/event-stream",
} as const;

/** Answers a chat, as a record or as the text of an event stream; use `llmResponsesCreate`. */
export const llmChatCreateChat = endpoint({
  id: "createChatCompletion",
  at: "POST /api/v1/llm/chat/completions",
  request: CreateChatCompletionRequest,
  accept: "application/json;q=1, text/event-stream;q=0",
  acceptOverride: true,
  answers: [answer(200, CreateChatCompletionResponse), text("text/event-stream")],
});
