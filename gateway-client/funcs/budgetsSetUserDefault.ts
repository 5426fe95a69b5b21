/*
 * Declares the PUT call that stores the default budget for users. It answers with a DefaultBudget,
 * where the call for one user gives a Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetSettings, DefaultBudget } from "../models/operations/budgets.ts";

/**
 * No user id is taken; RequestBody is the one required field.
 */
export const SetUserDefaultBudgetRequest = object({
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetUserDefaultBudgetRequest extends InputOf<typeof SetUserDefaultBudgetRequest> {}

/** Sets the default budget for each user of the organisation. */
export const budgetsSetUserDefault = endpoint({
  id: "setUserDefaultBudget",
  at: "PUT /api/v1/budgeting/budgets/user-default",
  request: SetUserDefaultBudgetRequest,
  answers: answer(200, DefaultBudget),
});
