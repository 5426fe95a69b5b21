/*
 * Pins down how the wording of refusals and errors is understood. The tables give one message at a
 * time to a function of refusals.ts and compare the number or boolean it finds, with the message
 * as the test's name. The later tests check what event-stream.ts makes of error objects, response
 * bodies and a real answer from a local server. The tests share no state, so each can run alone.
 */
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { errorText, failureIn, postForEvents } from "./event-stream.ts";
import { answerLimitIn, contextSizeIn, exceedsMinute, isTooLong, picturesIn } from "./refusals.ts";

// Only numbers from 1000 up to just below the 32000 asked for count, which rules out the status
// 400 and the repeated request. In the fourth row the date in the model's name is skipped because
// of its hyphens, and "1,024" is read as 1024. The last row never names `max_tokens`, so its 8192
// is not taken for an answer's limit.
test.each([
  ["400: max_tokens: 32000 > 8192, which is the maximum allowed number of output tokens", 8192],
  ["400: max_tokens is too large: 32000. This model supports at most 16384 completion tokens", 16384],
  ["400: Invalid max_tokens value, the valid range of max_tokens is [1, 8192]", 8192],
  ["400: max_tokens is too large for large-2025-01-31: 32,000. It supports at most 1,024", 1024],
  ["400: This model's maximum context length is 8192 tokens", undefined],
])("%s", (refusal, limit) => expect(answerLimitIn(refusal, 32_000)).toBe(limit));

// The size is what follows the comparison or the limit's name, not the largest number: 33962,
// 210000 and 291351 are what was asked for. The last two rows must give nothing: the first is
// about the answer's length, and 2013 lies below the smallest size that is believed, 4000.
test.each([
  ["This model's maximum context length is 32,768 tokens. However, you requested 33962 tokens", 32_768],
  ["the request exceeds the available context size (4096 tokens), try increasing it", 4096],
  ["prompt is too long: 210000 tokens > 200000 maximum", 200_000],
  ["input length and `max_tokens` exceed context limit: 190000 + 32000 > 200000", 200_000],
  ["The input token count (1200000) exceeds the maximum number of tokens allowed (1048576).", 1_048_576],
  ["Request too large for m on tokens per minute (TPM): Limit 6000, Requested 9000", 6000],
  ["Your request exceeded model token limit: 262144 (requested: 291351)", 262_144],
  ["max_tokens: 32000 > 8192, which is the maximum allowed number of output tokens", undefined],
  ["invalid params, context window exceeds limit (2013)", undefined],
])("%s", (refusal, size) => expect(contextSizeIn(refusal)).toBe(size));

// The request is estimated at 34000 tokens and counts as too long above three quarters of the
// limit: 22500 for a limit of 30000, but 337500 for 450000. A limit on output tokens doesn't match
// at all.
test.each([
  ["This request would exceed your rate limit of 30,000 input tokens per minute.", true],
  ["Rate limit reached on tokens per min (TPM): Limit 30000, Used 9000, Requested 34000.", true],
  ["This request would exceed your rate limit of 8,000 output tokens per minute.", false],
  ["This request would exceed your rate limit of 450,000 input tokens per minute.", false],
  ["Too many requests", false],
])("%s", (refusal, isTooLong) => expect(exceedsMinute(refusal, 34_000)).toBe(isTooLong));

// The last two rows guard against too broad a match. "length of 9" has no word for a bound beside
// it, and "string too long" is turned down before the general "too long" is tried.
test.each([
  ["Your request exceeded model token limit: 262144 (requested: 291351)", true],
  ["This model's maximum prompt length is 131072 but the request contains 537812 tokens.", true],
  ["Range of input length should be [1, 30720]", true],
  ["too many tokens: total number of tokens in the prompt cannot exceed 4081", true],
  ["`inputs` tokens + `max_new_tokens` must be <= 32769. Given: 39000 `inputs` tokens", true],
  ["Please reduce the length of the messages or completion.", true],
  ["The decoder prompt (length 40230) is longer than the maximum model length of 32768.", true],
  ["Input validation error: `inputs` must have less than 32000 tokens. Given: 40000", true],
  ["Input is too long for requested model.", true],
  ["Tool call id was call_1 but must be a-z, A-Z, 0-9, with a length of 9.", false],
  ["Invalid 'tools[8].function.description': string too long. Expected maximum length 1024", false],
])("%s", (refusal, expected) => expect(isTooLong(refusal)).toBe(expected));

// With 20 pictures sent, the smallest number between 0 and 20 wins, so 8 is taken rather than 14,
// and 400 is ignored. If none is told, half of those sent is tried, here 10. The last row is about
// a picture's size, not their number.
test.each([
  ["400: At most 5 image(s) may be provided in one prompt.", 5],
  ["400: Too many images provided. This model supports up to 5 images", 5],
  ["400: Too many images in request: 14. Maximum allowed: 8", 8],
  ["400: Too many images.", 10],
  ["400: image exceeds 5 MB maximum: 6000000 bytes > 5242880 bytes", undefined],
])("%s", (refusal, most) => expect(picturesIn(refusal, 20)).toBe(most));

test("a conversation that is too long is no passing fault of the server", () => {
  // Type and code alone would point to a fault of the server; the message has to outweigh them.
  const error = { message: "Context size has been exceeded.", type: "server_error", code: 500 };
  expect(failureIn({ error })).toMatchObject({ passes: undefined, refused: "conversation" });
});

test("an account without credit is no passing fault of the server", () => {
  const error = { code: "insufficient_quota", message: "You exceeded your current quota." };
  // The error lies inside `response` here and at the top level in the other tests, so both places
  // must be searched.
  expect(failureIn({ response: { error } }).passes).toBeUndefined();
});

test("an error in a list is told in its own words", () => {
  const error = { code: 400, message: "API key not valid.", status: "INVALID_ARGUMENT" };
  expect(errorText(JSON.stringify([{ error }]))).toBe("API key not valid.");
});

test("of a web page only its title is told", () => {
  // Title and heading have the same words, so the exact comparison also fails if the heading is
  // added to the title.
  const page = "<html><head><title>404 Not Found</title></head><body><h1>404 Not Found</h1></body></html>";
  expect(errorText(page)).toBe("404 Not Found");
});

test("a wrong address is named, but not the one that holds the workbench's key", async () => {
  const server = createServer((_, response) => response.writeHead(409).end("conflict"));
  // Registered before anything can fail, so the server is closed even after a failed expectation.
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose a free one, which is known only after "listening".
  await once(server.listen(0, "127.0.0.1"), "listening");
  const origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const ask = (path: string) => postForEvents(origin + path, {}, {}, new AbortController().signal).next();
  await expect(ask("/v2/responses")).rejects.toThrow(`409: conflict (${origin}/v2/responses)`);
  // The `$` proves that no address follows the message. A string, as in the line above, would
  // match anywhere in it.
  await expect(ask(`/${randomUUID()}/responses`)).rejects.toThrow(/409: conflict$/);
});

test("a call that its server can't read is no fault of the conversation", () => {
  const error = { message: "Failed.", type: "invalid_request_error", code: "tool_use_failed" };
  expect(failureIn({ error })).toMatchObject({ passes: {}, refused: "request" });
});

test("a router's error names the reason of the server behind it", () => {
  // The inner error is JSON within a string of the outer JSON, so it has to be parsed a second
  // time.
  const raw = JSON.stringify({ error: { message: "max_tokens: 32000 > 8192" } });
  const error = { message: "Provider returned error", code: 400, metadata: { raw } };
  expect(errorText(JSON.stringify({ error }))).toBe("Provider returned error: max_tokens: 32000 > 8192");
});
