/*
 * Declares the GET call that reads the budgets of one API key, answered as a BudgetList because a
 * key can have several.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import { BudgetList } from "../models/operations/budgets.ts";

/**
 * The field name must stay equal to the {apiKeyId} placeholder in the path.
 */
export const GetApiKeyBudgetsRequest = object({
  apiKeyId: string,
});
export interface GetApiKeyBudgetsRequest extends InputOf<typeof GetApiKeyBudgetsRequest> {}

/** The budgets of an API key, with what is spent. */
export const budgetsGetApiKey = endpoint({
  id: "getApiKeyBudgets",
  at: "GET /api/v1/budgeting/budgets/apikey/{apiKeyId}",
  request: GetApiKeyBudgetsRequest,
  answers: answer(200, BudgetList),
});
