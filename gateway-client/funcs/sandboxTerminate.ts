/*
 * Describes the POST call that terminates a session and returns a TerminateSessionResponse, where
 * the DELETE calls return no content.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The inner field of the same name takes its schema from components and is required, so session_id
 * alone is not enough.
 */
export const TerminateSessionRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  TerminateSessionRequest: components.TerminateSessionRequest,
});
export interface TerminateSessionRequest extends InputOf<typeof TerminateSessionRequest> {}

/** Ends a session. */
export const sandboxTerminate = endpoint({
  id: "terminateSession",
  at: "POST /api/v1/sandbox/sessions/{session_id}/terminate",
  request: TerminateSessionRequest,
  answers: answer(200, components.TerminateSessionResponse),
  errors: typed([422], errors.HTTPValidationError),
});
