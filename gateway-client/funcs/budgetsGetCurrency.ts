import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { Currency } from "../models/operations/budgets.ts";

/** The currency in which amounts are shown. */
export const budgetsGetCurrency = endpoint({
  id: "getCurrency",
  at: "GET /api/v1/budgeting/settings/currency",
  answers: answer(200, Currency),
});
