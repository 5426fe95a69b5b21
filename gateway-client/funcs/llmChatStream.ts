/*
 * Describes a chat completion call whose answer arrives as server-sent events. Each event is
 * matched by its event name to one of three shapes: a chunk of the completion, the end of the
 * stream, or an error.
 */
import { eventStream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  integer,
  literal,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
} from "../lib/schema.ts";
import { payload } from "../lib/sse.ts";
import * as components from "../models/components/index.ts";

export const CreateChatCompletionStreamRequest = object({
  "X-On-Behalf-Of": optional(string),
  OpenAIChatCompletionRequestParams: components.OpenAIChatCompletionRequestParams,
});
export interface CreateChatCompletionStreamRequest
  extends InputOf<typeof CreateChatCompletionStreamRequest> {}

/**
 * Carries a piece of the answer. Event data is text on the wire, so the chunk schema is wrapped in
 * payload.
 */
export const One = object({
  event: literal("message"),
  data: payload(components.OpenAIChatCompletionChunk),
  id: optional(string),
  retry: optional(integer),
});
export interface One extends ValueOf<typeof One> {}

/**
 * Marks the end of the stream; its data can be missing or null.
 */
export const Two = object({
  event: literal("done"),
  data: optional(nullable(string)),
  id: optional(string),
  retry: optional(integer),
});
export interface Two extends ValueOf<typeof Two> {}

export const Three = object({
  event: literal("error"),
  data: optional(nullable(string)),
  id: optional(string),
  retry: optional(integer),
});
export interface Three extends ValueOf<typeof Three> {}

/**
 * The event field picks the shape, so an event named "done" is read as Two and its data is not
 * treated as a chunk.
 */
export const CreateChatCompletionStreamResponseBody = tagged("event", One, Two, Three);
export type CreateChatCompletionStreamResponseBody = ValueOf<typeof CreateChatCompletionStreamResponseBody>;

/** Answers a chat piece by piece; use `llmResponsesCreate`. */
export const llmChatStream = endpoint({
  id: "createChatCompletionStream",
  at: "POST /api/v1/llm/chat/completions/stream",
  request: CreateChatCompletionStreamRequest,
  accept: "text/event-stream",
  answers: eventStream(CreateChatCompletionStreamResponseBody, "message"),
});
