/*
 * Declares the PUT call that stores the default budget for external users. It answers with a
 * DefaultBudget, where the call for one external user gives a Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetSettings, DefaultBudget } from "../models/operations/budgets.ts";

/**
 * The settings are required, but there is no user id, since the default names no single user.
 */
export const SetExternalUserDefaultBudgetRequest = object({
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetExternalUserDefaultBudgetRequest
  extends InputOf<typeof SetExternalUserDefaultBudgetRequest> {}

/** Sets the default budget for each external user of the organisation. */
export const budgetsSetExternalUserDefault = endpoint({
  id: "setExternalUserDefaultBudget",
  at: "PUT /api/v1/budgeting/budgets/external-user-default",
  request: SetExternalUserDefaultBudgetRequest,
  answers: answer(200, DefaultBudget),
});
