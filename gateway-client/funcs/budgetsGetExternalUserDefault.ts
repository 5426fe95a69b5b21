/*
 * Declares the GET call that reads the default budgets for external users. It answers with
 * DefaultBudgetList, not the BudgetList that the call for one external user gives.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { DefaultBudgetList } from "../models/operations/budgets.ts";

/**
 * With its one field optional, an empty object is a valid request.
 */
export const GetExternalUserDefaultBudgetsRequest = object({
  org_id: optional(string),
});
export interface GetExternalUserDefaultBudgetsRequest
  extends InputOf<typeof GetExternalUserDefaultBudgetsRequest> {}

/** The organisation's default budgets for each external user. */
export const budgetsGetExternalUserDefault = endpoint({
  id: "getExternalUserDefaultBudgets",
  at: "GET /api/v1/budgeting/budgets/external-user-default",
  request: GetExternalUserDefaultBudgetsRequest,
  answers: answer(200, DefaultBudgetList),
});
