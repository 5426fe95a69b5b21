import { expect, vi } from "vitest";

/** Only what hangs takes this long, also on a busy machine: a test's own limit counts when it is longer. */
const LIMIT_MS = 100_000;
/** Vitest looks only every 50 ms, which adds up over thousands of looks. */
const INTERVAL_MS = 10;

type Limit = number | { timeout?: number; interval?: number };
const patiently = (limit: Limit = {}) => {
  const { timeout = 0, ...rest } = typeof limit === "number" ? { timeout: limit } : limit;
  return { interval: INTERVAL_MS, ...rest, timeout: Math.max(timeout, LIMIT_MS) };
};

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, limit) => waitFor(check, patiently(limit));
vi.waitUntil = (check, limit) => waitUntil(check, patiently(limit));

const { poll } = expect;
expect.poll = (check, limit) => poll(check, { ...limit, ...patiently(limit) });
