import type { RequestOptions } from "../lib/client.ts";
import type { SDKOptions } from "../lib/config.ts";
import type { HTTPClient } from "../lib/http.ts";
import type { RetryConfig } from "../lib/retry.ts";
import type { CallSecurity, ResolvedSecurity, SecuritySource } from "../lib/security.ts";
import { MultipartFilenameHook } from "./multipart-filename.ts";

/** What is known of a call: its hooks and the sending of its request share it. */
export interface HookContext {
  options: SDKOptions;
  baseURL: string | URL;
  operationID: string;
  oAuth2Scopes: null;
  resolvedSecurity: ResolvedSecurity | null;
  /** Where the credential came from: the client's option, or what the caller passed with the call. */
  securitySource: SecuritySource | CallSecurity | null | undefined;
  retryConfig: RetryConfig;
  retryCodes: readonly string[];
  /** Milliseconds for each attempt, when there is a time-out. */
  timeoutMs?: number;
  /** The caller's own agent for Node's `fetch`, such as a proxy's. A copy of a request doesn't have that of the request. */
  dispatcher?: unknown;
}

export interface SDKInit {
  baseURL: URL | null;
  client: HTTPClient;
}

export interface RequestInput {
  url: URL;
  options: RequestOptions & Omit<RequestInit, "headers"> & { headers: Headers; dispatcher?: unknown };
}

export interface AfterError {
  response: Response | null;
  error: unknown;
}

/** The points at which a hook can look at what the client does and change it. */
export interface Hook {
  /** When a client is made. */
  sdkInit?(init: SDKInit): SDKInit;
  /** Before a request is built; an error thrown here stops the call. */
  beforeCreateRequest?(context: HookContext, input: RequestInput): RequestInput;
  /** Before each attempt. */
  beforeRequest?(context: HookContext, request: Request): Request | Promise<Request>;
  /** After an answer that is no error. */
  afterSuccess?(context: HookContext, response: Response): Response | Promise<Response>;
  /** After an error status; an error in the answer ends the attempt. */
  afterError?(
    context: HookContext,
    response: Response | null,
    error: unknown,
  ): AfterError | Promise<AfterError>;
}

/** The hooks of a client and of the groups below it. Each gets what the one before it gave. */
export class SDKHooks {
  readonly #hooks: Hook[] = [new MultipartFilenameHook()];

  add(hook: Hook): this {
    this.#hooks.push(hook);
    return this;
  }

  sdkInit(init: SDKInit): SDKInit {
    return this.#hooks.reduce((current, hook) => hook.sdkInit?.(current) ?? current, init);
  }

  beforeCreateRequest(context: HookContext, input: RequestInput): RequestInput {
    return this.#hooks.reduce(
      (current, hook) => hook.beforeCreateRequest?.(context, current) ?? current,
      input,
    );
  }

  async beforeRequest(context: HookContext, request: Request): Promise<Request> {
    let current = request;
    for (const hook of this.#hooks) current = (await hook.beforeRequest?.(context, current)) ?? current;
    return current;
  }

  async afterSuccess(context: HookContext, response: Response): Promise<Response> {
    let current = response;
    for (const hook of this.#hooks) current = (await hook.afterSuccess?.(context, current)) ?? current;
    return current;
  }

  async afterError(context: HookContext, response: Response | null, error: unknown): Promise<AfterError> {
    let current: AfterError = { response, error };
    for (const hook of this.#hooks) {
      current = (await hook.afterError?.(context, current.response, current.error)) ?? current;
    }
    return current;
  }
}
