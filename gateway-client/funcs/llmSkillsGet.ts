/*
 * Declares the GET call that reads a skill by id, answered by the same Skill shape as creating
 * one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * skill_id is required because the path contains it.
 */
export const GetSkillRequest = object({
  skill_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSkillRequest extends InputOf<typeof GetSkillRequest> {}

/** One skill's record. */
export const llmSkillsGet = endpoint({
  id: "getSkill",
  at: "GET /api/v1/llm/skills/{skill_id}",
  request: GetSkillRequest,
  answers: answer(200, components.Skill),
});
