/*
 * Declares the DELETE call that removes the budget of one team and answers 200 with a
 * DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * The team goes in as id, matching the {id} placeholder, not as teamId; owner is required beside
 * it.
 */
export const DeleteTeamBudgetRequest = object({
  id: string,
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteTeamBudgetRequest extends InputOf<typeof DeleteTeamBudgetRequest> {}

/** Deletes a team's budget. */
export const budgetsDeleteTeam = endpoint({
  id: "deleteTeamBudget",
  at: "DELETE /api/v1/budgeting/budgets/team/{id}",
  request: DeleteTeamBudgetRequest,
  answers: answer(200, DeletedBudget),
});
