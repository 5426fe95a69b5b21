/** How many days the usage view looks back. */
export const USAGE_WINDOW_DAYS = 30;

export interface UsageDay {
  /** The local date, as in "2024-03-09". */
  date: string;
  inputTokens: number;
  outputTokens: number;
  cachedTokens: number;
  reasoningTokens: number;
  requests: number;
  /** Most tokens first. */
  perModel: { model: string; tokens: number; requests: number }[];
}

export interface UsageCosts {
  totalCost: number;
  currency: string | null;
  /** Highest cost first. */
  perModel: { model: string; cost: number }[];
}
