import type { TokenUsage } from "../../shared/models/token-usage.ts";
import { asNumber, asRecord, type JsonRecord, str } from "../../shared/text/json-values.ts";

const DEFAULT_CONTEXT_LIMIT = 128_000;

/** By the beginning of the model's id; a longer one comes before a shorter one that it begins with. */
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

/** The usage of one message of the cloud harness, or null when it tells none. */
export function readUsage(message: JsonRecord, modelId: string, contextWindow?: number): TokenUsage | null {
  const tokens = asRecord(message.tokens);
  if (!tokens) return null;
  const cache = asRecord(tokens.cache);
  const inputTokens = sum(tokens.input, cache?.read, cache?.write);
  const outputTokens = sum(tokens.output, tokens.reasoning);
  return usageOf(inputTokens, outputTokens, contextWindow ?? contextLimit(modelId));
}

/** Null when nothing was counted. */
export function usageOf(inputTokens: number, outputTokens: number, limit: number): TokenUsage | null {
  return inputTokens <= 0 && outputTokens <= 0 ? null : { inputTokens, outputTokens, contextLimit: limit };
}

/** What is no number counts 0. */
export const sum = (...counts: unknown[]) =>
  counts.reduce<number>((total, count) => total + (asNumber(count) ?? 0), 0);

/** The model that a cloud message reports; "managed" names none. */
export function messageModelId(message: JsonRecord, fallback: string): string {
  const id = str(message.modelID).trim();
  return id === "" || id.toLowerCase() === "managed" ? fallback : id;
}

/** Adds what a session's subagents used to its running total, when there is one. */
export function withSubagentUsage(usage: TokenUsage, childTotalTokens: number): TokenUsage {
  if (usage.totalTokens === undefined) return { ...usage };
  return { ...usage, totalTokens: usage.totalTokens + Math.max(0, childTotalTokens) };
}
