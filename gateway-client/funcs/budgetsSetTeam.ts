/*
 * Declares the PUT call that stores budget settings for one team and answers with a Budget.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { Budget, BudgetSettings } from "../models/operations/budgets.ts";

/**
 * The id fills the path and RequestBody carries the settings; both are required, while org_id is
 * optional.
 */
export const SetTeamBudgetRequest = object({
  id: string,
  org_id: optional(string),
  RequestBody: BudgetSettings,
});
export interface SetTeamBudgetRequest extends InputOf<typeof SetTeamBudgetRequest> {}

/** Sets a team's budget. */
export const budgetsSetTeam = endpoint({
  id: "setTeamBudget",
  at: "PUT /api/v1/budgeting/budgets/team/{id}",
  request: SetTeamBudgetRequest,
  answers: answer(200, Budget),
});
