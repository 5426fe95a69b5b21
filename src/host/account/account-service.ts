import type { SessionScope, SessionUser } from "../../shared/settings/settings.ts";
import { asArray, asRecord, type JsonRecord, parseJson } from "../../shared/text/json-values.ts";
import { MAX_RECORD_BYTES } from "../gateway/ask-gateway.ts";
import { readBoundedText } from "../http/bounded-text.ts";
import { textWithin } from "../settings/session-user.ts";
import { AccountError } from "./account-failure.ts";

const REQUEST_TIMEOUT_MS = 15_000;
const MAX_USER_FIELD = 512;
const SECURE_COOKIE = "__Secure-vorq-auth-v2.session_token";
const LOCAL_COOKIE = "better-auth.session_token";

export type Fetch = (url: string, options?: RequestInit) => Promise<Response>;

/** How the gateway's account service is asked. */
export interface AccountClient {
  fetch: Fetch;
  /** Refuses overlong texts, and whatever arrives after a code's lifetime. */
  strict: boolean;
}

export interface AccountAnswer {
  ok: boolean;
  status: number;
  /** Undefined for a body that is no JSON, null for an empty one. */
  body: unknown;
}

/** One request, its body included, within 15 seconds; null when it failed. */
export async function askAccountService(
  client: AccountClient,
  url: string,
  options: RequestInit,
  timeoutMs = REQUEST_TIMEOUT_MS,
): Promise<AccountAnswer | null> {
  try {
    const signal = AbortSignal.timeout(Math.max(1, Math.min(REQUEST_TIMEOUT_MS, Math.ceil(timeoutMs))));
    const response = await client.fetch(url, { ...options, signal });
    const { ok, status, body } = response;
    return { ok, status, body: parsed(body ? await readBoundedText(body, MAX_RECORD_BYTES) : "") };
  } catch {
    return null;
  }
}

const parsed = (text: string) => (text.trim() === "" ? null : parseJson(text));

export const accountUrl = (origin: string, action: string): string =>
  `${origin}/api/v1/authentication/${action}`;

/** The header that presents a session; null for a value that would not stay one cookie. */
export function sessionCookieHeader(origin: string, value: string): string | null {
  if (value === "" || /[;\r\n]/.test(value)) return null;
  return `${origin.startsWith("https:") ? SECURE_COOKIE : LOCAL_COOKIE}=${value}`;
}

/** Whose session this is, with organization and team. Fails with an `AccountError`. */
export async function fetchSessionUser(
  client: AccountClient,
  origin: string,
  cookie: string,
): Promise<SessionUser> {
  const answer = await askAccountService(client, accountUrl(origin, "get-session"), { headers: { cookie } });
  if (!answer) throw new AccountError("network");
  if (answer.status === 401) throw new AccountError("unauthorized");
  // A page in place of JSON comes from a proxy or a server that starts: it says nothing about the session.
  if (!answer.ok || answer.body === undefined) throw new AccountError("session-validation-failed");
  const body = asRecord(answer.body);
  const user = asRecord(body?.user);
  if (!user) throw new AccountError("invalid-session-response");

  const field = (record: JsonRecord | null, key: string) =>
    textWithin(record?.[key], client.strict ? MAX_USER_FIELD : Number.POSITIVE_INFINITY) ?? "";
  const session = asRecord(body?.session);
  const organizationId = field(session, "activeOrganizationId");
  const teamId = organizationId && field(session, "activeTeamId");
  /** The name of the first listed scope that fits; a failed look-up costs only the name. */
  const scope = async (id: string, action: string, fits: (listed: JsonRecord) => boolean) => {
    if (!id) return null;
    const list = await askAccountService(client, accountUrl(origin, action), { headers: { cookie } });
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

/** The fresh account, with the stored names of an organization or team whose name could not be read now. */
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

/** Ends the session on the server, as far as it can be reached. */
export async function endSession(client: AccountClient, origin: string, cookie: string): Promise<void> {
  await askAccountService(client, accountUrl(origin, "sign-out"), { method: "POST", headers: { cookie } });
}
