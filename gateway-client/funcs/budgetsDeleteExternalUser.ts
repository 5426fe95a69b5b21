/*
 * Declares the DELETE call that removes the budget of one external user, named by id in the path,
 * and answers with a DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * Both id and owner are required; org_id may be left out, and neither it nor owner appears in the
 * path.
 */
export const DeleteExternalUserBudgetRequest = object({
  id: string,
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteExternalUserBudgetRequest extends InputOf<typeof DeleteExternalUserBudgetRequest> {}

/** Deletes an external user's budget. */
export const budgetsDeleteExternalUser = endpoint({
  id: "deleteExternalUserBudget",
  at: "DELETE /api/v1/budgeting/budgets/external-user/{id}",
  request: DeleteExternalUserBudgetRequest,
  answers: answer(200, DeletedBudget),
});
