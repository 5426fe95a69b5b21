import { matchStatusCode } from "./match.ts";

export interface BackoffStrategy {
  /** Milliseconds before the second attempt. */
  initialInterval: number;
  /** No wait of the client's own choice is longer than this many milliseconds. */
  maxInterval: number;
  /** Each wait is the one before times this factor. */
  exponent: number;
  /** No attempt starts later than this many milliseconds after the first. */
  maxElapsedTime: number;
}

export type RetryConfig =
  { strategy: "none" } | { strategy: "backoff"; backoff?: BackoffStrategy; retryConnectionErrors?: boolean };

const DEFAULT_BACKOFF: BackoffStrategy = {
  initialInterval: 500,
  maxInterval: 5000,
  exponent: 1.5,
  maxElapsedTime: 15_000,
};
export const DEFAULT_RETRY: RetryConfig = {
  strategy: "backoff",
  backoff: DEFAULT_BACKOFF,
  retryConnectionErrors: true,
};
export const DEFAULT_RETRY_CODES: readonly string[] = ["429", "500", "502", "503", "504"];

interface RetryOptions {
  config: RetryConfig;
  statusCodes: readonly string[];
  /** Whether an attempt that failed with this error can be repeated. */
  mayRepeat?: (error: unknown) => boolean;
  /** Also ends a wait between two attempts. */
  signal?: AbortSignal;
}

/** Repeats an attempt until its answer needs no other one or the time is used up; the last outcome counts. */
export async function retry(attempt: () => Promise<Response>, options: RetryOptions): Promise<Response> {
  const { config, statusCodes, mayRepeat = () => false, signal } = options;
  if (config.strategy !== "backoff") return attempt();
  const { initialInterval, maxInterval, exponent, maxElapsedTime } = config.backoff ?? DEFAULT_BACKOFF;
  const end = Date.now() + maxElapsedTime;
  for (let interval = initialInterval; ; interval *= exponent) {
    const outcome = await attempt().then(
      (response) => ({ response }),
      (error: unknown) => ({ error }),
    );
    if ("response" in outcome && !matchStatusCode(outcome.response, statusCodes)) return outcome.response;
    if ("error" in outcome && !(config.retryConnectionErrors && mayRepeat(outcome.error)))
      throw outcome.error;
    const response = "response" in outcome ? outcome.response : undefined;
    const wait = (response && retryAfter(response)) ?? spread(Math.min(interval, maxInterval));
    if (Date.now() + wait >= end) {
      if (response) return response;
      throw (outcome as { error: unknown }).error;
    }
    // A hook may have read it, or still hold a copy of it.
    response?.body?.cancel().catch(() => {});
    await pause(wait, signal);
  }
}

/** The wait that the gateway itself asks for, in milliseconds. "At once" is none: a gateway that keeps refusing would be flooded. */
function retryAfter(response: Response): number | undefined {
  const asked = response.headers.get("retry-after");
  if (!asked) return undefined;
  const wait = /^\d+$/.test(asked) ? Number(asked) * 1000 : Date.parse(asked) - Date.now();
  return wait > 0 ? wait : undefined;
}

/** Up to a fifth less, so that many clients don't come back at the same moment. */
function spread(wait: number): number {
  return wait * (1 - Math.random() / 5);
}

function pause(wait: number, signal: AbortSignal | undefined): Promise<void> {
  return new Promise((resolve, reject) => {
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      if (signal?.aborted) reject(signal.reason);
      else resolve();
    };
    const timer = setTimeout(end, wait);
    signal?.addEventListener("abort", end);
    if (signal?.aborted) end();
  });
}
