/*
 * Declares the PUT call that stores budget settings for one API key and answers with the resulting
 * Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import { Budget, BudgetSettings } from "../models/operations/budgets.ts";

/**
 * RequestBody is required and holds the settings; apiKeyId goes into the path, and there is no
 * org_id.
 */
export const SetApiKeyBudgetRequest = object({
  apiKeyId: string,
  RequestBody: BudgetSettings,
});
export interface SetApiKeyBudgetRequest extends InputOf<typeof SetApiKeyBudgetRequest> {}

/** Sets an API key's budget. */
export const budgetsSetApiKey = endpoint({
  id: "setApiKeyBudget",
  at: "PUT /api/v1/budgeting/budgets/apikey/{apiKeyId}",
  request: SetApiKeyBudgetRequest,
  answers: answer(200, Budget),
});
