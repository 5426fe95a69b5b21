/*
 * Describes the POST call that creates a session, decoding both 200 and 202 as the same
 * CreateSessionResponse.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The field CreateSessionRequest refers to the schema in components; this outer schema wraps it
 * together with the optional key, so callers pass a nested object.
 */
export const CreateSessionRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateSessionRequest: components.CreateSessionRequest,
});
export interface CreateSessionRequest extends InputOf<typeof CreateSessionRequest> {}

/** Starts a session. */
export const sandboxCreate = endpoint({
  id: "createSession",
  at: "POST /api/v1/sandbox/sessions",
  request: CreateSessionRequest,
  answers: answer([200, 202], components.CreateSessionResponse),
  errors: typed([422], errors.HTTPValidationError),
});
