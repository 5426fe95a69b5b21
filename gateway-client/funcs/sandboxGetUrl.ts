/*
 * Describes the GET call that asks for the address of a session's port and decodes it as
 * SessionUrlResponse.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, integer, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * port may be absent or null, so a request with session_id alone is valid. It has no placeholder
 * in the path, which names the session only.
 */
export const GetSessionUrlRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  port: optional(nullable(integer)),
  "X-On-Behalf-Of": optional(string),
});
export interface GetSessionUrlRequest extends InputOf<typeof GetSessionUrlRequest> {}

/** The address of a port of a session; use `sandboxGetBrowserUrl`. */
export const sandboxGetUrl = endpoint({
  id: "getSessionUrl",
  at: "GET /api/v1/sandbox/sessions/{session_id}/url",
  request: GetSessionUrlRequest,
  answers: answer(200, components.SessionUrlResponse),
  errors: typed([422], errors.HTTPValidationError),
});
