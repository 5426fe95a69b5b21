import { vi } from "vitest";

/** `vi` waits a second by default, which is too short on a busy machine. */
const LIMIT_MS = 10_000;

type Limit = number | { timeout?: number; interval?: number };
const patiently = (limit: Limit = LIMIT_MS) =>
  typeof limit === "number" ? limit : { timeout: LIMIT_MS, ...limit };

const { waitFor, waitUntil } = vi;
vi.waitFor = (check, limit) => waitFor(check, patiently(limit));
vi.waitUntil = (check, limit) => waitUntil(check, patiently(limit));
