/*
 * Declares the GET call that reads the budgets of one team, answered as a BudgetList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetList } from "../models/operations/budgets.ts";

/**
 * The key is id, as in the {id} placeholder, while the calls that manage teams name the same
 * position teamId.
 */
export const GetTeamBudgetsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface GetTeamBudgetsRequest extends InputOf<typeof GetTeamBudgetsRequest> {}

/** The budgets of a team, with what is spent. */
export const budgetsGetTeam = endpoint({
  id: "getTeamBudgets",
  at: "GET /api/v1/budgeting/budgets/team/{id}",
  request: GetTeamBudgetsRequest,
  answers: answer(200, BudgetList),
});
