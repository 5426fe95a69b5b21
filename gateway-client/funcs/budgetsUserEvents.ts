/*
 * Declares the GET call that reads budget events for one user, answered as a BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * The id stands before /events in the path: "u1" gives budgets/user/u1/events. The org_id is
 * optional and has no placeholder.
 */
export const ListUserBudgetEventsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface ListUserBudgetEventsRequest extends InputOf<typeof ListUserBudgetEventsRequest> {}

/** The recent alerts and blocks of a user's budgets. */
export const budgetsUserEvents = endpoint({
  id: "listUserBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/user/{id}/events",
  request: ListUserBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
