/*
 * Declares the GET call that reads events of the default budget for users, answered as a
 * BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * An empty object is a valid request. There is no user id, so the events cannot be narrowed to one
 * user here.
 */
export const ListUserDefaultBudgetEventsRequest = object({
  org_id: optional(string),
});
export interface ListUserDefaultBudgetEventsRequest
  extends InputOf<typeof ListUserDefaultBudgetEventsRequest> {}

/** The recent alerts and blocks of the default budget for each user. */
export const budgetsUserDefaultEvents = endpoint({
  id: "listUserDefaultBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/user-default/events",
  request: ListUserDefaultBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
