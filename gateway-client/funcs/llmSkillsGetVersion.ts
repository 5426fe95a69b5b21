/*
 * Declares the GET call that reads a chosen skill version, answered by the same SkillVersion shape
 * as adding one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * skill_id and version each fill a path placeholder; version is a string, not a number.
 */
export const GetSkillVersionRequest = object({
  skill_id: string,
  version: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSkillVersionRequest extends InputOf<typeof GetSkillVersionRequest> {}

/** One version of a skill. */
export const llmSkillsGetVersion = endpoint({
  id: "getSkillVersion",
  at: "GET /api/v1/llm/skills/{skill_id}/versions/{version}",
  request: GetSkillVersionRequest,
  answers: answer(200, components.SkillVersion),
});
