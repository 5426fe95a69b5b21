import { expect, test } from "vitest";
import { answerLimitIn } from "./refusals.ts";

test.each([
  ["400: max_tokens: 32000 > 8192, which is the maximum allowed number of output tokens", 8192],
  ["400: max_tokens is too large: 32000. This model supports at most 16384 completion tokens", 16384],
  ["400: Invalid max_tokens value, the valid range of max_tokens is [1, 8192]", 8192],
  ["400: This model's maximum context length is 8192 tokens", undefined],
])("%s", (refusal, limit) => expect(answerLimitIn(refusal, 32_000)).toBe(limit));
