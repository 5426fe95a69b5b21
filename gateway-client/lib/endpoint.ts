import type { HookContext } from "../hooks/registry.ts";
import { InvalidRequestError, SDKValidationError } from "../models/errors/client-errors.ts";
import type { ErrorModel } from "../models/errors/typed-error.ts";
import type { Answer, AnswerMatcher } from "./answers.ts";
import type { ClientSDK, RequestConfig, RequestOptions } from "./client.ts";
import { encodeFormQuery, encodeSimple, fillPath } from "./encode.ts";
import { appendFile, type FileRecord } from "./files.ts";
import { match, matchStatusCode, type ResponseMatcher } from "./match.ts";
import { APIPromise, type EndpointCallStatus, type Result } from "./result.ts";
import { DEFAULT_RETRY, DEFAULT_RETRY_CODES } from "./retry.ts";
import { type InputOf, ObjectSchema, type Schema } from "./schema.ts";
import {
  type CallSecurity,
  extractSecurity,
  resolveCallSecurity,
  resolveGlobalSecurity,
  type SecurityField,
} from "./security.ts";

/** One class of error for several statuses. */
export function typed(statuses: readonly number[], error: ErrorModel): Record<number, ErrorModel> {
  return Object.fromEntries(statuses.map((status) => [status, error]));
}

/**
 * What tells one operation from another. Each field of its request goes where its name says: a name in the path's braces
 * into the path, one with a hyphen into the headers, one that begins with a capital into the body, any other into the query.
 */
interface Declaration {
  id: string;
  at: `${string} /api/${string}`;
  request?: Schema;
  /** The credentials that a caller passes with the call, in place of the client's own. */
  security?: readonly SecurityField[];
  /** The field that is the body, where its name doesn't say so; or the whole request. */
  body?: string | typeof WHOLE_REQUEST;
  /** How the body is written; as JSON when nothing is said. A content type means that it goes out as it is. */
  sends?: "form" | `application/${string}`;
  /** The content type to ask for, when it isn't JSON. */
  accept?: string;
  /** The caller may ask for another one. */
  acceptOverride?: boolean;
  /** Milliseconds for an attempt when neither the call nor the client says. */
  timeoutMs?: number;
  answers: Answer<unknown> | readonly Answer<unknown>[];
  /** The errors with a shape of their own, by status. */
  errors?: Readonly<Record<number, ErrorModel>>;
}
export const WHOLE_REQUEST = Symbol("whole request");

type AnswerOf<A> = A extends readonly (infer One)[] ? AnswerOf<One> : A extends Answer<infer V> ? V : never;
type Arguments<D extends Declaration> = [
  ...(D extends { security: readonly (infer F extends SecurityField)[] }
    ? [security: { readonly [K in F]?: string | null | undefined } | null | undefined]
    : []),
  ...(D extends { request: infer R } ? [request: InputOf<R>] : []),
  options?: RequestOptions,
];

/** A function for one operation: it gives a `Result` and throws nothing that can be foreseen. */
export interface Endpoint<A extends unknown[], V> {
  (client: ClientSDK, ...args: A): APIPromise<V>;
  readonly declaration: Declaration;
}

/** The function for the operation that this describes. */
export function endpoint<const D extends Declaration>(
  declaration: D,
): Endpoint<Arguments<D>, AnswerOf<D["answers"]>> {
  const call = (client: ClientSDK, ...args: unknown[]) => new APIPromise(run(client, declaration, args));
  return Object.assign(call, { declaration }) as unknown as Endpoint<Arguments<D>, AnswerOf<D["answers"]>>;
}

type Outcome = readonly [Result<unknown>, EndpointCallStatus];

async function run(client: ClientSDK, declaration: Declaration, args: readonly unknown[]): Promise<Outcome> {
  const { security, request, options } = nameArguments(declaration, args);
  const written = declaration.request?.write(request);
  if (written?.ok === false) {
    return invalid(new SDKValidationError("Input validation failed", written.error, request));
  }
  const parts = placeFields(declaration, (written?.value ?? {}) as Fields);
  const misleading = Object.keys(parts.path).find((name) => /^\.{0,2}$/.test(String(parts.path[name])));
  if (misleading) {
    return invalid(new InvalidRequestError(`The value of "${misleading}" would lead to another address`));
  }
  const body = await encodeBody(declaration, parts.body);
  const { bearerAuth, retryConfig, timeoutMs, userAgent } = client._options;
  const resolvedSecurity = declaration.security
    ? resolveCallSecurity(declaration.security, security)
    : resolveGlobalSecurity(await extractSecurity(bearerAuth));
  const context: HookContext = {
    options: client._options,
    baseURL: options?.serverURL ?? client._baseURL ?? "",
    operationID: declaration.id,
    oAuth2Scopes: null,
    resolvedSecurity,
    securitySource: declaration.security ? security : bearerAuth,
    retryConfig: options?.retries || retryConfig || DEFAULT_RETRY,
    retryCodes: options?.retryCodes || DEFAULT_RETRY_CODES,
  };
  const config: RequestConfig = {
    security: resolvedSecurity,
    method: methodOf(declaration),
    baseURL: options?.serverURL,
    path: fillPath(
      pathOf(declaration),
      mapValues(parts.path, (value) => encodeSimple(value, { charEncoding: "percent" })),
    ),
    query: encodeFormQuery(parts.query),
    headers: {
      ...contentHeaders(declaration, options),
      ...mapValues(parts.headers, (value) => encodeSimple(value)),
    },
    body,
    userAgent,
    timeoutMs: options?.timeoutMs || timeoutMs || declaration.timeoutMs || -1,
  };
  const created = client._createRequest(context, config, options);
  if (!created.ok) return [created, { status: "invalid" }];
  const sent = await client._do(created.value, {
    context,
    isErrorStatusCode: (status) => matchStatusCode({ status }, ["4XX", "5XX"]),
    retryConfig: context.retryConfig,
    retryCodes: context.retryCodes,
  });
  if (!sent.ok) return [sent, { status: "request-error", request: created.value }];
  const result = await match(matchersOf(declaration), sent.value, created.value);
  return [result, { status: "complete", request: created.value, response: sent.value }];
}

function invalid(error: SDKValidationError | InvalidRequestError): Outcome {
  return [{ ok: false, error }, { status: "invalid" }];
}

function nameArguments(declaration: Declaration, args: readonly unknown[]) {
  const rest = [...args];
  const security = declaration.security && (rest.shift() as CallSecurity | null | undefined);
  const request = declaration.request && rest.shift();
  return { security, request, options: rest[0] as RequestOptions | undefined };
}

// ---- where the fields of a request go

type Fields = Record<string, unknown>;

/** The fields of a request in wire form by where they go, each part in alphabetical order. */
export function placeFields(declaration: Declaration, request: Fields) {
  if (declaration.body === WHOLE_REQUEST) return { path: {}, query: {}, headers: {}, body: request };
  const parts = {
    path: {} as Fields,
    query: {} as Fields,
    headers: {} as Fields,
    body: undefined as unknown,
  };
  for (const name of Object.keys(request).sort()) {
    const value = request[name];
    if (pathOf(declaration).includes(`{${name}}`)) parts.path[name] = value;
    else if (name.includes("-")) parts.headers[name] = value;
    else if (name === declaration.body || /^[A-Z]/.test(name)) parts.body = value;
    else parts.query[name] = value;
  }
  return parts;
}

const methodOf = ({ at }: Declaration) => at.slice(0, at.indexOf(" "));
const pathOf = ({ at }: Declaration) => at.slice(at.indexOf(" ") + 1);

function mapValues(fields: Fields, encode: (value: unknown) => string | undefined): Record<string, string> {
  const encoded = Object.entries(fields).map(([name, value]) => [name, encode(value)] as const);
  return Object.fromEntries(encoded.filter((entry): entry is [string, string] => entry[1] !== undefined));
}

/** A declared body has its content type even when it is left out; a form gets its own from the platform. */
function contentHeaders(
  declaration: Declaration,
  options: RequestOptions | undefined,
): Record<string, string> {
  const { accept = "application/json", acceptOverride, sends = "application/json" } = declaration;
  const asked = (acceptOverride && options?.acceptHeaderOverride) || accept;
  return hasBody(declaration) && sends !== "form"
    ? { "Content-Type": sends, Accept: asked }
    : { Accept: asked };
}

function hasBody({ body, request }: Declaration): boolean {
  if (body) return true;
  return (
    request instanceof ObjectSchema && Object.keys(request.shape).some((name) => /^[A-Z][^-]*$/.test(name))
  );
}

async function encodeBody({ sends }: Declaration, body: unknown): Promise<RequestInit["body"]> {
  if (body === undefined) return null;
  if (sends === "form") return encodeForm(body as Fields);
  return sends ? (body as NonNullable<RequestInit["body"]>) : JSON.stringify(body);
}

/** One part for each field in turn; a list gives one for each element, under the name with "[]". */
async function encodeForm(fields: Fields): Promise<FormData> {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    for (const part of Array.isArray(value) ? value : [value]) {
      const field = Array.isArray(value) ? `${name}[]` : name;
      if (typeof part === "object") await appendFile(form, field, part as Blob | FileRecord);
      else form.append(field, String(part));
    }
  }
  return form;
}

/** Good answers, typed errors, all other errors, and last what is an answer with any other status. */
function matchersOf({ answers, errors = {} }: Declaration): ResponseMatcher[] {
  const good = [answers].flat() as AnswerMatcher[];
  const others = good.filter(({ codes }) => codes.includes("default"));
  return [
    ...good.map((matcher) => ({ ...matcher, codes: matcher.codes.filter((code) => code !== "default") })),
    ...Object.entries(errors).map(([status, error]) => ({
      enc: "error" as const,
      codes: [Number(status)],
      error,
    })),
    { enc: "fail", codes: ["4XX", "5XX"] },
    ...others.map((matcher) => ({ ...matcher, codes: ["default" as const], hdrs: matcher.hdrs && false })),
  ];
}
