/*
 * Declares the GET call that reads budget events for one external user, answered as a
 * BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * The id sits in the middle of the path, before /events: "e1" gives
 * budgets/external-user/e1/events. The org_id has no placeholder and may be omitted.
 */
export const ListExternalUserBudgetEventsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface ListExternalUserBudgetEventsRequest
  extends InputOf<typeof ListExternalUserBudgetEventsRequest> {}

/** The recent alerts and blocks of an external user's budgets. */
export const budgetsExternalUserEvents = endpoint({
  id: "listExternalUserBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/external-user/{id}/events",
  request: ListExternalUserBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
