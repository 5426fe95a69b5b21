/*
 * Declares the GET call that reads a response by id, with a ResponseObject or a stream of
 * ResponseEvent items as its answer. The default Accept header ranks JSON at q=1 and the event
 * stream at q=0, so streaming is not acceptable until the header is overridden.
 */
import { answer, eventStream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { boolean, type InputOf, integer, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Include } from "../models/operations/filters.ts";
import { ResponseEvent } from "../models/operations/responses.ts";

/**
 * Apart from response_id, each field is optional and has no default, so leaving one out adds no
 * value here.
 */
export const GetResponseRequest = object({
  response_id: string,
  include: optional(list(Include)),
  include_obfuscation: optional(boolean),
  starting_after: optional(integer),
  stream: optional(boolean),
  "X-On-Behalf-Of": optional(string),
});
export interface GetResponseRequest extends InputOf<typeof GetResponseRequest> {}

/** What `acceptHeaderOverride` can ask for. */
export const GetAcceptEnum = {
  applicationJson: "application/json",
  textEventStream: "text/event-stream",
} as const;

/** One response, as its record or as a stream of events. */
export const llmResponsesGet = endpoint({
  id: "getResponse",
  at: "GET /api/v1/llm/responses/{response_id}",
  request: GetResponseRequest,
  accept: "application/json;q=1, text/event-stream;q=0",
  acceptOverride: true,
  answers: [answer(200, components.ResponseObject), eventStream(ResponseEvent)],
});
