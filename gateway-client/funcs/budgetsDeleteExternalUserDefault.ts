/*
 * Declares the DELETE call that removes the default budget for external users, as opposed to the
 * budget of one such user. The answer is a DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * There is no id, since the default belongs to no single user; owner is still required and org_id
 * is optional.
 */
export const DeleteExternalUserDefaultBudgetRequest = object({
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteExternalUserDefaultBudgetRequest
  extends InputOf<typeof DeleteExternalUserDefaultBudgetRequest> {}

/** Deletes the organisation's default budget for each external user. */
export const budgetsDeleteExternalUserDefault = endpoint({
  id: "deleteExternalUserDefaultBudget",
  at: "DELETE /api/v1/budgeting/budgets/external-user-default",
  request: DeleteExternalUserDefaultBudgetRequest,
  answers: answer(200, DeletedBudget),
});
