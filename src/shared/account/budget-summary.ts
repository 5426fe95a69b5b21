export interface BudgetThreshold {
  pct: number;
  action: "alert" | "block";
}

export interface BudgetSpend {
  window: string;
  costSpent: number;
  limit: number;
  pct: number;
  status: "ok" | "blocked";
}

export interface BudgetEntry {
  id: string;
  /** "user", "apikey", "team", "org", or one that this version does not know. */
  scope: string;
  scopeId: string;
  period: "daily" | "weekly" | "monthly";
  limit: number;
  thresholds: BudgetThreshold[];
  spend: BudgetSpend | null;
}

export interface BudgetSummary {
  budgets: BudgetEntry[];
  currency?: string;
  /** The budget that the spend meter shows. */
  primary: BudgetEntry | null;
}
