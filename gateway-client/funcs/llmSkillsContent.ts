/*
 * Declares the GET call that downloads a skill as a binary stream, not as a parsed record.
 */
import { stream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";

/**
 * No version can be named here, so the choice of default version decides what is downloaded.
 */
export const GetSkillContentRequest = object({
  skill_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSkillContentRequest extends InputOf<typeof GetSkillContentRequest> {}

/** The files of a skill's default version, as a ZIP archive. */
export const llmSkillsContent = endpoint({
  id: "getSkillContent",
  at: "GET /api/v1/llm/skills/{skill_id}/content",
  request: GetSkillContentRequest,
  accept: "application/zip",
  answers: stream("application/zip"),
});
