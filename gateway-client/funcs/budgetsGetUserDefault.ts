/*
 * Declares the GET call that reads the default budgets for users. It answers with
 * DefaultBudgetList, not the BudgetList that the call for one user gives.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { DefaultBudgetList } from "../models/operations/budgets.ts";

/**
 * With its one field optional, an empty object is a valid request.
 */
export const GetUserDefaultBudgetsRequest = object({
  org_id: optional(string),
});
export interface GetUserDefaultBudgetsRequest extends InputOf<typeof GetUserDefaultBudgetsRequest> {}

/** The organisation's default budgets for each user. */
export const budgetsGetUserDefault = endpoint({
  id: "getUserDefaultBudgets",
  at: "GET /api/v1/budgeting/budgets/user-default",
  request: GetUserDefaultBudgetsRequest,
  answers: answer(200, DefaultBudgetList),
});
