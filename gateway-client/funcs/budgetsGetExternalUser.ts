/*
 * Declares the GET call that reads the budgets of one external user, answered as a BudgetList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetList } from "../models/operations/budgets.ts";

/**
 * The id is required because it fills the path; org_id is optional and has no placeholder, so
 * leaving it out does not change the path.
 */
export const GetExternalUserBudgetsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface GetExternalUserBudgetsRequest extends InputOf<typeof GetExternalUserBudgetsRequest> {}

/** The budgets of an external user, with what is spent. */
export const budgetsGetExternalUser = endpoint({
  id: "getExternalUserBudgets",
  at: "GET /api/v1/budgeting/budgets/external-user/{id}",
  request: GetExternalUserBudgetsRequest,
  answers: answer(200, BudgetList),
});
