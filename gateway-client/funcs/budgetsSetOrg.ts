/*
 * Declares the PUT call that stores budget settings at organisation level and answers with a
 * Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { Budget, BudgetSettings } from "../models/operations/budgets.ts";

/**
 * Only the settings are required; the path names no organisation, so it stays the same whether
 * org_id is given or not.
 */
export const SetOrgBudgetRequest = object({
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetOrgBudgetRequest extends InputOf<typeof SetOrgBudgetRequest> {}

/** Sets the organisation's budget. */
export const budgetsSetOrg = endpoint({
  id: "setOrgBudget",
  at: "PUT /api/v1/budgeting/budgets/org",
  request: SetOrgBudgetRequest,
  answers: answer(200, Budget),
});
