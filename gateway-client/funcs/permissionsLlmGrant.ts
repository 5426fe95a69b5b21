/*
 * Describes the POST call that grants a role; success is a 204 without a body, so there is nothing
 * to parse.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Who gets which role is described in the nested payload, not at the top level.
 */
export const LlmGrantRequest = object({
  "X-On-Behalf-Of": optional(string),
  GrantPermissionRequest: components.GrantPermissionRequest,
});
export interface LlmGrantRequest extends InputOf<typeof LlmGrantRequest> {}

/** Gives a user, or everyone as "*", a role on an object. */
export const permissionsLlmGrant = endpoint({
  id: "llm.grant",
  at: "POST /api/v1/authorization/llm/grant",
  request: LlmGrantRequest,
  accept: "*/*",
  answers: noContent(204),
});
