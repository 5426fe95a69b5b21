/*
 * Declares the GET call that reads the budgets of one user, answered as a BudgetList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetList } from "../models/operations/budgets.ts";

/**
 * The id is required since it ends the path: "u1" gives budgets/user/u1. The optional org_id stays
 * outside it.
 */
export const GetUserBudgetsRequest = object({
  id: string,
  org_id: optional(string),
});
export interface GetUserBudgetsRequest extends InputOf<typeof GetUserBudgetsRequest> {}

/** The budgets of a user, with what is spent. */
export const budgetsGetUser = endpoint({
  id: "getUserBudgets",
  at: "GET /api/v1/budgeting/budgets/user/{id}",
  request: GetUserBudgetsRequest,
  answers: answer(200, BudgetList),
});
