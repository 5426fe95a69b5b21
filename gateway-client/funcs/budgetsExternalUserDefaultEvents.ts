/*
 * Declares the GET call that reads events of the default budget for external users, answered as a
 * BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * The one field is optional, so an empty object is a valid request. It takes no user id, and so
 * cannot narrow the events to one external user.
 */
export const ListExternalUserDefaultBudgetEventsRequest = object({
  org_id: optional(string),
});
export interface ListExternalUserDefaultBudgetEventsRequest
  extends InputOf<typeof ListExternalUserDefaultBudgetEventsRequest> {}

/** The recent alerts and blocks of the default budget for each external user. */
export const budgetsExternalUserDefaultEvents = endpoint({
  id: "listExternalUserDefaultBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/external-user-default/events",
  request: ListExternalUserDefaultBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
