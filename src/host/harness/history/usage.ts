import type { TokenUsage } from "../../../shared/models/token-usage.ts";
import { asRecord, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { contextLimit, sum, usageOf } from "../../models/token-usage.ts";

/** The usage of one message of the assistant, or null when it has none. */
export function readMessageUsage(
  message: JsonRecord,
  fallbackModel: string,
  contextWindow?: number,
): TokenUsage | null {
  const usage = asRecord(message.usage);
  if (!usage) return null;
  const limit = contextWindow ?? contextLimit(asString(message.model) ?? fallbackModel);
  return usageOf(sum(usage.input, usage.cacheRead, usage.cacheWrite), sum(usage.output), limit);
}

/** The last usage in a history, with the total of all. */
export function replayUsage(
  messages: readonly unknown[],
  fallbackModel: string,
  contextWindow?: number,
): TokenUsage | undefined {
  let last: TokenUsage | undefined;
  let totalTokens = 0;
  for (const message of messages.map(asRecord)) {
    const usage = message?.role === "assistant" && readMessageUsage(message, fallbackModel, contextWindow);
    if (!usage) continue;
    totalTokens += usage.inputTokens + usage.outputTokens;
    last = { ...usage, totalTokens };
  }
  return last;
}
