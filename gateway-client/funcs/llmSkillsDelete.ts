/*
 * Declares the DELETE call that removes a whole skill, answered by a DeletedSkill with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * No version field exists here; removing a single version is a separate call.
 */
export const DeleteSkillRequest = object({
  skill_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteSkillRequest extends InputOf<typeof DeleteSkillRequest> {}

/** Deletes a skill with its versions. */
export const llmSkillsDelete = endpoint({
  id: "deleteSkill",
  at: "DELETE /api/v1/llm/skills/{skill_id}",
  request: DeleteSkillRequest,
  answers: answer(200, components.DeletedSkill),
});
