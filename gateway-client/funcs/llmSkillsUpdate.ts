/*
 * Declares the POST call that changes which version a skill uses by default, answered by the Skill
 * record.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The change sits under its own key, while skill_id fills the path placeholder.
 */
export const UpdateSkillRequest = object({
  skill_id: string,
  "X-On-Behalf-Of": optional(string),
  SkillUpdateRequest: components.SkillUpdateRequest,
});
export interface UpdateSkillRequest extends InputOf<typeof UpdateSkillRequest> {}

/** Chooses a skill's default version. */
export const llmSkillsUpdate = endpoint({
  id: "updateSkill",
  at: "POST /api/v1/llm/skills/{skill_id}",
  request: UpdateSkillRequest,
  answers: answer(200, components.Skill),
});
