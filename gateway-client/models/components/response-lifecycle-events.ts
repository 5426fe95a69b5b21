import { integer, literal, object, type ValueOf } from "../../lib/schema.ts";
import { ResponseObject } from "./responses.ts";

/** The whole response as it stands, and the event's number in its stream. */
const standing = {
  sequence_number: integer,
  response: ResponseObject,
};

/** A response begins. */
export const ResponseCreatedEvent = object({
  type: literal("response.created"),
  ...standing,
});
export interface ResponseCreatedEvent extends ValueOf<typeof ResponseCreatedEvent> {}

/** A response is being worked on. */
export const ResponseInProgressEvent = object({
  type: literal("response.in_progress"),
  ...standing,
});
export interface ResponseInProgressEvent extends ValueOf<typeof ResponseInProgressEvent> {}

/** A response is complete. */
export const ResponseCompletedEvent = object({
  type: literal("response.completed"),
  ...standing,
});
export interface ResponseCompletedEvent extends ValueOf<typeof ResponseCompletedEvent> {}

/** A response failed. */
export const ResponseFailedEvent = object({
  type: literal("response.failed"),
  ...standing,
});
export interface ResponseFailedEvent extends ValueOf<typeof ResponseFailedEvent> {}

/** A response ended early. */
export const ResponseIncompleteEvent = object({
  type: literal("response.incomplete"),
  ...standing,
});
export interface ResponseIncompleteEvent extends ValueOf<typeof ResponseIncompleteEvent> {}

/** A response waits for its turn. */
export const ResponseQueuedEvent = object({
  type: literal("response.queued"),
  ...standing,
});
export interface ResponseQueuedEvent extends ValueOf<typeof ResponseQueuedEvent> {}

/** A response was cancelled. */
export const ResponseCancelledEvent = object({
  type: literal("response.cancelled"),
  ...standing,
});
export interface ResponseCancelledEvent extends ValueOf<typeof ResponseCancelledEvent> {}
