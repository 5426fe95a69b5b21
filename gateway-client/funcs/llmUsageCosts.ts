/*
 * Describes the GET call that reports model costs between two times, optionally for one
 * organisation and split into groups.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string, union } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Accepts one grouping or a list of them.
 */
export const GroupBy = union(list(components.CostsUsageGroupBy), components.CostsUsageGroupBy);
/**
 * A type alias, because an interface cannot extend a union.
 */
export type GroupBy = InputOf<typeof GroupBy>;

/**
 * Both ends of the time range are required.
 */
export const GetCostsUsageRequest = object({
  start_time: integer,
  end_time: integer,
  org_id: optional(string),
  group_by: optional(GroupBy),
  "X-On-Behalf-Of": optional(string),
});
export interface GetCostsUsageRequest extends InputOf<typeof GetCostsUsageRequest> {}

/** What was spent on models, by group. */
export const llmUsageCosts = endpoint({
  id: "getCostsUsage",
  at: "GET /api/v1/llm/usage/costs",
  request: GetCostsUsageRequest,
  answers: answer(200, components.UsageCostsResponse),
});
