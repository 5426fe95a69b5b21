/*
 * Makes one request and lets the caller's `read` consume the body while timers watch over it. The
 * caller's signal and the timers are joined into one signal, which goes to both the request and
 * `read`. Only a plain 200 answer without content encoding gets through. At the end, however it
 * comes, the timers are cleared and the body is destroyed.
 */
import { exchange, type HttpAnswer, type HttpRequest } from "../../../host/http/http-exchange.ts";
import { ensure } from "../ensure.ts";

/** Follows no redirect. */
export type Fetch = (url: string, request: HttpRequest) => Promise<HttpAnswer>;

interface RequestLimits {
  signal: AbortSignal | undefined;
  totalMs: number;
  /** Longest silence while the body comes. */
  idleMs?: number;
}

/** Asks for one file of a release and hands its body to `read`, piece by piece within the limits. */
export async function readRelease<Answer>(
  url: string,
  accept: string,
  { signal: caller, totalMs, idleMs }: RequestLimits,
  read: (pieces: AsyncIterable<Buffer>, length: number | undefined, signal: AbortSignal) => Promise<Answer>,
  fetch: Fetch = exchange,
): Promise<Answer> {
  const limits = new AbortController();
  const signal = caller ? AbortSignal.any([caller, limits.signal]) : limits.signal;
  // The message given here is the abort's reason, and so what `throwIfAborted` throws.
  const end = (ms: number, message: string) => setTimeout(() => limits.abort(new Error(message)), ms);
  const timers = [end(totalMs, "Update request timed out")];
  // Starts together with the request, so waiting for the answer counts as silence too.
  const idle = idleMs === undefined ? undefined : end(idleMs, "Update download stalled");
  if (idle) timers.push(idle);
  let answer: HttpAnswer | undefined;
  try {
    // A caller that has already given up causes no request.
    signal.throwIfAborted();
    const headers = { accept, "accept-encoding": "identity", "cache-control": "no-store" };
    answer = await fetch(url, { headers, signal });
    const { status, body } = answer;
    ensure(status === 200, "Update server returned an invalid response or redirect");
    const encoding = answer.headers["content-encoding"] ?? "identity";
    ensure(encoding.toLowerCase() === "identity", "Update response must not be content-encoded");
    const pieces = async function* () {
      for await (const piece of body) {
        // Each piece restarts the idle timer, but not the one for the total time.
        idle?.refresh();
        yield piece as Buffer;
      }
    };
    // The `await` matters: without it the clean-up below would destroy the body before `read` had
    // finished.
    return await read(pieces(), declaredLength(answer), signal);
  } finally {
    for (const timer of timers) clearTimeout(timer);
    // Frees the connection when `read` stopped early or the answer was refused.
    answer?.body.destroy();
  }
}

function declaredLength({ headers }: HttpAnswer): number | undefined {
  const text = headers["content-length"];
  if (text === undefined) return undefined;
  const length = Number(text);
  // `Number` alone would take "1e3" as 1000 and an empty text as 0; the pattern refuses both.
  ensure(/^\d+$/.test(text) && Number.isSafeInteger(length), "Invalid update response content length");
  return length;
}
