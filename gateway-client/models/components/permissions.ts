import { enumeration, type InputOf, object, optional, string, type ValueOf } from "../../lib/schema.ts";

/** The kinds of thing that a role can be given on. */
export const LlmResourceType = enumeration({
  Completion: "completion",
  File: "file",
  VectorStore: "vector_store",
  Conversation: "conversation",
  Response: "response",
  Skill: "skill",
});
export type LlmResourceType = ValueOf<typeof LlmResourceType>;

/** What somebody may do with a thing. */
export const ResourceRole = enumeration({ Owner: "owner", Writer: "writer", Reader: "reader" });
export type ResourceRole = ValueOf<typeof ResourceRole>;

/** Gives a user a role on one thing, or takes it away. */
export const GrantPermissionRequest = object({
  resourceType: LlmResourceType,
  resourceId: string,
  userId: string,
  role: ResourceRole,
});
export interface GrantPermissionRequest extends InputOf<typeof GrantPermissionRequest> {}

/** The credential that all operations share unless they bring their own. */
export const Security = object({
  bearerAuth: optional(string),
});
export interface Security extends ValueOf<typeof Security> {}

/** A role is taken away by the same words as it is given. */
export { GrantPermissionRequest as RevokePermissionRequest };
