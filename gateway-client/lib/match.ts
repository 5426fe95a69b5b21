import { APIError } from "../models/errors/api-error.ts";
import { ResponseValidationError } from "../models/errors/response-validation-error.ts";
import type { HTTPMeta } from "../models/errors/sdk-error.ts";
import { type ErrorModel, readError } from "../models/errors/typed-error.ts";
import type { Result } from "./result.ts";
import type { Schema } from "./schema.ts";

/** A status, all of a hundred, or any status. */
export type StatusCode = number | "4XX" | "5XX" | "default";

/** One kind of answer that an operation knows, and what becomes of it. */
export type ResponseMatcher =
  | {
      enc: "json" | "text" | "stream" | "nil";
      codes: readonly StatusCode[];
      schema: Schema;
      /** The content types that fit, in place of the usual ones of this kind. */
      ctype?: readonly string[] | undefined;
      /** The value is a record of the body under "Result" and, when true, of the answer's headers under "Headers". */
      hdrs?: boolean | undefined;
    }
  | { enc: "error"; codes: readonly StatusCode[]; error: ErrorModel }
  | { enc: "fail"; codes: readonly StatusCode[] };

const JSON_TYPE = /^application\/(?:[\w.-]+\+)?json$/;
const CONTENT_TYPES = {
  json: JSON_TYPE,
  error: JSON_TYPE,
  text: /^text\//,
  stream: /^application\/octet-stream$/,
  nil: undefined,
  fail: undefined,
};

/** What the first matcher that fits makes of an answer. Only a body that should be JSON and isn't makes this throw. */
export async function match(
  matchers: readonly ResponseMatcher[],
  response: Response,
  request: Request,
): Promise<Result<unknown>> {
  const matcher = matchers.find((candidate) => fits(candidate, response));
  if (!matcher) {
    const body = await response.text().catch(() => "");
    return {
      ok: false,
      error: new APIError("Unexpected Status or Content-Type", { request, response, body }),
    };
  }
  if (matcher.enc === "stream") return validate(matcher, response.body, { request, response, body: "" });
  const body = await response.text();
  const httpMeta = { request, response, body };
  switch (matcher.enc) {
    case "fail":
      return { ok: false, error: new APIError("API error occurred", httpMeta) };
    case "error":
      return typedFailure(matcher.error, JSON.parse(body), httpMeta);
    case "json":
      return validate(matcher, JSON.parse(body), httpMeta);
    case "text":
      return validate(matcher, body, httpMeta);
    case "nil":
      return validate(matcher, undefined, httpMeta);
  }
}

function fits(matcher: ResponseMatcher, response: Response): boolean {
  if (!matchStatusCode(response, matcher.codes)) return false;
  const type = (response.headers.get("content-type") ?? "").split(";", 1)[0]?.trim().toLowerCase() ?? "";
  if ("ctype" in matcher && matcher.ctype) return matcher.ctype.includes(type);
  return CONTENT_TYPES[matcher.enc]?.test(type) ?? true;
}

/** Whether the status is one of the codes, which may be texts such as "429" or "5XX". */
export function matchStatusCode(
  { status }: { status: number },
  codes: readonly (StatusCode | string)[],
): boolean {
  return codes.some((code) => {
    if (code === "default" || String(code) === String(status)) return true;
    return /^\dXX$/i.test(String(code)) && String(code)[0] === String(status)[0];
  });
}

function validate(
  { schema, hdrs }: { schema: Schema; hdrs?: boolean | undefined },
  body: unknown,
  httpMeta: HTTPMeta,
): Result<unknown> {
  const headers = hdrs ? unpackHeaders(httpMeta.response.headers) : {};
  const value = hdrs === undefined ? body : { Headers: headers, Result: body };
  const parsed = schema.read(value);
  return parsed.ok ? parsed : refused(value, parsed.error, httpMeta);
}

function typedFailure(ErrorClass: ErrorModel, body: unknown, httpMeta: HTTPMeta): Result<unknown> {
  const fields = typeof body === "object" && !Array.isArray(body) ? body : {};
  const record = {
    ...fields,
    request$: httpMeta.request,
    response$: httpMeta.response,
    body$: httpMeta.body,
  };
  const parsed = readError(ErrorClass, record);
  return parsed.ok ? { ok: false, error: parsed.value } : refused(record, parsed.error, httpMeta);
}

function refused(rawValue: unknown, cause: Error, httpMeta: HTTPMeta): Result<unknown> {
  const message = "Response validation failed";
  const extra = { ...httpMeta, cause, rawValue, rawMessage: message };
  return { ok: false, error: new ResponseValidationError(message, extra) };
}

/** Each header with its values: of those that come more than once only cookies are kept apart by the platform. */
function unpackHeaders(headers: Headers): Record<string, string[]> {
  const unpacked = new Map<string, string[]>();
  for (const [name, value] of headers) unpacked.set(name, [...(unpacked.get(name) ?? []), value]);
  return Object.fromEntries(unpacked);
}
