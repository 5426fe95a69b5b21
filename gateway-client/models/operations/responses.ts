/*
 * Describes the answer to creating or getting a response, which is either one whole object or a
 * stream of events. `ResponseEvent` shapes the single event, and `ResponseAnswer` builds the
 * stream from it.
 */
import { integer, object, optional, string, union, type ValueOf } from "../../lib/schema.ts";
import { events, payload } from "../../lib/sse.ts";
import * as components from "../components/index.ts";

/** One piece of a response that arrives while the model works. */
export const ResponseEvent = object({
  event: optional(string),
  data: payload(components.ResponseStreamingEvent),
  id: optional(string),
  retry: optional(integer),
});
export interface ResponseEvent extends ValueOf<typeof ResponseEvent> {}
export { ResponseEvent as CreateResponseResponseBody, ResponseEvent as GetResponseResponseBody };

/**
 * Callers must find out which of the two forms they hold before reading it.
 */
export const ResponseAnswer = union(components.ResponseObject, events(ResponseEvent));
export type ResponseAnswer = ValueOf<typeof ResponseAnswer>;
export { ResponseAnswer as CreateResponseResponse, ResponseAnswer as GetResponseResponse };
