/*
 * Checks that `retry` keeps to its time budget, against a fake attempt that gives 429 each time.
 */
import { expect, test } from "vitest";
import { retry } from "./retry.ts";

test.each([
  ["at once", { "retry-after": "0" }, 4],
  ["at a time that is over", { "retry-after": "Sat, 01 Jan 2000 00:00:00 GMT" }, 4],
  ["later than there is time", { "retry-after": "60" }, 1],
  ["some time", {}, 4],
])("a gateway that goes on refusing, and asks to come back %s, is not flooded", async (_, headers, most) => {
  let attempts = 0;
  const attempt = async () => {
    attempts++;
    return new Response(null, { status: 429, headers });
  };
  // Each wait is 40 to 50 ms, so a fourth attempt starts after about 120 ms and a fifth would pass
  // 150. Sixty seconds exceed the budget at once.
  const backoff = { initialInterval: 50, maxInterval: 50, exponent: 1, maxElapsedTime: 150 };
  const config = { strategy: "backoff", backoff } as const;
  expect(await retry(attempt, { config, statusCodes: ["429"] })).toMatchObject({ status: 429 });
  expect(attempts).toBeLessThanOrEqual(most);
});
