/*
 * Obtains OAuth credentials for a connector: it registers a client, exchanges a form for tokens
 * and renews an existing grant. Registration yields the client id that later token forms carry.
 * `refreshOauthCredential` builds such a form from a stored credential, sends it through
 * `tokenRequest` and lays the answer over the old values. Failures raised here are `OauthError`s;
 * those whose message asks the user to connect again also pass `true` as second argument.
 */
import { productName } from "../../../shared/brand/brand-record.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asNumber, asString } from "../../../shared/text/json-values.ts";
import type { McpOauthCredential } from "../servers/credentials-file.ts";
import type { OauthDiscovery } from "./discovery.ts";
import { assertOauthUrl, fetchJson, OauthError } from "./oauth-request.ts";

/** What the authorization server knows this program by. */
export interface OauthClient {
  clientId: string;
  clientSecret?: string;
}

/**
 * Optional fields are left out rather than set to undefined, so spreading an answer over a stored
 * credential never blanks a value that the server didn't repeat.
 */
type TokenAnswer = Pick<McpOauthCredential, "accessToken" | "refreshToken" | "expiresAt" | "scope">;

export async function registerOauthClient(
  { registrationEndpoint, scopes }: OauthDiscovery,
  redirectUri: string,
  signal?: AbortSignal,
): Promise<OauthClient> {
  if (!registrationEndpoint) {
    throw new OauthError(
      t(
        "O servidor de autorização não aceita registro dinâmico de clientes; conecte com um token.",
        "The authorization server doesn't accept dynamic client registration; connect with a token.",
      ),
    );
  }
  const registration = {
    client_name: productName(),
    redirect_uris: [redirectUri],
    grant_types: ["authorization_code", "refresh_token"],
    response_types: ["code"],
    token_endpoint_auth_method: "none",
    ...(scopes && { scope: scopes.join(" ") }),
  };
  const { status, body } = await fetchJson(
    registrationEndpoint,
    {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(registration),
    },
    signal,
  );
  const clientId = asString(body?.client_id);
  // A success status isn't enough: without a `client_id` there is nothing to send in later token
  // requests.
  if ((status !== 200 && status !== 201) || clientId === null) {
    throw new OauthError(
      t(`O registro do cliente OAuth falhou (${status}).`, `OAuth client registration failed (${status}).`),
    );
  }
  const clientSecret = asString(body?.client_secret);
  return { clientId, ...(clientSecret !== null && { clientSecret }) };
}

export async function tokenRequest(
  tokenEndpoint: string,
  form: Record<string, string>,
  signal?: AbortSignal,
): Promise<TokenAnswer> {
  const request = {
    method: "POST",
    headers: { "content-type": "application/x-www-form-urlencoded" },
    body: new URLSearchParams(form).toString(),
  };
  // Any rejection of the fetch ends here, including one caused by `signal`, and is reported
  // without the flag that asks for a new connection.
  const { status, body, isPage } = await fetchJson(tokenEndpoint, request, signal).catch((error) => {
    const reason = errorMessage(error);
    throw new OauthError(
      t(
        `Falha ao contatar o endpoint de token: ${reason}`,
        `Failed to contact the token endpoint: ${reason}`,
      ),
    );
  });
  const error = asString(body?.error);
  // A 401 or 403 that `fetchJson` marks as a page doesn't count as a refusal of the grant. Unless
  // the body names one of the two errors below, it falls through to the general failure, which
  // doesn't ask for a new connection.
  const isRefused = (status === 401 || status === 403) && !isPage;
  if (isRefused || error === "invalid_grant" || error === "invalid_client") {
    throw new OauthError(
      t(
        "A autorização expirou ou foi revogada; conecte novamente.",
        "The authorization expired or was revoked; connect again.",
      ),
      true,
    );
  }
  const accessToken = asString(body?.access_token);
  if (status !== 200 || accessToken === null) {
    // The most telling text wins: the server's description, then its error code, then the bare
    // status, such as "503".
    const description = asString(body?.error_description) ?? error ?? String(status);
    throw new OauthError(
      t(
        `O endpoint de token recusou a solicitação: ${description}`,
        `The token endpoint refused the request: ${description}`,
      ),
    );
  }
  const refreshToken = asString(body?.refresh_token);
  // Seconds, while `expiresAt` is in milliseconds: 3600 gives a time 3,600,000 ms from now. A
  // missing, zero or negative lifetime leaves `expiresAt` out, which means unknown, not expired.
  const lifetime = asNumber(body?.expires_in) ?? 0;
  const scope = asString(body?.scope);
  return {
    accessToken,
    ...(refreshToken !== null && { refreshToken }),
    ...(lifetime > 0 && { expiresAt: Date.now() + lifetime * 1000 }),
    ...(scope !== null && { scope }),
  };
}

/** The same grant with a new access token. */
export async function refreshOauthCredential(
  credential: McpOauthCredential,
  signal?: AbortSignal,
): Promise<McpOauthCredential> {
  const { serverUrl, tokenEndpoint, clientId, clientSecret, refreshToken, resource, scope } = credential;
  if (!refreshToken) {
    throw new OauthError(
      t(
        "A autorização não pode ser renovada; conecte novamente.",
        "The authorization can't be renewed; connect again.",
      ),
      true,
    );
  }
  // Checked before the request, because the form carries the refresh token and perhaps the client
  // secret.
  assertOauthUrl(tokenEndpoint, serverUrl, t("o endpoint de token", "the token endpoint"));
  const answer = await tokenRequest(
    tokenEndpoint,
    {
      ...{ grant_type: "refresh_token", refresh_token: refreshToken, client_id: clientId },
      ...(clientSecret !== undefined && { client_secret: clientSecret }),
      ...(resource !== undefined && { resource }),
      ...(scope !== undefined && { scope }),
    },
    signal,
  );
  // The new token's life span is unknown: the old one no longer applies.
  const { expiresAt: _, ...kept } = credential;
  // The answer comes last so that its values win. If the server sends no new refresh token or
  // scope, the stored one stays in force.
  return { ...kept, ...answer };
}
