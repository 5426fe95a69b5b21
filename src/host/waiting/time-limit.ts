/**
 * Aborts after this time, or as soon as one of the signals does. Never put an `AbortSignal.timeout` into
 * `AbortSignal.any` without it: Node.js forgets a time limit that has no listener of its own.
 */
export function timeLimit(ms: number, ...others: readonly (AbortSignal | undefined)[]): AbortSignal {
  const limit = AbortSignal.timeout(ms);
  limit.addEventListener("abort", () => {});
  return AbortSignal.any([limit, ...others.filter((signal) => signal !== undefined)]);
}
