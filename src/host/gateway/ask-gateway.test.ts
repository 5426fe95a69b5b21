/*
 * Runs `readGateway` against a gateway started anew for each test, which `play` tells how to
 * misbehave on one route. The checks look at the error that reaches the caller: its kind, whether
 * it may be retried, and its English wording.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { type Gateway, startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { readGateway } from "./ask-gateway.ts";
import { apiKeyCredential } from "./credential.ts";
import { endpointMessage } from "./gateway-error.ts";

let gateway: Gateway;
beforeEach(async () => {
  setLanguage("en");
  gateway = await startGateway();
});
afterEach(() => gateway.close());

const read = (signal?: AbortSignal) => {
  const endpoint = { baseUrl: gateway.baseUrl, credential: apiKeyCredential("practice") };
  return readGateway(endpoint, `${gateway.baseUrl}/models`, signal && { signal });
};
const route = "/models";

test("an answer that stops half-way fails in time, or when the caller gives up", async () => {
  gateway.play({ route, endless: true, times: 2 });
  // The signal's timeout becomes a `GatewayError`, while the abort below passes through unchanged,
  // so a caller can tell giving up from a failure.
  await expect(read(AbortSignal.timeout(50))).rejects.toMatchObject({ detail: { kind: "timeout" } });
  const caller = new AbortController();
  setTimeout(() => caller.abort(), 50);
  await expect(read(caller.signal)).rejects.toMatchObject({ name: "AbortError" });
});

test("an answer without end is refused before the host stands still over it", async () => {
  // As text this is about 6 MB, more than a record may have, so reading stops before anything is
  // parsed.
  gateway.play({ route, body: JSON.stringify({ data: Array(2_000_000).fill({}) }) });
  const error = await read().catch((caught) => caught);
  expect(endpointMessage(error)).toBe("Invalid response from the endpoint: too large");
});

// The array comes with a good status, so asking again wouldn't help, unlike after a broken
// connection or a 503.
test.each([
  [{ cutAfterBytes: 5 }, true, "Couldn't connect to the endpoint: aborted"],
  [{ body: "[]" }, false, "Invalid response from the endpoint: not an object"],
  [{ status: 503 }, true, "The server returned an error (503). Try again shortly."],
])("%o is a failure that tells whether to try again", async (fault, isRetryableStatus, message) => {
  gateway.play({ route, ...fault });
  const error = await read().catch((caught) => caught);
  expect(error).toMatchObject({ isRetryableStatus });
  expect(endpointMessage(error)).toBe(message);
});
