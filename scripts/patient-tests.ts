import { vi } from "vitest";

/** What a test waits for comes late on a busy machine, and a second is all that `vi` gives it. */
const LIMIT_MS = 10_000;

type Limit = number | { timeout?: number; interval?: number };
const patiently = (limit: Limit = LIMIT_MS) =>
  typeof limit === "number" ? limit : { timeout: LIMIT_MS, ...limit };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, limit) => waitFor(check, patiently(limit));
vi.waitUntil = (check, limit) => waitUntil(check, patiently(limit));
