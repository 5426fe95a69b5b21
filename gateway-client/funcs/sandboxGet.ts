/*
 * Describes the GET call that reads one session by its string id as a SessionRecord, the same
 * schema that sandboxList returns in a list.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_id must keep the spelling of the placeholder in the path.
 */
export const GetSessionRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSessionRequest extends InputOf<typeof GetSessionRequest> {}

/** One session. */
export const sandboxGet = endpoint({
  id: "getSession",
  at: "GET /api/v1/sandbox/sessions/{session_id}",
  request: GetSessionRequest,
  answers: answer(200, components.SessionRecord),
  errors: typed([422], errors.HTTPValidationError),
});
