import { readFileSync } from "node:fs";

/** How long this thread has worked. Where the system doesn't say it, the time that passes has to do. */
export function workedMs(): number {
  try {
    return Number.parseFloat(readFileSync("/proc/thread-self/schedstat", "utf8")) / 1e6 || performance.now();
  } catch {
    return performance.now();
  }
}
