/*
 * Holds the wording of the usage page in Portuguese and English, as functions that are evaluated
 * when the page renders. Amounts, dates and percentages arrive as finished strings, so number
 * formatting is left to the caller.
 */
import { USAGE_WINDOW_DAYS } from "../../../shared/account/usage-statistics.ts";
import { text } from "../../language.ts";

/**
 * Keyed by any string, since a budget's scope is not a closed set here; budgetOf copes with one
 * that is missing.
 */
const SCOPES: Record<string, () => string> = {
  user: () => text("Seu", "Yours"),
  apikey: () => text("Da chave de API", "Of the API key"),
  team: () => text("Da equipe", "Of the team"),
  org: () => text("Da organização", "Of the organization"),
};

export const texts = {
  title: () => text("Uso e orçamento", "Usage and budget"),
  tryAgain: () => text("Tentar novamente", "Try again"),

  budgets: () => text("Orçamentos", "Budgets"),
  noBudgets: () => text("Sua conta não tem limite de gastos.", "Your account has no spending limit."),
  noAnswer: () =>
    text("Não foi possível falar com o serviço de orçamentos.", "Could not reach the budgeting service."),
  // Joins whose budget it is with how often it starts again: "user" and "monthly" give "Yours, per
  // month". A scope without an entry in SCOPES is shown as it came, so it doesn't break the page.
  budgetOf: (scope: string, period: "daily" | "weekly" | "monthly") => {
    const every = {
      daily: text("por dia", "per day"),
      weekly: text("por semana", "per week"),
      monthly: text("por mês", "per month"),
    }[period];
    return `${SCOPES[scope]?.() ?? scope}, ${every}`;
  },
  spent: (spent: string, limit: string) => text(`${spent} de ${limit}`, `${spent} of ${limit}`),
  blocked: (amounts: string) => text(`Bloqueado: ${amounts}`, `Blocked: ${amounts}`),
  warnsAt: (percent: string) => text(`aviso em ${percent}`, `warning at ${percent}`),
  nothingSpent: () => text("Ainda sem gastos.", "Nothing spent yet."),

  // The number comes from the shared constant, so the heading changes along with it.
  days: () => text(`Últimos ${USAGE_WINDOW_DAYS} dias`, `Last ${USAGE_WINDOW_DAYS} days`),
  needsAccount: () =>
    text(
      "O uso é contado por conta. Entre para ver o seu.",
      "Usage is counted per account. Sign in to see yours.",
    ),
  // The word is the same in both languages, so it doesn't go through text().
  tokens: () => "tokens",
  requests: () => text("pedidos ao modelo", "model requests"),
  cost: () => text("custo", "cost"),
  today: () => text("hoje", "today"),
  day: (date: string, tokens: string, requests: string) =>
    text(
      `${date} · ${tokens} tokens · ${requests} pedidos`,
      `${date} · ${tokens} tokens · ${requests} requests`,
    ),
  nothingUsed: () => text("Nenhum uso neste período.", "No usage in this period."),
  model: () => text("Modelo", "Model"),
  requestsColumn: () => text("Pedidos", "Requests"),
  // An empty currency makes the inner expression an empty string, which leaves no stray comma: ""
  // gives "Cost", "USD" gives "Cost, USD".
  costColumn: (currency: string) =>
    text(`Custo${currency && `, ${currency}`}`, `Cost${currency && `, ${currency}`}`),
};
