import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { claimInTurn } from "../../state/claim.ts";
import { storeRoot } from "../../state/state-directory.ts";
import type { ConnectorStatus } from "../connector-status.ts";
import {
  type McpOauthCredential,
  oauthCredentialFor,
  oauthCredentialMatches,
  readOauthCredential,
  replaceOauthCredentialIfCurrent,
} from "../servers/credentials-file.ts";
import { OauthError } from "./oauth-request.ts";
import { refreshOauthCredential } from "./token-request.ts";

/** A token with less time left is renewed before it is used. */
const TOKEN_EXPIRY_BUFFER_MS = 300_000;
const STORE_ATTEMPTS = 2;
/** A renewal seldom takes longer. */
const RENEWAL_MS = 5000;

/** The access tokens of the person's grants, renewed as needed; each server has one renewal under way at most. */
export class AccessTokens {
  readonly #status: ConnectorStatus;
  readonly #refreshes = new Map<string, Promise<McpOauthCredential | undefined>>();
  /** How long each server's tokens hold, known from the first renewal on. */
  readonly #lifetimes = new Map<string, number>();

  constructor(status: ConnectorStatus) {
    this.#status = status;
  }

  /** A token for this address; undefined when the person has to sign in first. */
  async tokenFor(name: string, serverUrl: string | undefined): Promise<string | undefined> {
    const credential = oauthCredentialFor(name, serverUrl);
    if (!credential || serverUrl === undefined) return undefined;
    const { accessToken, refreshToken, expiresAt = Number.POSITIVE_INFINITY } = credential;
    const holds = () => expiresAt > Date.now();
    // Some tokens hold no longer than that from the start, and would be renewed for every request.
    const lifetime = this.#lifetimes.get(name) ?? Number.POSITIVE_INFINITY;
    const isFresh = expiresAt - Date.now() >= Math.min(TOKEN_EXPIRY_BUFFER_MS, lifetime / 2);
    if (isFresh || (!refreshToken && holds())) return accessToken;
    const renewed = await this.renew(name, accessToken, serverUrl);
    // If the renewal only failed for now, the grant is still stored.
    return renewed ?? (holds() ? oauthCredentialFor(name, serverUrl)?.accessToken : undefined);
  }

  /** A new token in place of one that is about to expire or was refused. */
  async renew(name: string, staleToken: string, serverUrl: string): Promise<string | undefined> {
    if (!oauthCredentialFor(name, serverUrl)) return undefined;
    let refresh = this.#refreshes.get(name);
    if (!refresh) {
      refresh = this.#refresh(name, staleToken).finally(() => this.#refreshes.delete(name));
      this.#refreshes.set(name, refresh);
    }
    const credential = await refresh;
    return credential && oauthCredentialMatches(credential, serverUrl) ? credential.accessToken : undefined;
  }

  /** Many servers end the grant when two workbenches renew it at once, so these take turns. */
  async #refresh(name: string, staleToken: string): Promise<McpOauthCredential | undefined> {
    const letGo = await claimInTurn(join(storeRoot(), `renewal of ${name}`), RENEWAL_MS);
    return this.#refreshAlone(name, staleToken).finally(letGo);
  }

  async #refreshAlone(name: string, staleToken: string): Promise<McpOauthCredential | undefined> {
    const stored = readOauthCredential(name);
    // Another request has renewed it already.
    if (stored?.accessToken !== staleToken) return stored;
    let renewed: McpOauthCredential;
    try {
      renewed = await refreshOauthCredential(stored);
    } catch (error) {
      const current = readOauthCredential(name);
      if (current?.accessToken !== staleToken) return current;
      if (error instanceof OauthError && error.definitive) {
        this.#status.setAuthState(name, { state: "needs-login", error: error.message, dropCredential: true });
      } else log("mcp", `token refresh of ${name} failed:`, errorMessage(error));
      return undefined;
    }
    if (renewed.expiresAt) this.#lifetimes.set(name, renewed.expiresAt - Date.now());
    for (let attempt = 0; attempt < STORE_ATTEMPTS; attempt++) {
      if (replaceOauthCredentialIfCurrent(name, staleToken, renewed)) return renewed;
      const current = readOauthCredential(name);
      if (current?.accessToken !== staleToken) return current;
    }
    log("mcp", `token refresh of ${name} could not be persisted`);
    return renewed;
  }
}
