import type { Method } from "../protocol/method.ts";
import type { BudgetSummary } from "./budget-summary.ts";
import type { UsageCosts, UsageDay } from "./usage-statistics.ts";

/** What the person's account has used, and what it may use. */
export interface UsageMethods {
  "app/budgets/list": Method<undefined, { summary: BudgetSummary | null }>;
  /** With `force` they are read anew, and the other windows are told. */
  "budgets/get": Method<{ force: boolean }, { summary: BudgetSummary | null }>;
  "app/stats/daily": Method<undefined, { days: UsageDay[] } | { error: string }>;
  "app/stats/costs": Method<undefined, { costs: UsageCosts | null }>;
}
