/*
 * Declares the POST call that creates a response, with two possible answers: a ResponseObject or a
 * stream of ResponseEvent items. The default Accept header gives the event stream q=0, which in
 * HTTP means not acceptable, so it asks for JSON unless overridden.
 */
import { answer, eventStream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ResponseEvent } from "../models/operations/responses.ts";

/**
 * A call may run long: the timeout below is 600,000 ms, or ten minutes.
 */
export const CreateResponseRequest = object({
  "X-On-Behalf-Of": optional(string),
  ResponsesCreateRequest: components.ResponsesCreateRequest,
});
export interface CreateResponseRequest extends InputOf<typeof CreateResponseRequest> {}

/** What `acceptHeaderOverride` can ask for. */
export const CreateAcceptEnum = {
  applicationJson: "application/json",
  textEventStream: "text/event-stream",
} as const;

/** Has a model respond, as one record or as a stream of events. */
export const llmResponsesCreate = endpoint({
  id: "createResponse",
  at: "POST /api/v1/llm/responses",
  request: CreateResponseRequest,
  accept: "application/json;q=1, text/event-stream;q=0",
  acceptOverride: true,
  timeoutMs: 600_000,
  answers: [answer(200, components.ResponseObject), eventStream(ResponseEvent)],
});
