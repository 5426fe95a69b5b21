/*
 * Describes the call that reports spending between two times, split into rows by the chosen
 * grouping, along with a total.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  integer,
  list,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";

/**
 * Callers may omit group_by, since a default fills it in. It is a single string here, but the
 * answer gives group_by as a list.
 */
export const GetCostsRequest = object({
  start_time: integer,
  end_time: integer,
  group_by: withDefault(string, ""),
  org_id: optional(string),
});
export interface GetCostsRequest extends InputOf<typeof GetCostsRequest> {}

/**
 * Each grouping field is nullable but not optional, so a row carries all of them and a reader must
 * expect null. The cost is never null.
 */
export const GetCostsData = object({
  service: nullable(string),
  task_type: nullable(string),
  model: nullable(string),
  api_key_id: nullable(string),
  team_id: nullable(string),
  user_id: nullable(string),
  external_user_id: nullable(string),
  org_id: nullable(string),
  cost: number,
});
export interface GetCostsData extends ValueOf<typeof GetCostsData> {}

export const GetCostsResponseBody = object({
  currency: string,
  start_time: number,
  end_time: number,
  group_by: list(string),
  data: list(GetCostsData),
  total_cost: number,
});
export interface GetCostsResponseBody extends ValueOf<typeof GetCostsResponseBody> {}

/** What was spent over a time, by group. */
export const usageCosts = endpoint({
  id: "getCosts",
  at: "GET /api/v1/budgeting/usage/costs",
  request: GetCostsRequest,
  answers: answer(200, GetCostsResponseBody),
});
