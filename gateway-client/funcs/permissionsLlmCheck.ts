/*
 * Describes the GET call that checks a permission; the outcome is read from the body of a 200
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Type, id and role are all required, though none has a placeholder in the path.
 */
export const LlmCheckRequest = object({
  resourceType: components.LlmResourceType,
  resourceId: string,
  role: components.ResourceRole,
  "X-On-Behalf-Of": optional(string),
});
export interface LlmCheckRequest extends InputOf<typeof LlmCheckRequest> {}

/** Whether the caller holds a role on an object. */
export const permissionsLlmCheck = endpoint({
  id: "llm.check",
  at: "GET /api/v1/authorization/llm/check",
  request: LlmCheckRequest,
  answers: answer(200, components.CheckPermissionResponse),
});
