import { type ReadonlySignal, signal } from "@preact/signals";
import type { BudgetSummary } from "../../shared/account/budget-summary.ts";
import type { Host } from "../host/bridge.ts";

/** What the account may spend. */
export interface Budget {
  /** Null: there is no budget, or nobody can tell. */
  readonly summary: ReadonlySignal<BudgetSummary | null>;
  read(): Promise<void>;
}

export function createBudget(host: Host): Budget {
  const summary = signal<BudgetSummary | null>(null);
  return {
    summary,
    async read() {
      summary.value = (await host.request("app/budgets/list")).summary;
    },
  };
}
