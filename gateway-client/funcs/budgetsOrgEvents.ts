/*
 * Declares the GET call that reads events of organisation-level budgets, answered as a
 * BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * An empty object is a valid request: org_id is optional, and the path is the same with or without
 * it.
 */
export const ListOrgBudgetEventsRequest = object({
  org_id: optional(string),
});
export interface ListOrgBudgetEventsRequest extends InputOf<typeof ListOrgBudgetEventsRequest> {}

/** The recent alerts and blocks of the organisation's budgets. */
export const budgetsOrgEvents = endpoint({
  id: "listOrgBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/org/events",
  request: ListOrgBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
