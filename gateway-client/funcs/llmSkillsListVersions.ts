/*
 * Declares the GET call that pages through the versions of one skill, answered by a
 * SkillVersionList with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * A request with just skill_id is complete: limit becomes 20 and order "desc". Set after to
 * continue from an earlier page.
 */
export const ListSkillVersionsRequest = object({
  skill_id: string,
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListSkillVersionsRequest extends InputOf<typeof ListSkillVersionsRequest> {}

/** One page of a skill's versions. */
export const llmSkillsListVersions = endpoint({
  id: "listSkillVersions",
  at: "GET /api/v1/llm/skills/{skill_id}/versions",
  request: ListSkillVersionsRequest,
  answers: answer(200, components.SkillVersionList),
});
