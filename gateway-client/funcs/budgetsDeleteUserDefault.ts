/*
 * Declares the DELETE call that removes the default budget for users and answers with a
 * DeletedBudget. One user's own budget has a separate path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * No user id is taken, because the path ends at user-default; owner remains required.
 */
export const DeleteUserDefaultBudgetRequest = object({
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteUserDefaultBudgetRequest extends InputOf<typeof DeleteUserDefaultBudgetRequest> {}

/** Deletes the organisation's default budget for each user. */
export const budgetsDeleteUserDefault = endpoint({
  id: "deleteUserDefaultBudget",
  at: "DELETE /api/v1/budgeting/budgets/user-default",
  request: DeleteUserDefaultBudgetRequest,
  answers: answer(200, DeletedBudget),
});
