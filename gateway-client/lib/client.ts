import { type HookContext, type RequestInput, SDKHooks } from "../hooks/registry.ts";
import {
  ConnectionError,
  InvalidRequestError,
  RequestAbortedError,
  RequestTimeoutError,
  UnexpectedClientError,
} from "../models/errors/client-errors.ts";
import type { ClientError } from "../models/errors/index.ts";
import { SDK_METADATA, type SDKOptions, serverURLFromOptions } from "./config.ts";
import { encodeForm } from "./encode.ts";
import {
  combineSignals,
  HTTPClient,
  isAbortError,
  isBrowserLike,
  isConnectionError,
  isTimeoutError,
  keepTogether,
  mayRepeat,
  patientAgent,
} from "./http.ts";
import { type DebugLogger, logRequest, logResponse } from "./log.ts";
import type { Result } from "./result.ts";
import { type RetryConfig, retry } from "./retry.ts";
import type { ResolvedSecurity } from "./security.ts";

/** What a caller may set for one call. */
export interface RequestOptions {
  /** Base URL in place of the client's. */
  serverURL?: string | undefined;
  /** In place of the client's policy, as a whole. */
  retries?: RetryConfig | undefined;
  /** The statuses that are tried again, such as "429" or "5XX". */
  retryCodes?: readonly string[] | undefined;
  /** Milliseconds for each attempt; 0 means the client's, less than 0 without end. */
  timeoutMs?: number | undefined;
  /** Replace the headers that the call would send. */
  headers?: RequestInit["headers"];
  /** Settings of the exchange. A `signal` here ends the call, and there is no time-out beside it. */
  fetchOptions?: Omit<RequestInit, "method" | "body"> | undefined;
  /** The content type to ask for, where an operation can answer in several. */
  acceptHeaderOverride?: string | undefined;
}

/** What one operation puts into a request. */
export interface RequestConfig {
  security?: ResolvedSecurity | null;
  method: string;
  baseURL?: string | undefined;
  path?: string;
  query?: string;
  headers?: Readonly<Record<string, string>>;
  body?: RequestInit["body"];
  userAgent?: string | undefined;
  timeoutMs?: number;
  uaHeader?: string;
}

interface SendOptions {
  context: HookContext;
  isErrorStatusCode(status: number): boolean;
  retryConfig: RetryConfig;
  retryCodes: readonly string[];
}

/** Milliseconds, 24 days: a longer timer would end at once. */
const LONGEST_TIMER = 2 ** 31 - 1;

/** The base of the client and of every group of operations: it builds and sends their requests. */
export class ClientSDK {
  readonly _baseURL: URL | null;
  readonly _options: SDKOptions & { hooks: SDKHooks };
  readonly #httpClient: HTTPClient;
  readonly #logger: DebugLogger | undefined;

  constructor(options: SDKOptions = {}) {
    const hooks = options.hooks instanceof SDKHooks ? options.hooks : new SDKHooks();
    const baseURL = serverURLFromOptions(options);
    if (baseURL) baseURL.pathname = asFolder(baseURL.pathname);
    const init = hooks.sdkInit({ baseURL, client: options.httpClient ?? new HTTPClient() });
    this._baseURL = init.baseURL;
    this.#httpClient = init.client;
    this._options = { ...options, hooks };
    this.#logger = options.debugLogger;
    // They hold the credential, and whoever prints a client does not mean to print that.
    for (const name of ["_options", "_baseURL"]) Object.defineProperty(this, name, { enumerable: false });
  }

  /** The request of one call. */
  _createRequest(context: HookContext, config: RequestConfig, options: RequestOptions = {}): Result<Request> {
    const base = config.baseURL ?? this._baseURL;
    if (!base) return failure(new InvalidRequestError("No base URL provided for operation"));
    const settings: RequestInit = { ...options.fetchOptions, ...options } as RequestInit;
    if (!settings.signal && config.timeoutMs && config.timeoutMs > 0) context.timeoutMs = config.timeoutMs;
    const url = requestURL(new URL(base), config);
    // The platform's own refusal would show them.
    if (url.username || url.password) {
      return failure(new InvalidRequestError("The base URL must not hold a user name or password"));
    }
    const headers = requestHeaders(config, options);
    const input = {
      url,
      options: { ...settings, body: config.body ?? null, headers, method: config.method },
    };
    if (isStream(config.body)) Object.assign(input.options, { duplex: "half" });
    let changed: RequestInput;
    try {
      changed = this._options.hooks.beforeCreateRequest(context, input);
    } catch (cause) {
      return failure(new UnexpectedClientError("Create request hook failed to execute", { cause }));
    }
    context.dispatcher = changed.options.dispatcher;
    return { ok: true, value: new Request(changed.url, changed.options) };
  }

  /** Sends a request, again where that helps, and gives the last answer whatever its status. */
  async _do(request: Request, options: SendOptions): Promise<Result<Response>> {
    const { retryConfig: config, retryCodes: statusCodes } = options;
    try {
      const response = await retry(() => this.#attempt(request, options), {
        config,
        statusCodes,
        mayRepeat: (error) => mayRepeat(request, error),
        signal: request.signal,
      });
      return { ok: true, value: response };
    } catch (cause) {
      if (request.signal.aborted || isAbortError(cause)) {
        return failure(new RequestAbortedError("Request aborted by client", { cause }));
      }
      if (isTimeoutError(cause)) {
        return failure(new RequestTimeoutError("Request timed out", { cause }));
      }
      if (isConnectionError(cause)) return failure(new ConnectionError("Unable to make request", { cause }));
      return failure(new UnexpectedClientError("Unexpected HTTP client error", { cause }));
    }
  }

  async #attempt(original: Request, { context, isErrorStatusCode }: SendOptions): Promise<Response> {
    const { hooks } = this._options;
    const { timeoutMs } = context;
    const timeout = timeoutMs ? AbortSignal.timeout(Math.min(Math.ceil(timeoutMs), LONGEST_TIMER)) : null;
    const signal = combineSignals(original.signal, timeout);
    const dispatcher = context.dispatcher ?? patientAgent();
    const copy = new Request(original.clone(), { signal, dispatcher } as RequestInit);
    const request = await hooks.beforeRequest(context, copy);
    this.#log("request", () => logRequest(this.#logger, request));
    const chain = [original, copy, request, timeout];
    let response = keepTogether(await this.#httpClient.request(request), ...chain);
    try {
      if (!isErrorStatusCode(response.status)) {
        response = await hooks.afterSuccess(context, response);
        return response;
      }
      const after = await hooks.afterError(context, response, null);
      if (after.error) throw after.error;
      response = after.response ?? response;
      return response;
    } finally {
      this.#log("response", () => logResponse(this.#logger, response, request));
    }
  }

  #log(what: string, write: () => void): void {
    try {
      write();
    } catch (error) {
      this.#logger?.log(`Failed to log ${what}:`, error);
    }
  }
}

function failure(error: ClientError): { ok: false; error: ClientError } {
  return { ok: false, error };
}

function asFolder(path: string): string {
  return `${path.replace(/\/+$/, "")}/`;
}

/** The operation's path below that of the base URL, whose own query stays where the operation says nothing else. */
function requestURL(base: URL, { path, query = "", security }: RequestConfig): URL {
  const url = new URL(base);
  if (path) {
    url.pathname = asFolder(url.pathname);
    const resolved = new URL(path.replace(/^\//, ""), url);
    url.pathname = resolved.pathname;
    url.search = resolved.search || url.search;
  }
  url.hash = "";
  const secured = Object.entries(security?.queryParams ?? {}).map(([name, value]) =>
    encodeForm(name, value, { explode: Array.isArray(value), charEncoding: "percent" }),
  );
  url.search = [query, secured.filter(Boolean).join("&")].reduce(mergeQuery, url.search.slice(1));
  return url;
}

/** A pair that is added replaces the earlier ones of its name. */
function mergeQuery(query: string, added: string): string {
  const pairs = (text: string) => text.split("&").filter(Boolean);
  const nameOf = (pair: string) => pair.split("=", 1)[0];
  const replaced = new Set(pairs(added).map(nameOf));
  return [...pairs(query).filter((pair) => !replaced.has(nameOf(pair))), ...pairs(added)].join("&");
}

/** The operation's headers, then the credential, then the caller's; the user agent is always the client's own. */
function requestHeaders(config: RequestConfig, options: RequestOptions): Headers {
  const { basic = {}, headers: secured = {}, cookies = {} } = config.security ?? {};
  const headers = new Headers();
  for (const [name, value] of Object.entries(config.headers ?? {})) setHeader(headers, name, value);
  if (basic.username || basic.password) {
    setHeader(headers, "Authorization", `Basic ${base64(`${basic.username ?? ""}:${basic.password ?? ""}`)}`);
  }
  for (const [name, value] of Object.entries(secured)) setHeader(headers, name, value);
  const jar = Object.entries(cookies).map(([name, value]) => `${name}=${value}`);
  if (jar.length > 0) {
    setHeader(headers, "cookie", [headers.get("cookie"), ...jar].filter(Boolean).join("; "));
  }
  const own = options.headers ?? options.fetchOptions?.headers ?? {};
  for (const [name, value] of Symbol.iterator in own ? own : Object.entries(own)) {
    setHeader(headers, name, String(value));
  }
  if (!isBrowserLike()) {
    setHeader(headers, config.uaHeader ?? "user-agent", config.userAgent ?? SDK_METADATA.userAgent);
  }
  return headers;
}

/** The platform's own refusal of a header would show its value, which may be a credential. */
function setHeader(headers: Headers, name: string, value: string): void {
  try {
    headers.set(name, value);
  } catch {
    throw new InvalidRequestError(
      `The value for the header "${name}" holds characters that a header cannot carry`,
    );
  }
}

function base64(text: string): string {
  return btoa(String.fromCharCode(...new TextEncoder().encode(text)));
}

function isStream(body: unknown): boolean {
  return body instanceof ReadableStream;
}
