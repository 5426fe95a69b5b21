/*
 * Declares the POST call that uploads files to make a skill, sent as a form and answered by a
 * Skill with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { file } from "../lib/files.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * files is an optional list, so the schema also accepts a body without it.
 */
export const CreateSkillRequestBody = object({
  files: optional(list(file)),
});
export interface CreateSkillRequestBody extends InputOf<typeof CreateSkillRequestBody> {}

/**
 * The form content sits under RequestBody, apart from the on-behalf-of field.
 */
export const CreateSkillRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: CreateSkillRequestBody,
});
export interface CreateSkillRequest extends InputOf<typeof CreateSkillRequest> {}

/** Creates a skill from its files. */
export const llmSkillsCreate = endpoint({
  id: "createSkill",
  at: "POST /api/v1/llm/skills",
  request: CreateSkillRequest,
  sends: "form",
  answers: answer(200, components.Skill),
});
