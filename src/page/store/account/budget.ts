import { type ReadonlySignal, signal } from "@preact/signals";
import type { BudgetSummary } from "../../../shared/account/budget-summary.ts";
import type { Host } from "../../host/bridge.ts";

/** The account's budget. */
export interface Budget {
  /** Null when there is no budget or it can't be read. */
  readonly summary: ReadonlySignal<BudgetSummary | null>;
  read(): Promise<void>;
}

export function createBudget(host: Host): Budget {
  const summary = signal<BudgetSummary | null>(null);
  const read = async () => {
    // After a failed read the old value stays. A sign-out is pushed.
    summary.value = (await host.request("app/budgets/list")).summary ?? summary.peek();
  };
  host.onPush((push) => {
    if (push.kind === "budgets-changed") summary.value = push.summary;
    // The ended run has cost something; the host asks the gateway at most once a minute.
    if (push.kind === "agent-event" && push.event.type === "done") void read().catch(console.error);
  });
  return { summary, read };
}
