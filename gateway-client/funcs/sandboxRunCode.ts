/*
 * Describes the POST call that runs code in an existing session and decodes the 200 answer as
 * CodeResult.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The code goes in the nested CodeRequest; session_id stays outside it because it belongs to the
 * path.
 */
export const RunCodeRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  CodeRequest: components.CodeRequest,
});
export interface RunCodeRequest extends InputOf<typeof RunCodeRequest> {}

/** Runs source code in a session. */
export const sandboxRunCode = endpoint({
  id: "runCode",
  at: "POST /api/v1/sandbox/sessions/{session_id}/code",
  request: RunCodeRequest,
  answers: answer(200, components.CodeResult),
  errors: typed([422], errors.HTTPValidationError),
});
