/*
 * Declares the GET call that pages through skills, answered by a SkillList with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * With an empty object, limit becomes 20 and order becomes "desc"; after stays unset, as it has no
 * default.
 */
export const ListSkillsRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  "X-On-Behalf-Of": optional(string),
});
export interface ListSkillsRequest extends InputOf<typeof ListSkillsRequest> {}

/** One page of the caller's skills. */
export const llmSkillsList = endpoint({
  id: "listSkills",
  at: "GET /api/v1/llm/skills",
  request: ListSkillsRequest,
  answers: answer(200, components.SkillList),
});
