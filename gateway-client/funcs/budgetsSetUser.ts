/*
 * Declares the PUT call that stores budget settings for one user and answers with a Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { Budget, BudgetSettings } from "../models/operations/budgets.ts";

/**
 * The id fills the path and RequestBody carries the settings; both are required, while org_id is
 * optional.
 */
export const SetUserBudgetRequest = object({
  id: string,
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetUserBudgetRequest extends InputOf<typeof SetUserBudgetRequest> {}

/** Sets a user's budget. */
export const budgetsSetUser = endpoint({
  id: "setUserBudget",
  at: "PUT /api/v1/budgeting/budgets/user/{id}",
  request: SetUserBudgetRequest,
  answers: answer(200, Budget),
});
