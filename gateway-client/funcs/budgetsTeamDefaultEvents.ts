/*
 * Declares the GET call that reads events of the default budget for teams, answered as a
 * BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * An empty object is a valid request. There is no team id, so the events cannot be narrowed to one
 * team here.
 */
export const ListTeamDefaultBudgetEventsRequest = object({
  org_id: optional(string),
});
export interface ListTeamDefaultBudgetEventsRequest
  extends InputOf<typeof ListTeamDefaultBudgetEventsRequest> {}

/** The recent alerts and blocks of the default budget for each team. */
export const budgetsTeamDefaultEvents = endpoint({
  id: "listTeamDefaultBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/team-default/events",
  request: ListTeamDefaultBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
