/*
 * Declares the GET call that reads budget events for one team, answered as a BudgetEventList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * The id stands before /events in the path: "t1" gives budgets/team/t1/events. The org_id is
 * optional and has no placeholder.
 */
export const ListTeamBudgetEventsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface ListTeamBudgetEventsRequest extends InputOf<typeof ListTeamBudgetEventsRequest> {}

/** The recent alerts and blocks of a team's budgets. */
export const budgetsTeamEvents = endpoint({
  id: "listTeamBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/team/{id}/events",
  request: ListTeamBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
