import { readBudgetSummary } from "../../host/account/budget-cache.ts";

export function budgetRequests() {
  return {
    "app/budgets/list": async () => ({ summary: await readBudgetSummary() }),
  };
}
