/*
 * Declares the PUT call that stores the default budget for teams. It answers with a DefaultBudget,
 * where the call for one team gives a Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { BudgetSettings, DefaultBudget } from "../models/operations/budgets.ts";

/**
 * No team id is taken; RequestBody is the one required field.
 */
export const SetTeamDefaultBudgetRequest = object({
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetTeamDefaultBudgetRequest extends InputOf<typeof SetTeamDefaultBudgetRequest> {}

/** Sets the default budget for each team of the organisation. */
export const budgetsSetTeamDefault = endpoint({
  id: "setTeamDefaultBudget",
  at: "PUT /api/v1/budgeting/budgets/team-default",
  request: SetTeamDefaultBudgetRequest,
  answers: answer(200, DefaultBudget),
});
