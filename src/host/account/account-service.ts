import type { SessionScope, SessionUser } from "../../shared/settings/settings.ts";
import { asArray, asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import { readBoundedText } from "../http/bounded-text.ts";
import { MAX_COOKIE } from "../settings/read-settings.ts";
import { textWithin, userField } from "../settings/session-user.ts";
import { AccountError } from "./account-failure.ts";

const REQUEST_TIMEOUT_MS = 15_000;
const SECURE_COOKIE = "__Secure-vorq-auth-v2.session_token";
const LOCAL_COOKIE = "better-auth.session_token";

export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

export interface AccountAnswer {
  ok: boolean;
  status: number;
  /** Undefined when the body is not JSON, null when it is empty. */
  body: unknown;
}

/** Sends a request and reads the answer within 15 seconds; null when that fails. */
export async function askAccountService(
  fetch: Fetch,
  url: string,
  options: RequestInit,
): Promise<AccountAnswer | null> {
  try {
    const response = await fetch(url, { ...options, signal: AbortSignal.timeout(REQUEST_TIMEOUT_MS) });
    const { ok, status, body } = response;
    return { ok, status, body: parsed(body ? await readBoundedText(body) : "") };
  } catch {
    return null;
  }
}

const parsed = (text: string) => (text.trim() === "" ? null : parseJson(text));

export const accountUrl = (origin: string, action: string): string =>
  `${origin}/api/v1/authentication/${action}`;

/** The header that presents a session; null for a value that is not a single cookie or is too long to be stored. */
export function sessionCookieHeader(origin: string, value: string): string | null {
  if (value === "" || /[;\r\n]/.test(value)) return null;
  return textWithin(`${origin.startsWith("https:") ? SECURE_COOKIE : LOCAL_COOKIE}=${value}`, MAX_COOKIE);
}

/** The session's account with its organization and team. Fails with an `AccountError`. */
export async function fetchSessionUser(fetch: Fetch, origin: string, cookie: string): Promise<SessionUser> {
  const answer = await askAccountService(fetch, accountUrl(origin, "get-session"), { headers: { cookie } });
  if (!answer) throw new AccountError("network");
  if (answer.status === 401) throw new AccountError("unauthorized");
  // A proxy or a starting server may answer with a web page, which says nothing about the session.
  if (!answer.ok || answer.body === undefined) throw new AccountError("session-validation-failed");
  const body = asRecord(answer.body);
  const user = asRecord(body?.user);
  if (!user) throw new AccountError("invalid-session-response");

  const field = (record: JsonRecord | null, key: string) => userField(record?.[key]) ?? "";
  const session = asRecord(body?.session);
  const organizationId = field(session, "activeOrganizationId");
  const teamId = organizationId && field(session, "activeTeamId");
  /** The name of the first matching scope. If this fails, only the name is missing. */
  const scope = async (id: string, action: string, fits: (listed: JsonRecord) => boolean) => {
    if (!id) return null;
    const list = await askAccountService(fetch, accountUrl(origin, action), { headers: { cookie } });
    const listed = (list?.ok && asArray(list.body)) || [];
    const found = listed.map(asRecord).find((entry) => entry?.id === id && fits(entry));
    return { id, name: field(found ?? null, "name") };
  };
  const [organization, team] = await Promise.all([
    scope(organizationId, "organization/list", () => true),
    scope(teamId, "organization/list-user-teams", (listed) => listed.organizationId === organizationId),
  ]);
  const id = field(user, "id");
  return {
    ...(id && { id }),
    email: field(user, "email"),
    name: field(user, "name"),
    ...(organization && { organization }),
    ...(team && { team }),
  };
}

/** The newly read account; names of its organization or team that could not be read are taken from the stored one. */
export function retainKnownScopeNames(
  fresh: SessionUser,
  stored: SessionUser | null | undefined,
): SessionUser {
  const named = (scope: SessionScope | undefined, known: SessionScope | undefined) =>
    scope && scope.name === "" && known?.id === scope.id ? { ...scope, name: known.name } : scope;
  const organization = named(fresh.organization, stored?.organization);
  const team = named(fresh.team, stored?.team);
  return { ...fresh, ...(organization && { organization }), ...(team && { team }) };
}

/** Ends the session on the server, if that can be reached. */
export async function endSession(fetch: Fetch, origin: string, cookie: string): Promise<void> {
  await askAccountService(fetch, accountUrl(origin, "sign-out"), { method: "POST", headers: { cookie } });
}
