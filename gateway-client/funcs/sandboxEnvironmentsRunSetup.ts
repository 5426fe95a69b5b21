/*
 * Describes the POST call that starts the set-up of a session's environment and decodes the 200
 * answer as EnvironmentSetupRunModel.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The request names the session and not the environment: there is no environment_id here, and no
 * field carries a script or settings.
 */
export const RunSandboxEnvironmentSetupRequest = object({
  session_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RunSandboxEnvironmentSetupRequest
  extends InputOf<typeof RunSandboxEnvironmentSetupRequest> {}

/** Runs the set-up script of a session's environment. */
export const sandboxEnvironmentsRunSetup = endpoint({
  id: "runSandboxEnvironmentSetup",
  at: "POST /api/v1/sandbox/sessions/{session_id}/environment-setup",
  request: RunSandboxEnvironmentSetupRequest,
  answers: answer(200, components.EnvironmentSetupRunModel),
  errors: typed([422], errors.HTTPValidationError),
});
