/*
 * Describes the POST call that runs a command in an existing session, the counterpart of
 * sandboxRunCode, with a CommandResult as its 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * CommandRequest is required and nested, while session_id stands beside it for the path.
 */
export const RunCommandRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
  CommandRequest: components.CommandRequest,
});
export interface RunCommandRequest extends InputOf<typeof RunCommandRequest> {}

/** Runs a command in a session's workspace. */
export const sandboxRunCommand = endpoint({
  id: "runCommand",
  at: "POST /api/v1/sandbox/sessions/{session_id}/commands",
  request: RunCommandRequest,
  answers: answer(200, components.CommandResult),
  errors: typed([422], errors.HTTPValidationError),
});
