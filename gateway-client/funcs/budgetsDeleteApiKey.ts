/*
 * Declares the DELETE call that removes a budget from one API key and answers 200 with a
 * DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * Here owner is required although the path has no placeholder for it, so the key id alone does not
 * make a valid request.
 */
export const DeleteApiKeyBudgetRequest = object({
  apiKeyId: string,
  owner: BudgetOwner,
});
export interface DeleteApiKeyBudgetRequest extends InputOf<typeof DeleteApiKeyBudgetRequest> {}

/** Deletes an API key's budget. */
export const budgetsDeleteApiKey = endpoint({
  id: "deleteApiKeyBudget",
  at: "DELETE /api/v1/budgeting/budgets/apikey/{apiKeyId}",
  request: DeleteApiKeyBudgetRequest,
  answers: answer(200, DeletedBudget),
});
