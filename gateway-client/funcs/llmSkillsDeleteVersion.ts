/*
 * Declares the DELETE call that removes a single version and leaves the skill itself addressable,
 * answered by a DeletedSkillVersion.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * version is a string here, whereas prompt versions are integers. Both path fields are required.
 */
export const DeleteSkillVersionRequest = object({
  skill_id: string,
  version: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteSkillVersionRequest extends InputOf<typeof DeleteSkillVersionRequest> {}

/** Deletes one version of a skill. */
export const llmSkillsDeleteVersion = endpoint({
  id: "deleteSkillVersion",
  at: "DELETE /api/v1/llm/skills/{skill_id}/versions/{version}",
  request: DeleteSkillVersionRequest,
  answers: answer(200, components.DeletedSkillVersion),
});
