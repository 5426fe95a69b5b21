import type { TokenUsage } from "../../shared/models/token-usage.ts";
import { asNumber, asRecord, type JsonRecord, str } from "../../shared/text/json-values.ts";

const DEFAULT_CONTEXT_LIMIT = 128_000;

/** By the beginning of the model's id. A longer beginning comes before a shorter one that it includes. */
const CONTEXT_LIMITS: readonly [prefix: string, tokens: number][] = [
  ["openai:gpt-5", 272_000],
  ["openai:gpt-4.1", 1_047_576],
  ["openai:gpt-4o", 128_000],
  ["quarnel:", 128_000],
];

export function contextLimit(modelId: string): number {
  const id = modelId.trim().toLowerCase();
  return CONTEXT_LIMITS.find(([prefix]) => id.startsWith(prefix))?.[1] ?? DEFAULT_CONTEXT_LIMIT;
}

/** The usage in a message of the cloud harness, or null when it has none. */
export function readUsage(message: JsonRecord, modelId: string, contextWindow?: number): TokenUsage | null {
  const tokens = asRecord(message.tokens);
  if (!tokens) return null;
  const cache = asRecord(tokens.cache);
  const inputTokens = sum(tokens.input, cache?.read, cache?.write);
  const outputTokens = sum(tokens.output, tokens.reasoning);
  return usageOf(inputTokens, outputTokens, contextWindow ?? contextLimit(modelId));
}

/** The usage, or null when both counts are 0. */
export function usageOf(inputTokens: number, outputTokens: number, limit: number): TokenUsage | null {
  return inputTokens <= 0 && outputTokens <= 0 ? null : { inputTokens, outputTokens, contextLimit: limit };
}

/** The sum of all values that are numbers. */
export const sum = (...counts: unknown[]) =>
  counts.reduce<number>((total, count) => total + (asNumber(count) ?? 0), 0);

/** The model named in a cloud message; "managed" is no model. */
export function messageModelId(message: JsonRecord, fallback: string): string {
  const id = str(message.modelID).trim();
  return id === "" || id.toLowerCase() === "managed" ? fallback : id;
}

/** Adds the usage of a session's subagents to its total, if that is known. */
export function withSubagentUsage(usage: TokenUsage, childTotalTokens: number): TokenUsage {
  if (usage.totalTokens === undefined) return { ...usage };
  return { ...usage, totalTokens: usage.totalTokens + Math.max(0, childTotalTokens) };
}
