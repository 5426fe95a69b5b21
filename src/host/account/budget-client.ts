import type {
  BudgetEntry,
  BudgetSpend,
  BudgetSummary,
  BudgetThreshold,
} from "../../shared/account/budget-summary.ts";
import { t } from "../../shared/language/ui-language.ts";
import { httpStatusMessage } from "../../shared/text/error-message.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../shared/text/json-values.ts";
import { authHeaders } from "../gateway/credential.ts";
import { type ConnectionSettings, endpointForSettings } from "../gateway/endpoint-rule.ts";
import type { GatewayCredential, GatewayEndpoint } from "../gateway/gateway-endpoint.ts";
import { missingCredential } from "../settings/credential-provider.ts";
import { getSettings } from "../settings/host-settings.ts";
import type { Fetch } from "./account-service.ts";

const TIMEOUT_MS = 30_000;
const CURRENCY_WINDOW_SECONDS = 3600;
const SCOPE_PRIORITY = ["user", "apikey", "team", "org"];

export type BudgetFailure =
  "credential" | "unreachable" | "unauthorized" | "server" | "invalid" | "timeout" | "aborted";

export class BudgetReadError extends Error {
  override readonly name = "BudgetReadError";
  readonly failure: BudgetFailure;

  constructor(failure: BudgetFailure, message: string) {
    super(message);
    this.failure = failure;
  }
}

export interface BudgetReadOptions {
  readSettings?: () => ConnectionSettings;
  fetch?: Fetch;
  now?: Date;
  signal?: AbortSignal;
  timeoutMs?: number;
}

/** The spending budgets of the credential in force. Fails with a `BudgetReadError`. */
export async function fetchBudgetSummary(options: BudgetReadOptions = {}): Promise<BudgetSummary> {
  const { now = new Date(), signal, timeoutMs = TIMEOUT_MS } = options;
  const { baseUrl, credential } = endpointInForce(options.readSettings ?? getSettings);
  const root = budgetingBaseUrl(baseUrl);
  const end = Math.max(1, Math.floor(now.getTime() / 1000));
  const start = Math.max(1, end - CURRENCY_WINDOW_SECONDS);

  const timeout = AbortSignal.timeout(timeoutMs);
  // Ends the request that is left over when the other one has failed.
  const settled = new AbortController();
  const ended = AbortSignal.any([timeout, settled.signal, ...(signal ? [signal] : [])]);
  const read = (path: string) =>
    readJson(`${root}/${path}`, credential, options.fetch ?? ((url, init) => fetch(url, init)), ended);
  try {
    const [budgets, currency] = await Promise.all([
      read("budgets"),
      read(`usage/costs?start_time=${start}&end_time=${end}`).then(
        (costs) => asString(asRecord(costs)?.currency),
        () => null,
      ),
    ]);
    const rows = asRecord(budgets);
    const entries = parseBudgets(rows);
    if (!rows || (entries.length === 0 && asArray(rows.data)?.length)) throw invalidAnswer();
    return summarizeBudgets(entries, currency ?? undefined);
  } catch (error) {
    if (timeout.aborted) {
      throw new BudgetReadError(
        "timeout",
        t("Tempo limite excedido ao consultar os orçamentos.", "Timed out while reading budgets."),
      );
    }
    if (error instanceof BudgetReadError && !signal?.aborted) throw error;
    throw new BudgetReadError("aborted", unreachableText());
  } finally {
    settled.abort();
  }
}

function endpointInForce(readSettings: () => ConnectionSettings) {
  let endpoint: GatewayEndpoint | null = null;
  try {
    endpoint = endpointForSettings(readSettings());
  } catch {
    // Settings that can't be read hold no credential.
  }
  if (!endpoint?.credential) throw new BudgetReadError("credential", missingCredential().guidance);
  return { baseUrl: endpoint.baseUrl, credential: endpoint.credential };
}

async function readJson(
  url: string,
  credential: GatewayCredential,
  send: Fetch,
  signal: AbortSignal,
): Promise<unknown> {
  const headers = authHeaders(credential, { accept: "application/json" });
  const response = await send(url, { headers, signal }).catch(() => {
    throw new BudgetReadError("unreachable", unreachableText());
  });
  const { status } = response;
  if (!response.ok) {
    await response.body?.cancel();
    throw new BudgetReadError(
      status === 401 || status === 403 ? "unauthorized" : "server",
      httpStatusMessage(status),
    );
  }
  return response.json().catch(() => {
    throw invalidAnswer();
  });
}

const unreachableText = () =>
  t("Não foi possível falar com o serviço de orçamentos.", "Could not reach the budgeting service.");

const invalidAnswer = () =>
  new BudgetReadError("invalid", t("Resposta de orçamento inválida.", "Invalid budget response."));

/** The budgeting service stands beside the model service of the same gateway. */
export function budgetingBaseUrl(baseUrl: string): string {
  const trimmed = baseUrl.trim().replace(/\/+$/, "");
  return trimmed.endsWith("/llm")
    ? trimmed.replace(/llm$/, "budgeting")
    : `${new URL(trimmed).origin}/api/v1/budgeting`;
}

/** The readable budgets of an answer, in its order. */
export function parseBudgets(payload: unknown): BudgetEntry[] {
  return (asArray(asRecord(payload)?.data) ?? []).flatMap((value) => {
    const row = asRecord(value);
    const id = asString(row?.id);
    const scope = asString(row?.scope);
    const limit = asNumber(row?.limit);
    const period = row?.period;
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
    return percent !== null && (action === "alert" || action === "block") ? [{ pct: percent, action }] : [];
  });
}

function parseSpend(value: unknown, budgetLimit: number): BudgetSpend | null {
  const spend = asRecord(value);
  const costSpent = asNumber(spend?.cost_spent);
  if (!spend || costSpent === null) return null;
  const limit = asNumber(spend.limit) ?? budgetLimit;
  const computed = limit > 0 ? Math.round((costSpent / limit) * 100) : 0;
  return {
    window: str(spend.window),
    costSpent,
    limit,
    pct: asNumber(spend.pct) ?? computed,
    status: spend.status === "blocked" ? "blocked" : "ok",
  };
}

/** Puts first on the meter what blocks, then what is spent most, then what is closest to the person. */
export function summarizeBudgets(budgets: BudgetEntry[], currency?: string): BudgetSummary {
  const spent = budgets.flatMap((budget) => (budget.spend ? [{ budget, spend: budget.spend }] : []));
  const blocked = spent.filter(({ spend }) => spend.status === "blocked");
  const [first] = (blocked.length > 0 ? blocked : spent).sort(
    (a, b) => b.spend.pct - a.spend.pct || scopeRank(a.budget.scope) - scopeRank(b.budget.scope),
  );
  return { budgets, ...(currency && { currency }), primary: first?.budget ?? null };
}

function scopeRank(scope: string): number {
  const rank = SCOPE_PRIORITY.indexOf(scope);
  return rank < 0 ? SCOPE_PRIORITY.length : rank;
}
