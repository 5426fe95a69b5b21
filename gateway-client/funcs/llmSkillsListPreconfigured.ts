/*
 * Declares the GET call that lists the built-in skills, answered by a PreconfiguredSkillList with
 * status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * There is no limit, cursor or order to set, unlike in the list of a caller's own skills.
 */
export const ListPreconfiguredSkillsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListPreconfiguredSkillsRequest extends InputOf<typeof ListPreconfiguredSkillsRequest> {}

/** The skills that come with the gateway. */
export const llmSkillsListPreconfigured = endpoint({
  id: "listPreconfiguredSkills",
  at: "GET /api/v1/llm/skills/preconfigured",
  request: ListPreconfiguredSkillsRequest,
  answers: answer(200, components.PreconfiguredSkillList),
});
