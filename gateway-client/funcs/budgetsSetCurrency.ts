import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import { Currency } from "../models/operations/budgets.ts";

/** Sets the currency in which amounts are shown; it converts none. */
export const budgetsSetCurrency = endpoint({
  id: "setCurrency",
  at: "PUT /api/v1/budgeting/settings/currency",
  request: Currency,
  body: WHOLE_REQUEST,
  answers: answer(200, Currency),
});
