/*
 * Declares the DELETE call that removes an organisation-level budget and answers 200 with a
 * DeletedBudget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetOwner, DeletedBudget } from "../models/operations/budgets.ts";

/**
 * The path is fixed and names no organisation; org_id is the optional field for that, while owner
 * must be given.
 */
export const DeleteOrgBudgetRequest = object({
  owner: BudgetOwner,
  org_id: optional(string),
});
export interface DeleteOrgBudgetRequest extends InputOf<typeof DeleteOrgBudgetRequest> {}

/** Deletes the organisation's budget. */
export const budgetsDeleteOrg = endpoint({
  id: "deleteOrgBudget",
  at: "DELETE /api/v1/budgeting/budgets/org",
  request: DeleteOrgBudgetRequest,
  answers: answer(200, DeletedBudget),
});
