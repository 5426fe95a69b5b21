/*
 * Describes the GET call that reads the environments as one EnvironmentList; it declares no typed
 * errors, so no failure status has a schema here.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The only field is optional, so an empty object is a valid request.
 */
export const ListSandboxEnvironmentsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListSandboxEnvironmentsRequest extends InputOf<typeof ListSandboxEnvironmentsRequest> {}

/** The saved environments. */
export const sandboxEnvironmentsList = endpoint({
  id: "listSandboxEnvironments",
  at: "GET /api/v1/sandbox/environments",
  request: ListSandboxEnvironmentsRequest,
  answers: answer(200, components.EnvironmentList),
});
