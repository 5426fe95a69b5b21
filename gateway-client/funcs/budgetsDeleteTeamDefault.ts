/*
 * Declares the DELETE call that removes the default budget for teams and answers with a
 * DeletedBudget. One team's own budget has a separate path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * No team id is taken, because the path ends at team-default; owner remains required.
 */
export const DeleteTeamDefaultBudgetRequest = object({
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteTeamDefaultBudgetRequest extends InputOf<typeof DeleteTeamDefaultBudgetRequest> {}

/** Deletes the organisation's default budget for each team. */
export const budgetsDeleteTeamDefault = endpoint({
  id: "deleteTeamDefaultBudget",
  at: "DELETE /api/v1/budgeting/budgets/team-default",
  request: DeleteTeamDefaultBudgetRequest,
  answers: answer(200, DeletedBudget),
});
