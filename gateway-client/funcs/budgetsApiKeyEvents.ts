/*
 * Declares the GET call that reads budget events for one API key, answered as a BudgetEventList.
 * It lists no error schemas of its own.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import { BudgetEventList } from "../models/operations/budgets.ts";

/**
 * The key id alone picks the budgets; this request takes no org_id.
 */
export const ListApiKeyBudgetEventsRequest = object({
  apiKeyId: string,
});
export interface ListApiKeyBudgetEventsRequest extends InputOf<typeof ListApiKeyBudgetEventsRequest> {}

/** The recent alerts and blocks of an API key's budgets. */
export const budgetsApiKeyEvents = endpoint({
  id: "listApiKeyBudgetEvents",
  at: "GET /api/v1/budgeting/budgets/apikey/{apiKeyId}/events",
  request: ListApiKeyBudgetEventsRequest,
  answers: answer(200, BudgetEventList),
});
