/*
 * Gets a session through a code that the person confirms in the browser: it asks the server for a
 * code, shows it, opens the page, polls for a token, and reads the account with the cookie made
 * from that token. Nothing is stored here; the caller receives origin, cookie header and user
 * together. The caller's assertCurrent runs after the waits, so an overtaken attempt stops by
 * exception before its result is used. Clock, pauses, browser and network all come in through the
 * grant.
 */
import { brand } from "../../shared/brand/brand-record.ts";
import type { SessionUser } from "../../shared/settings/settings.ts";
import { asNumber, asRecord, asString } from "../../shared/text/json-values.ts";
import { log } from "../diagnostics/log.ts";
import {
  type AuthorizationPage,
  authorizationPageFor,
  type DeviceAuthorization,
} from "../gateway/authorization-page.ts";
import { sessionOriginFor } from "../gateway/url-safety.ts";
import { AccountError } from "./account-failure.ts";
import {
  type AccountAnswer,
  accountUrl,
  askAccountService,
  type Fetch,
  fetchSessionUser,
  sessionCookieHeader,
} from "./account-service.ts";

/**
 * Limits each part of a refusal, not the joined text: two full parts and the ": " between them
 * make 402 characters.
 */
const MAX_REFUSAL = 200;

interface DeviceGrant {
  fetch: Fetch;
  sleep(milliseconds: number): Promise<void>;
  /**
   * In milliseconds, on the same scale as sleep; the deadline is computed from it.
   */
  now(): number;
  /** Requested together with the code; left out if the server does not know it. */
  scope?: string;
  /** The person's own page to use instead of the server's. */
  pageOverride?: string;
  /** Throws when a newer operation has taken over. */
  assertCurrent(): void;
  /** Shows the code that the person has to compare or type. */
  show(userCode: string, page: AuthorizationPage): void;
  /**
   * False and a rejection count the same: both end the sign-in as "browser-unavailable".
   */
  openExternal(url: string): Promise<boolean>;
}

interface SignedInSession {
  origin: string;
  cookieHeader: string;
  user: SessionUser;
}

/** Signs in with a code that the person confirms in the browser (RFC 8628). Fails with an `AccountError`. */
export async function signInWithDevice(baseUrl: string, grant: DeviceGrant): Promise<SignedInSession> {
  const origin = sessionOriginFor(baseUrl);
  if (origin === null) throw new AccountError("invalid-server-url");
  const device = await requestDeviceCode(origin, grant);
  grant.assertCurrent();
  const page = authorizationPageFor(device, grant.pageOverride);
  if (!page) throw new AccountError("invalid-device-response");
  // The code has to be on show before the browser comes to the front, because the person compares
  // it with the page.
  grant.show(device.userCode, page);
  if (!(await grant.openExternal(page.url).catch(() => false))) throw new AccountError("browser-unavailable");

  const cookieHeader = sessionCookieHeader(origin, await pollForToken(device, origin, grant));
  // Checked before the cookie is judged, so an overtaken attempt ends as overtaken and not as
  // "token-rejected".
  grant.assertCurrent();
  if (cookieHeader === null) throw new AccountError("token-rejected");
  const user = await fetchSessionUser(grant.fetch, origin, cookieHeader);
  grant.assertCurrent();
  return { origin, cookieHeader, user };
}

async function requestDeviceCode(origin: string, grant: DeviceGrant): Promise<DeviceAuthorization> {
  // JSON.stringify drops an undefined scope, so the request then has no such field at all.
  const ask = (scope?: string) =>
    post(grant, accountUrl(origin, "device/code"), { client_id: brand().gateway.clientId, scope });
  let answer = await ask(grant.scope);
  // Tried again once at most, and only if a scope was sent. The second answer goes through the
  // same check below as a first one would.
  if (grant.scope && !answer.ok && asRecord(answer.body)?.error === "invalid_scope") {
    log(
      "auth",
      "The server rejected the sandbox scopes (invalid_scope); retrying sign-in without them. Sandbox access falls back to the default authorization of the session.",
    );
    answer = await ask();
  }
  if (!answer.ok) throw new AccountError("device-authorization-rejected", refusalOf(answer));

  const body = asRecord(answer.body);
  const deviceCode = asString(body?.device_code);
  const userCode = asString(body?.user_code);
  const verificationUri = asString(body?.verification_uri);
  const verificationUriComplete = asString(body?.verification_uri_complete);
  const expiresIn = asNumber(body?.expires_in);
  const interval = asNumber(body?.interval);
  // Empty strings are refused, but the numbers are only compared with null: an interval of 0
  // passes this test and is raised to 1 second when polling starts. An answer without
  // verification_uri_complete is refused too, although RFC 8628 makes that field optional.
  if (
    !deviceCode ||
    !userCode ||
    !verificationUri ||
    !verificationUriComplete ||
    expiresIn === null ||
    interval === null
  ) {
    throw new AccountError("invalid-device-response");
  }
  return { deviceCode, userCode, verificationUri, verificationUriComplete, expiresIn, interval };
}

/** The server's reason for a refusal. */
function refusalOf({ body }: AccountAnswer): string {
  const { error, error_description } = asRecord(body) ?? {};
  // A part that is no string drops out together with its separator, because flatMap flattens the
  // empty array away.
  return [error, error_description].flatMap((part) => asString(part)?.slice(0, MAX_REFUSAL) ?? []).join(": ");
}

/** Polls until the person has decided or the code has expired; answers the session's token. */
async function pollForToken(
  device: DeviceAuthorization,
  origin: string,
  grant: DeviceGrant,
): Promise<string> {
  // The server's lifetime is held between 1 and 30 minutes: 10 seconds count as 60.
  const deadline = grant.now() + within(device.expiresIn, 60, 1800) * 1000;
  let interval = within(device.interval, 1, 60);
  /** The milliseconds until the code expires; throws once it has. */
  const remaining = () => {
    grant.assertCurrent();
    const left = deadline - grant.now();
    if (left <= 0) throw new AccountError("expired");
    return left;
  };
  for (;;) {
    // The pause never goes past the deadline: with an interval of 60 seconds and 25 left, it lasts
    // 25.
    await grant.sleep(Math.min(interval * 1000, remaining()));
    // Time has passed, so both checks run again; without this a last request would go out for an
    // expired code.
    remaining();
    const answer = await requestDeviceToken(device, origin, grant);
    if (answer.token) return answer.token;
    // The longer interval stays for all later polls: 1 second becomes 6, then 11, up to 60.
    if (answer.slowDown) interval = Math.min(interval + 5, 60);
  }
}

async function requestDeviceToken(
  { deviceCode }: DeviceAuthorization,
  origin: string,
  grant: DeviceGrant,
): Promise<{ token?: string; slowDown?: boolean }> {
  const answer = await post(grant, accountUrl(origin, "device/token"), {
    grant_type: "urn:ietf:params:oauth:grant-type:device_code",
    device_code: deviceCode,
    client_id: brand().gateway.clientId,
  });
  const body = asRecord(answer.body);
  const accessToken = answer.ok && asString(body?.access_token);
  // An access_token is required even when the server also sends a session_cookie, which then takes
  // precedence.
  if (accessToken) return { token: asString(body?.session_cookie) ?? accessToken };
  switch (body?.error) {
    case "authorization_pending":
      return {};
    case "slow_down":
      return { slowDown: true };
    case "access_denied":
      throw new AccountError("access-denied");
    case "expired_token":
      throw new AccountError("expired");
    default:
      throw new AccountError("token-rejected");
  }
}

async function post(
  { fetch }: DeviceGrant,
  url: string,
  body: Record<string, string | undefined>,
): Promise<AccountAnswer> {
  const options = {
    method: "POST",
    headers: { "content-type": "application/json" },
    body: JSON.stringify(body),
  };
  const answer = await askAccountService(fetch, url, options);
  // Also ends a sign-in in the middle of polling; the loop does not go on after a failed
  // connection.
  if (!answer) throw new AccountError("network");
  return answer;
}

const within = (value: number, least: number, most: number) => Math.min(Math.max(value, least), most);
