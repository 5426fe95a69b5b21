/*
 * Declares the POST call that wakes a sleeping response with new input. Its answer is a small
 * record described here, not a ResponseObject.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  dateTime,
  enumeration,
  type InputOf,
  object,
  optional,
  string,
  type ValueOf,
} from "../lib/schema.ts";

/**
 * The input is a plain string and must be present.
 */
export const WakeResponseRequestBody = object({
  input: string,
});
export interface WakeResponseRequestBody extends InputOf<typeof WakeResponseRequestBody> {}

export const WakeResponseRequest = object({
  response_id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: WakeResponseRequestBody,
});
export interface WakeResponseRequest extends InputOf<typeof WakeResponseRequest> {}

/**
 * A single allowed value marks the record's kind.
 */
export const ObjectT = enumeration({ ResponseSleepWake: "response.sleep_wake" });
export type ObjectT = ValueOf<typeof ObjectT>;

export const WakeResponseResponseBody = object({
  object: ObjectT,
  response_id: string,
  created_at: dateTime,
});
/**
 * Built with ValueOf, not InputOf, because this shape is read from an answer and not passed in by
 * the caller.
 */
export interface WakeResponseResponseBody extends ValueOf<typeof WakeResponseResponseBody> {}

/** Hands input to a background response that sleeps. */
export const llmResponsesWake = endpoint({
  id: "wakeResponse",
  at: "POST /api/v1/llm/responses/{response_id}/wake",
  request: WakeResponseRequest,
  answers: answer(200, WakeResponseResponseBody),
});
