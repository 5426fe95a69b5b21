/*
 * Provides invented budgets, daily usage and costs as fixed answers to the three requests that the
 * usage page makes, and an event that opens the settings on that page. The figures are computed
 * without chance or the clock, so they are the same on each run.
 */
import type { BudgetEntry } from "../../../shared/account/budget-summary.ts";
import type { UsageDay } from "../../../shared/account/usage-statistics.ts";
import { record, shellAfter } from "../../host/recording.ts";

/**
 * The amount spent follows from the percentage: 62 % of 50 is 31. From 100 % on the budget counts
 * as blocked.
 */
const budget = (scope: string, pct: number, limit: number): BudgetEntry => ({
  id: scope,
  scope,
  scopeId: scope,
  period: scope === "team" ? "weekly" : "monthly",
  limit,
  thresholds: [{ pct: 80, action: "alert" }],
  spend: { window: "", costSpent: (limit * pct) / 100, limit, pct, status: pct >= 100 ? "blocked" : "ok" },
});

/**
 * Thirty days in a row: index 0 is 12 February, 16 is the 28th, 17 is 1 March and 29 is 13 March.
 */
const days = Array.from({ length: 30 }, (_, index): UsageDay => {
  // Five of seven days are busy and vary, the other two stay at 8000: index 1 gives 437,000, and
  // index 7 wraps round to 359,000.
  const tokens = index % 7 < 5 ? 300_000 + ((index * 137_000) % 900_000) : 8000;
  const [main, other] = [Math.round(tokens * 0.8), Math.round(tokens * 0.2)];
  return {
    date: `2026-0${index < 17 ? 2 : 3}-${String(index < 17 ? index + 12 : index - 16).padStart(2, "0")}`,
    inputTokens: tokens * 0.9,
    outputTokens: tokens * 0.1,
    cachedTokens: 0,
    reasoningTokens: 0,
    requests: Math.round(tokens / 3000),
    perModel: [
      { model: "sonda-3-grande", tokens: main, requests: Math.round(main / 3000) },
      { model: "sonda-3-leve", tokens: other, requests: Math.round(other / 3000) },
    ],
  };
});

const [own, team] = [budget("user", 62, 50), budget("team", 100, 120)];

/**
 * The costs of the two models add up to the total, 31.86 + 2.04 = 33.90.
 */
export const usage = record({
  answers: {
    "budgets/get": { summary: { budgets: [own, team], currency: "USD", primary: own } },
    "app/stats/daily": { days },
    "app/stats/costs": {
      costs: {
        totalCost: 33.9,
        currency: "USD",
        perModel: [
          { model: "sonda-3-grande", cost: 31.86 },
          { model: "sonda-3-leve", cost: 2.04 },
        ],
      },
    },
  },
  later: [shellAfter(0, { kind: "intent", intent: { kind: "tab", tab: "settings", page: "usage" } })],
});
