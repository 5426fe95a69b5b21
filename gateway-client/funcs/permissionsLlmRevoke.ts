/*
 * Describes the POST call that revokes a role; it expects a 204 without a body and accepts any
 * media type.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The nested payload says which grant to take back.
 */
export const LlmRevokeRequest = object({
  "X-On-Behalf-Of": optional(string),
  RevokePermissionRequest: components.RevokePermissionRequest,
});
export interface LlmRevokeRequest extends InputOf<typeof LlmRevokeRequest> {}

/** Takes a role on an object back. */
export const permissionsLlmRevoke = endpoint({
  id: "llm.revoke",
  at: "POST /api/v1/authorization/llm/revoke",
  request: LlmRevokeRequest,
  accept: "*/*",
  answers: noContent(204),
});
