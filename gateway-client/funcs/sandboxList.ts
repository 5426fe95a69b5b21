/*
 * Describes the GET call that lists sessions; the 200 answer is a bare list of SessionRecord, with
 * no wrapping object as in reposList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, list, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * session_key may be absent or null, so an empty object is a valid request.
 */
export const ListSessionsRequest = object({
  session_key: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface ListSessionsRequest extends InputOf<typeof ListSessionsRequest> {}

/** The sessions that the caller may see. */
export const sandboxList = endpoint({
  id: "listSessions",
  at: "GET /api/v1/sandbox/sessions",
  request: ListSessionsRequest,
  answers: answer(200, list(components.SessionRecord)),
  errors: typed([422], errors.HTTPValidationError),
});
