type BeforeRequestHook = (request: Request) => unknown;
type ResponseHook = (response: Response, request: Request) => unknown;
export type Fetcher = (request: Request, init?: RequestInit) => Promise<Response>;

export interface HTTPClientOptions {
  /** Performs the exchange in place of the platform's `fetch`. */
  fetcher?: Fetcher;
}

/** Sends the requests of a client. Its hooks see each request just before it leaves, and each answer. */
export class HTTPClient {
  readonly #fetcher: Fetcher;
  readonly #beforeRequest: BeforeRequestHook[] = [];
  readonly #response: ResponseHook[] = [];

  constructor(options: HTTPClientOptions = {}) {
    this.#fetcher = options.fetcher ?? ((request) => fetch(request));
  }

  async request(request: Request): Promise<Response> {
    let outgoing = request;
    for (const hook of this.#beforeRequest) {
      const changed = await hook(outgoing);
      if (changed instanceof Request) outgoing = changed;
    }
    const response = keepTogether(await this.#fetcher(outgoing), outgoing);
    for (const hook of this.#response) await hook(response, outgoing);
    return response;
  }

  /** A "beforeRequest" hook may change the request's headers in place, or answer another request. */
  addHook(point: "beforeRequest", hook: BeforeRequestHook): this;
  addHook(point: "response", hook: ResponseHook): this;
  addHook(point: "beforeRequest" | "response", hook: BeforeRequestHook | ResponseHook): this {
    if (point === "beforeRequest") this.#beforeRequest.push(hook as BeforeRequestHook);
    else this.#response.push(hook as ResponseHook);
    return this;
  }
}

interface Agent {
  dispatch(options: object, handler: object): boolean;
}

/**
 * The agent through which Node's `fetch` sends, which may be one that the program has set, such as a proxy's. By itself
 * it gives up after 300 silent seconds, which is less than a model may think; here the time-outs of the calls alone count.
 */
export function patientAgent(): object | undefined {
  const agent = (globalThis as Record<symbol, unknown>)[Symbol.for("undici.globalDispatcher.1")] as
    | Agent
    | undefined;
  if (!agent) return undefined;
  const dispatch: Agent["dispatch"] = (options, handler) =>
    agent.dispatch({ ...options, headersTimeout: 0, bodyTimeout: 0 }, handler);
  return Object.create(agent, { dispatch: { value: dispatch } });
}

const companions = new WeakMap<ReadableStream, unknown[]>();

/**
 * Keeps an answer and what its exchange hangs on for as long as its body is there. Node forgets them once only the body
 * is held: then no time-out and no signal ends the exchange any more, and a body that is read late has lost its content.
 */
export function keepTogether(response: Response, ...others: unknown[]): Response {
  const { body } = response;
  if (body) companions.set(body, [response, ...others, ...(companions.get(body) ?? [])]);
  return response;
}

/** One signal that fires when either does. */
export function combineSignals(first?: AbortSignal | null, second?: AbortSignal | null): AbortSignal | null {
  return first && second ? AbortSignal.any([first, second]) : (first ?? second ?? null);
}

const hasName = (error: unknown, name: string) => (error as Error | undefined)?.name === name;

/** Whether a caller's signal ended the exchange. */
export const isAbortError = (error: unknown) => hasName(error, "AbortError");

/** Whether a time-out ended the exchange. */
export const isTimeoutError = (error: unknown) => hasName(error, "TimeoutError");

const UNREACHABLE = /^E(CONN|HOST|NET|PIPE|AI_|NOTFOUND|TIMEDOUT)|^UND_ERR_(CONNECT|SOCKET)/;

/** Whether the server could not be reached: every platform words it in its own way. */
export function isConnectionError(error: unknown): boolean {
  const { message = "", code = "" } = (error ?? {}) as { message?: string; code?: string };
  return (
    (error instanceof TypeError &&
      /^(fetch failed|failed to fetch|load failed|networkerror|terminated)/i.test(message)) ||
    UNREACHABLE.test(String(code))
  );
}

const NO_CONNECTION =
  /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|EHOSTUNREACH|ENETUNREACH|UND_ERR_CONNECT_TIMEOUT)$/;

/** Whether the server got nothing of the request, since there was no connection to it. */
function isUnsent(error: unknown): boolean {
  const { code, cause } = (error ?? {}) as { code?: string; cause?: unknown };
  return NO_CONNECTION.test(String(code)) || (cause !== undefined && isUnsent(cause));
}

/**
 * Whether a request that failed so can be sent again. When an answer is lost, the server may have carried the request
 * out: then only those are repeated that have no other effect the second time.
 */
export function mayRepeat({ method, headers }: Request, error: unknown): boolean {
  const isHarmless = /^(?:GET|HEAD|PUT|DELETE)$/.test(method) || headers.has("idempotency-key");
  return isConnectionError(error) && (isHarmless || isUnsent(error));
}

/** Whether the client runs inside a web page, which sets its own user agent. */
export function isBrowserLike(): boolean {
  return "document" in globalThis && "window" in globalThis;
}
