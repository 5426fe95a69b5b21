/*
 * Finds out where a person signs in to a server, starting from nothing but the server's URL. It
 * first looks for metadata of the protected resource, which names an authorization server, and
 * then for the metadata of that server; without the former, the origin of the server URL stands
 * in. An address that gives no record leads on to the next one, while a record that contradicts
 * what was asked ends the discovery with an OauthError. Addresses that come from a server are
 * checked by assertOauthUrl before they are used.
 */
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asString, type JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import { assertOauthUrl, fetchJson, OauthError } from "./oauth-request.ts";

/**
 * Bounds what a server can make us keep: of 70 scopes, the first 64 stay.
 */
const MAX_LIST = 64;

/** Where to sign in to a server, and for which resource. */
export interface OauthDiscovery {
  issuer: string;
  authorizationEndpoint: string;
  tokenEndpoint: string;
  registrationEndpoint?: string;
  resource: string;
  scopes?: string[];
}

/** `resourceMetadataUrl` is what the server itself named when it refused us. */
export async function discoverOauth(
  serverUrl: string,
  resourceMetadataUrl: string | undefined,
  signal?: AbortSignal,
): Promise<OauthDiscovery> {
  assertOauthUrl(serverUrl, serverUrl, t("a URL do servidor", "the server URL"));
  const described = await fetchProtectedResourceMetadata(serverUrl, resourceMetadataUrl, signal);
  // A server without resource metadata is taken to be its own authorization server, at the root of
  // its origin.
  const issuer = described?.authorizationServer ?? new URL(serverUrl).origin;
  const discovery = await fetchAuthorizationServerMetadata(issuer, serverUrl, signal);
  if (!discovery) {
    throw new OauthError(
      t(
        "O servidor não publica metadados OAuth; conecte com um token.",
        "The server doesn't publish OAuth metadata; connect with a token.",
      ),
    );
  }
  // The authorization server's list of scopes goes first; the resource's list counts when there is
  // no other.
  const scopes = discovery.scopes ?? described?.scopes;
  // Without resource metadata, the resource stays the server URL that
  // fetchAuthorizationServerMetadata filled in.
  return { ...discovery, ...(described && { resource: described.resource }), ...(scopes && { scopes }) };
}

interface ResourceMetadata {
  resource: string;
  authorizationServer: string;
  scopes: string[] | undefined;
}

async function fetchProtectedResourceMetadata(
  serverUrl: string,
  named: string | undefined,
  signal: AbortSignal | undefined,
): Promise<ResourceMetadata | undefined> {
  // The server chose this address freely, so it is checked before a request goes there.
  if (named) assertOauthUrl(named, serverUrl, t("o resource_metadata", "the resource_metadata"));
  const { origin, pathname } = new URL(serverUrl);
  const places = [
    ...(named ? [named] : []),
    wellKnown(origin, "oauth-protected-resource", pathname),
    wellKnown(origin, "oauth-protected-resource"),
  ];
  // The set drops repeated places: for a server at the root, the address with the path and the one
  // without are the same.
  for (const place of new Set(places)) {
    const body = await fetchMetadata(place, "resource metadata", signal);
    const resource = asString(body?.resource);
    const [authorizationServer] = stringList(body?.authorization_servers) ?? [];
    // A record without a resource or an authorization server counts as absent, and the next place
    // is tried.
    if (resource === null || authorizationServer === undefined) continue;
    // This throws instead of going on, so that a token is never requested for a resource that the
    // server isn't part of.
    if (!coversServer(resource, serverUrl)) {
      throw new OauthError(
        t(
          "Os metadados do recurso protegido não correspondem ao servidor.",
          "The protected resource metadata doesn't match the server.",
        ),
      );
    }
    return { resource, authorizationServer, scopes: stringList(body?.scopes_supported) };
  }
  return undefined;
}

/** Whether the server lies at or below the resource. */
function coversServer(resource: string, serverUrl: string): boolean {
  if (!URL.canParse(resource)) return false;
  const [outer, inner] = [new URL(resource), new URL(serverUrl)];
  // The closing slash makes whole path segments count. A resource at /mcp covers /mcp/a, since
  // "/mcp/a/" starts with "/mcp/", but not /mcp2. A resource at the root gives "/" and covers the
  // whole origin.
  const folder = ({ pathname }: URL) => `${withoutSlash(pathname)}/`;
  return outer.origin === inner.origin && folder(inner).startsWith(folder(outer));
}

async function fetchAuthorizationServerMetadata(
  issuer: string,
  serverUrl: string,
  signal: AbortSignal | undefined,
): Promise<OauthDiscovery | undefined> {
  const what = t("o servidor de autorização", "the authorization server");
  assertOauthUrl(issuer, serverUrl, what);
  const { origin, pathname } = new URL(issuer);
  const path = withoutSlash(pathname);
  const oidc = "openid-configuration";
  // Each place is paired with the issuer that its record has to declare. For an issuer with the
  // path /t1, three places expect the origin with /t1; the two at the root follow and expect the
  // bare origin. An issuer without a path has just those two.
  const places = [
    ...(path === ""
      ? []
      : [
          [wellKnown(origin, "oauth-authorization-server", path), origin + path],
          [wellKnown(origin, oidc, path), origin + path],
          [`${origin}${path}/.well-known/${oidc}`, origin + path],
        ]),
    [wellKnown(origin, "oauth-authorization-server"), origin],
    [wellKnown(origin, oidc), origin],
  ] as const;
  for (const [place, expected] of places) {
    const body = await fetchMetadata(place ?? "", "metadata", signal);
    if (!body) continue;
    const declared = asString(body.issuer);
    // A trailing slash makes no difference, but any other deviation ends the search, even if later
    // places are left.
    if (declared === null || withoutSlash(declared) !== expected) {
      throw new OauthError(
        t(
          "Os metadados do servidor de autorização declaram outro emissor.",
          "The authorization server metadata declares another issuer.",
        ),
      );
    }
    const authorizationEndpoint = asString(body.authorization_endpoint);
    const tokenEndpoint = asString(body.token_endpoint);
    const registrationEndpoint = asString(body.registration_endpoint);
    if (authorizationEndpoint === null || tokenEndpoint === null) {
      throw new OauthError(
        t(
          "Os metadados do servidor de autorização estão incompletos.",
          "The authorization server metadata is incomplete.",
        ),
      );
    }
    // The record could name any address here, and these will receive the code, the client's data
    // or the person's browser. Registration is optional, so null is passed over.
    for (const endpoint of [authorizationEndpoint, tokenEndpoint, registrationEndpoint]) {
      if (endpoint !== null) assertOauthUrl(endpoint, serverUrl, what);
    }
    const scopes = stringList(body.scopes_supported);
    // The issuer is kept without its trailing slash, which the comparison with the callback's
    // issuer in the sign-in relies on.
    return {
      ...{ issuer: withoutSlash(declared), authorizationEndpoint, tokenEndpoint, resource: serverUrl },
      ...(registrationEndpoint !== null && { registrationEndpoint }),
      ...(scopes && { scopes }),
    };
  }
  return undefined;
}

/** The record at this address; undefined when there is none there and the next address should be tried. */
async function fetchMetadata(
  place: string,
  what: string,
  signal: AbortSignal | undefined,
): Promise<JsonRecord | undefined> {
  try {
    const { status, body } = await fetchJson(place, {}, signal);
    // Another status, a redirect included, or a body that isn't a record gives undefined.
    return (status === 200 && body) || undefined;
  } catch (error) {
    // A cancelled sign-in must not go on to the next address. A request that merely ran out of its
    // own time does, as the caller's signal isn't aborted then.
    signal?.throwIfAborted();
    // Some services have the person's key in the path.
    log("mcp", `${what} unreachable at ${/^\w+:\/\/[^/]+/.exec(place)}:`, errorMessage(error));
    return undefined;
  }
}

/**
 * The suffix stands between the origin and the path: a path of /t1/ ends up as
 * "/.well-known/<suffix>/t1".
 */
const wellKnown = (origin: string, suffix: string, path = "") =>
  `${origin}/.well-known/${suffix}${withoutSlash(path)}`;

export const withoutSlash = (text: string) => text.replace(/\/+$/, "");

function stringList(value: unknown): string[] | undefined {
  // Items that aren't text are left out without an error.
  const texts = (asArray(value) ?? []).flatMap((item) => asString(item) ?? []);
  // An empty list becomes undefined, so callers can fall back with ?? and leave the field out.
  return texts.length > 0 ? texts.slice(0, MAX_LIST) : undefined;
}
