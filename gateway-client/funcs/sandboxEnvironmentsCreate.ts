/*
 * Describes the POST call that saves a new environment and answers 201 with an EnvironmentModel.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The SaveEnvironmentRequest schema is the one that sandboxEnvironmentsUpdate also takes, so a
 * change to it in components reaches both calls. No id is passed here, since the path has no
 * placeholder.
 */
export const CreateSandboxEnvironmentRequest = object({
  "X-On-Behalf-Of": optional(string),
  SaveEnvironmentRequest: components.SaveEnvironmentRequest,
});
export interface CreateSandboxEnvironmentRequest extends InputOf<typeof CreateSandboxEnvironmentRequest> {}

/** Stores an environment for sessions to start from. */
export const sandboxEnvironmentsCreate = endpoint({
  id: "createSandboxEnvironment",
  at: "POST /api/v1/sandbox/environments",
  request: CreateSandboxEnvironmentRequest,
  answers: answer(201, components.EnvironmentModel),
  errors: typed([422], errors.HTTPValidationError),
});
