/*
 * Declares the POST call that uploads files as a further version of a skill, sent as a form and
 * answered by a SkillVersion.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { file } from "../lib/files.ts";
import { boolean, type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * default is a reserved word: it is fine as a key, but destructuring it needs another variable
 * name. Both fields may be left out.
 */
export const CreateSkillVersionRequestBody = object({
  default: optional(boolean),
  files: optional(list(file)),
});
export interface CreateSkillVersionRequestBody extends InputOf<typeof CreateSkillVersionRequestBody> {}

export const CreateSkillVersionRequest = object({
  skill_id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: CreateSkillVersionRequestBody,
});
export interface CreateSkillVersionRequest extends InputOf<typeof CreateSkillVersionRequest> {}

/** Adds a version to a skill. */
export const llmSkillsCreateVersion = endpoint({
  id: "createSkillVersion",
  at: "POST /api/v1/llm/skills/{skill_id}/versions",
  request: CreateSkillVersionRequest,
  sends: "form",
  answers: answer(200, components.SkillVersion),
});
