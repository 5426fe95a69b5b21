/*
 * Describes the GET call that asks for a session's browser address, answered with the same
 * SessionUrlResponse as sandboxGetUrl.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, nullable, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * There is no port field here, unlike in GetSessionUrlRequest. session_token may be absent or
 * null, while session_id is required by the path.
 */
export const GetBrowserSessionUrlRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  "X-On-Behalf-Of": optional(string),
});
export interface GetBrowserSessionUrlRequest extends InputOf<typeof GetBrowserSessionUrlRequest> {}

/** The address at which a browser session can be driven. */
export const sandboxGetBrowserUrl = endpoint({
  id: "getBrowserSessionUrl",
  at: "GET /api/v1/sandbox/sessions/{session_id}/browser-url",
  request: GetBrowserSessionUrlRequest,
  answers: answer(200, components.SessionUrlResponse),
  errors: typed([422], errors.HTTPValidationError),
});
