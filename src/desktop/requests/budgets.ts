/*
 * Answers the budget request with whatever readBudgetSummary resolves to, under the key summary; a
 * rejection passes through.
 */
import { readBudgetSummary } from "../../host/account/budget-cache.ts";
import type { Requests } from "../../shared/protocol/requests.ts";

export function budgetRequests() {
  return {
    "app/budgets/list": async () => ({ summary: await readBudgetSummary() }),
  } satisfies Requests;
}
