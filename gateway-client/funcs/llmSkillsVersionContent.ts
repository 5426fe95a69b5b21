/*
 * Describes the GET call that downloads a skill version: the request schema checks the input, and
 * the answer is handed over as a ZIP stream instead of a parsed object.
 */
import { stream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";

/**
 * skill_id and version must keep the names of the two placeholders in the path.
 */
export const GetSkillVersionContentRequest = object({
  skill_id: string,
  version: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSkillVersionContentRequest extends InputOf<typeof GetSkillVersionContentRequest> {}

/** The files of one version of a skill, as a ZIP archive. */
export const llmSkillsVersionContent = endpoint({
  id: "getSkillVersionContent",
  at: "GET /api/v1/llm/skills/{skill_id}/versions/{version}/content",
  request: GetSkillVersionContentRequest,
  accept: "application/zip",
  answers: stream("application/zip"),
});
