/*
 * Declares the GET call that reads the default budgets for teams. It answers with
 * DefaultBudgetList, not the BudgetList that the call for one team gives.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { DefaultBudgetList } from "../models/operations/budgets.ts";

/**
 * With its one field optional, an empty object is a valid request.
 */
export const GetTeamDefaultBudgetsRequest = object({
  org_id: optional(string),
});
export interface GetTeamDefaultBudgetsRequest extends InputOf<typeof GetTeamDefaultBudgetsRequest> {}

/** The organisation's default budgets for each team. */
export const budgetsGetTeamDefault = endpoint({
  id: "getTeamDefaultBudgets",
  at: "GET /api/v1/budgeting/budgets/team-default",
  request: GetTeamDefaultBudgetsRequest,
  answers: answer(200, DefaultBudgetList),
});
