/** A credential, or a function that gives it when a call needs it. */
export type SecuritySource = string | (() => string | null | undefined | Promise<string | null | undefined>);

/** What a request carries of credentials. */
export interface ResolvedSecurity {
  basic: { username?: string | undefined; password?: string | undefined };
  headers: Record<string, string>;
  cookies: Record<string, string>;
  queryParams: Record<string, unknown>;
}

export interface SecurityInput {
  fieldName: string;
  type: "apiKey:header" | "apiKey:cookie" | "http:bearer";
  value: string | null | undefined;
}

const SESSION_COOKIE = "__Secure-vorq-auth-v2.session_token";

/** Where each credential goes that a caller passes with a call. */
const FIELDS = {
  analyticsCaptureKey: { fieldName: "X-Analytics-Key", type: "apiKey:header" },
  bearerAuth: { fieldName: "Authorization", type: "http:bearer" },
  evaluationKeyAuth: { fieldName: "Authorization", type: "http:bearer" },
  sessionCookie: { fieldName: SESSION_COOKIE, type: "apiKey:cookie" },
} as const satisfies Record<string, Omit<SecurityInput, "value">>;

export type SecurityField = keyof typeof FIELDS;
export type CallSecurity = { readonly [F in SecurityField]?: string | null | undefined };

/** The credential of the client's `bearerAuth` option. */
export async function extractSecurity(
  source: SecuritySource | undefined,
): Promise<string | null | undefined> {
  return typeof source === "function" ? source() : source;
}

/** The client's own credential, as a bearer token. */
export function resolveGlobalSecurity(bearerAuth: string | null | undefined): ResolvedSecurity | null {
  return resolveSecurity([{ ...FIELDS.bearerAuth, value: bearerAuth }]);
}

/** The credential that came with a call: the first of the fields that are possible for the operation and set. */
export function resolveCallSecurity(
  fields: readonly SecurityField[],
  security: CallSecurity | null | undefined,
): ResolvedSecurity | null {
  return resolveSecurity(...fields.map((field) => [{ ...FIELDS[field], value: security?.[field] }]));
}

/** The first alternative whose values are all there; without one the request carries no credential. */
export function resolveSecurity(
  ...alternatives: readonly (readonly SecurityInput[])[]
): ResolvedSecurity | null {
  const chosen = alternatives.find((inputs) => inputs.every(({ value }) => value));
  if (!chosen) return null;
  const resolved: ResolvedSecurity = { basic: {}, headers: {}, cookies: {}, queryParams: {} };
  for (const { fieldName, type, value } of chosen) {
    if (type === "apiKey:cookie") resolved.cookies[fieldName] = value as string;
    else resolved.headers[fieldName] = type === "http:bearer" ? bearer(value as string) : (value as string);
  }
  return resolved;
}

function bearer(token: string): string {
  return /^bearer /i.test(token) ? token : `Bearer ${token}`;
}
