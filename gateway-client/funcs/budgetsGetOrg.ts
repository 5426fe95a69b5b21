/*
 * Declares the GET call that reads organisation-level budgets, answered as a BudgetList.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetList } from "../models/operations/budgets.ts";

/**
 * The path has no placeholder, so org_id is the one way here to name an organisation, and it may
 * be left out.
 */
export const GetOrgBudgetsRequest = object({
  org_id: optional(string),
});
export interface GetOrgBudgetsRequest extends InputOf<typeof GetOrgBudgetsRequest> {}

/** The budgets of the organisation, with what is spent. */
export const budgetsGetOrg = endpoint({
  id: "getOrgBudgets",
  at: "GET /api/v1/budgeting/budgets/org",
  request: GetOrgBudgetsRequest,
  answers: answer(200, BudgetList),
});
