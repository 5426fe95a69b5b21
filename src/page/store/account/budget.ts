import { type ReadonlySignal, signal } from "@preact/signals";
import type { BudgetSummary } from "../../../shared/account/budget-summary.ts";
import type { Host } from "../../host/bridge.ts";

/** What the account may spend. */
export interface Budget {
  /** Null: there is no budget, or nobody can tell. */
  readonly summary: ReadonlySignal<BudgetSummary | null>;
  read(): Promise<void>;
}

export function createBudget(host: Host): Budget {
  const summary = signal<BudgetSummary | null>(null);
  const read = async () => {
    // A failed reading leaves what was known. That an account has left is pushed.
    summary.value = (await host.request("app/budgets/list")).summary ?? summary.peek();
  };
  host.onPush((push) => {
    if (push.kind === "budgets-changed") summary.value = push.summary;
    // A run has spent something; the host asks once a minute at most.
    if (push.kind === "agent-event" && push.event.type === "done") void read().catch(console.error);
  });
  return { summary, read };
}
