/*
 * Declares the PUT call that stores budget settings for one external user and answers with a
 * Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { Budget, BudgetSettings } from "../models/operations/budgets.ts";

/**
 * The id picks the user through the path and RequestBody carries the settings; both are required,
 * while org_id may be left out.
 */
export const SetExternalUserBudgetRequest = object({
  id: string,
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetExternalUserBudgetRequest extends InputOf<typeof SetExternalUserBudgetRequest> {}

/** Sets an external user's budget. */
export const budgetsSetExternalUser = endpoint({
  id: "setExternalUserBudget",
  at: "PUT /api/v1/budgeting/budgets/external-user/{id}",
  request: SetExternalUserBudgetRequest,
  answers: answer(200, Budget),
});
