/*
 * Checks which failures `withRetry` repeats and how failures are worded. Fake timers let the waits
 * between attempts pass at once, and the language is fixed because whole texts are compared.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { friendlyMessage, GatewayError, withRetry } from "./gateway-error.ts";

setLanguage("en");
beforeEach(() => vi.useFakeTimers());
afterEach(() => vi.useRealTimers());

const refused = (status: number, message = "") => new GatewayError({ kind: "http", status, message });

/**
 * Runs an operation that throws the given failures in turn and then succeeds. The rejection is
 * turned into a value before the timers run; otherwise it would count as unhandled, since nothing
 * awaits it yet.
 */
async function attemptsFor(...failures: Error[]): Promise<{ attempts: number; error: unknown }> {
  const operation = vi.fn(async () => {
    const failure = failures.shift();
    if (failure) throw failure;
  });
  const ended = withRetry(operation).then(
    () => undefined,
    (error: unknown) => error,
  );
  await vi.runAllTimersAsync();
  return { attempts: operation.mock.calls.length, error: await ended };
}

test("only what may pass by itself is tried again, three times in all", async () => {
  const busy = refused(503);
  const broken = Object.assign(new Error("aborted"), { code: "ECONNRESET" });
  expect(await attemptsFor(refused(429), broken)).toEqual({ attempts: 3, error: undefined });
  // The fourth failure is never reached, and the error that comes out is the last one thrown.
  expect(await attemptsFor(busy, busy, busy, busy)).toEqual({ attempts: 3, error: busy });
  for (const error of [refused(400), new DOMException("", "AbortError"), new Error("other")]) {
    expect(await attemptsFor(error)).toEqual({ attempts: 1, error });
  }
});

test.each([
  [refused(403), "Your session isn't authorized. "],
  [refused(502, "stack trace"), "The gateway returned an error (502). "],
  [refused(429, " slow down "), "Request failed (429): slow down"],
  [new GatewayError({ kind: "invalid-url", url: "nowhere" }), "The Base URL “nowhere” isn't valid. "],
  [new Error("disk full"), "disk full"],
  [new Error(), "The gateway didn't provide a reason for the failure. "],
])("%s is worded for people", (error, start) => {
  expect(friendlyMessage(error).startsWith(start)).toBe(true);
});
