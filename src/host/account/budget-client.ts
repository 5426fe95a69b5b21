/*
 * Reads the budgets of a gateway credential and picks the one for the meter. `fetchBudgetSummary`
 * asks for the budgets and the currency at the same time under one time limit; the budgets are
 * required, the currency is not. The answer goes through `parseBudgets`, which drops rows it can't
 * read, and then `summarizeBudgets`, which ranks the rest. Failures are thrown to the caller; the
 * cache logs them and answers null.
 */
import type {
  BudgetEntry,
  BudgetSpend,
  BudgetSummary,
  BudgetThreshold,
} from "../../shared/account/budget-summary.ts";
import { t } from "../../shared/language/ui-language.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../shared/text/json-values.ts";
import { readGateway } from "../gateway/ask-gateway.ts";
import type { GatewayEndpoint } from "../gateway/gateway-endpoint.ts";
import { timeLimit } from "../waiting/time-limit.ts";

const TIMEOUT_MS = 30_000;
/**
 * The costs are read just for their currency, so a short span is enough.
 */
const CURRENCY_WINDOW_SECONDS = 3600;
/** A gateway can name any number, and the window stands still until all are drawn. */
const MOST_BUDGETS = 500;
/**
 * From closest to the person to farthest; the position is the rank that breaks ties.
 */
const SCOPE_PRIORITY = ["user", "apikey", "team", "org"];

/** The budgets for the endpoint's credential. */
export async function fetchBudgetSummary(
  endpoint: GatewayEndpoint,
  timeoutMs = TIMEOUT_MS,
): Promise<BudgetSummary> {
  const root = budgetingBaseUrl(endpoint.baseUrl);
  const end = Math.floor(Date.now() / 1000);
  const start = end - CURRENCY_WINDOW_SECONDS;
  // When one of the two requests fails, this ends the other.
  const settled = new AbortController();
  const signal = timeLimit(timeoutMs, settled.signal);
  const read = (path: string) => readGateway(endpoint, `${root}/${path}`, { signal, sparesCredential: true });
  try {
    // The currency request handles its own failure and becomes null, so only the budgets can make
    // this fail. If they do, the abort in `finally` stops a currency request that is still
    // running.
    const [budgets, currency] = await Promise.all([
      read("budgets"),
      read(`usage/costs?start_time=${start}&end_time=${end}`).then(
        (costs) => asString(costs.currency),
        () => null,
      ),
    ]);
    const entries = parseBudgets(budgets);
    // An empty list is a valid answer, but a list with rows of which none is readable is an error.
    // One readable row is enough to pass.
    if (entries.length === 0 && asArray(budgets.data)?.length) {
      throw new Error(t("Resposta de orçamento inválida.", "Invalid budget response."));
    }
    return summarizeBudgets(entries, currency ?? undefined);
  } finally {
    settled.abort();
  }
}

/** The address of the budgeting service, which is beside the model service of the same gateway. */
export function budgetingBaseUrl(baseUrl: string): string {
  // Trailing slashes must go first, or "/llm//" would miss the `endsWith` test below.
  const trimmed = baseUrl.trim().replace(/\/+$/, "");
  // An "/llm" address keeps whatever path comes before it. Any other keeps only its origin, and
  // one that can't be parsed as a URL throws.
  return trimmed.endsWith("/llm")
    ? trimmed.replace(/llm$/, "budgeting")
    : `${new URL(trimmed).origin}/api/v1/budgeting`;
}

/** The valid budgets in an answer. */
export function parseBudgets(payload: unknown): BudgetEntry[] {
  return (asArray(asRecord(payload)?.data) ?? []).flatMap((value) => {
    const row = asRecord(value);
    const id = asString(row?.id);
    const scope = asString(row?.scope);
    const limit = asNumber(row?.limit);
    const period = row?.period;
    // These four fields are required; an unfamiliar scope is accepted and merely ranks last.
    if (!row || id === null || scope === null || limit === null || !isPeriod(period)) return [];
    const thresholds = parseThresholds(row.thresholds);
    return [
      {
        id,
        scope,
        scopeId: str(row.scope_id),
        period,
        limit,
        thresholds,
        spend: parseSpend(row.spend, limit),
      },
    ];
  });
}

const isPeriod = (value: unknown): value is BudgetEntry["period"] =>
  value === "daily" || value === "weekly" || value === "monthly";

function parseThresholds(value: unknown): BudgetThreshold[] {
  return (asArray(value) ?? []).flatMap((element) => {
    const { pct, action } = asRecord(element) ?? {};
    const percent = asNumber(pct);
    // An unknown action drops this threshold only, not its budget.
    return percent !== null && (action === "alert" || action === "block") ? [{ pct: percent, action }] : [];
  });
}

function parseSpend(value: unknown, budgetLimit: number): BudgetSpend | null {
  const spend = asRecord(value);
  const costSpent = asNumber(spend?.cost_spent);
  // Without an amount spent the budget is still listed, but it can't become the primary one.
  if (!spend || costSpent === null) return null;
  const limit = asNumber(spend.limit) ?? budgetLimit;
  // Used only when the server gives no percentage: 12.5 of 50 gives 25. A limit of 0 gives 0
  // instead of a division by zero.
  const computed = limit > 0 ? Math.round((costSpent / limit) * 100) : 0;
  return {
    window: str(spend.window),
    costSpent,
    limit,
    pct: asNumber(spend.pct) ?? computed,
    status: spend.status === "blocked" ? "blocked" : "ok",
  };
}

/** Chooses the budget for the meter: a blocking one, else the most used one, else the one closest to the person. */
export function summarizeBudgets(budgets: BudgetEntry[], currency?: string): BudgetSummary {
  // Builds a new array, so the sort below leaves the order of `budgets` unchanged.
  const spent = budgets.flatMap((budget) => (budget.spend ? [{ budget, spend: budget.spend }] : []));
  const blocked = spent.filter(({ spend }) => spend.status === "blocked");
  // Equal percentages subtract to 0, which lets the scope decide. With nothing spent, `first` is
  // undefined and `primary` becomes null.
  const [first] = (blocked.length > 0 ? blocked : spent).sort(
    (a, b) => b.spend.pct - a.spend.pct || scopeRank(a.budget.scope) - scopeRank(b.budget.scope),
  );
  // The primary budget is chosen before the list is cut, so it may come from beyond the cut.
  return {
    budgets: budgets.slice(0, MOST_BUDGETS),
    ...(currency && { currency }),
    primary: first?.budget ?? null,
  };
}

function scopeRank(scope: string): number {
  // `indexOf` gives -1 for an unlisted scope, which would sort it first; it becomes 4 instead,
  // after "org" at 3.
  const rank = SCOPE_PRIORITY.indexOf(scope);
  return rank < 0 ? SCOPE_PRIORITY.length : rank;
}
