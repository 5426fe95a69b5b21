/*
 * Declares the DELETE call that removes the budget of one user and answers 200 with a
 * DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * The id fills the last path segment, so "u1" gives budgets/user/u1; owner is required but stands
 * outside the path.
 */
export const DeleteUserBudgetRequest = object({
  id: string,
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteUserBudgetRequest extends InputOf<typeof DeleteUserBudgetRequest> {}

/** Deletes a user's budget. */
export const budgetsDeleteUser = endpoint({
  id: "deleteUserBudget",
  at: "DELETE /api/v1/budgeting/budgets/user/{id}",
  request: DeleteUserBudgetRequest,
  answers: answer(200, DeletedBudget),
});
