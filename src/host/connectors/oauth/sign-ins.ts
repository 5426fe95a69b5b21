/*
 * Takes a person through an OAuth sign-in, from the first refusal of the server to a credential
 * handed to the status. start opens a flow, agrees on the endpoints, the client and the local
 * port, and answers once the browser was asked to open; #finish goes on in the background, waiting
 * for the callback and exchanging its code for a token. The flows in the map are the shared state:
 * a flow counts as alive while it is the map's entry for its name. An ended flow can no longer
 * change the server's state, however late its steps fail.
 */
import { createHash, randomBytes } from "node:crypto";
import type { McpLoginStart } from "../../../shared/connectors/connector-records.ts";
import type { McpServerEntry } from "../../../shared/connectors/server-entry.ts";
import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { hostEnvironment } from "../../environment/environment.ts";
import { deferred } from "../../waiting/deferred.ts";
import type { AuthTransition, ConnectorStatus } from "../connector-status.ts";
import { type McpProbeResult, probeServer } from "../probe/probe-client.ts";
import { noUrl } from "../probe/probe-failure.ts";
import { readOauthCredential } from "../servers/credentials-file.ts";
import { CALLBACK_PATH, type Callback, type CallbackListener, listenCallback } from "./callback-listener.ts";
import { discoverOauth, type OauthDiscovery, withoutSlash } from "./discovery.ts";
import { assertOauthUrl, OauthError } from "./oauth-request.ts";
import { type OauthClient, registerOauthClient, tokenRequest } from "./token-request.ts";

const LOGIN_TIMEOUT_MS = 300_000;

/** The server that a sign-in is for. */
export interface SignInTarget {
  entry: McpServerEntry;
  /** The server's answer to a request without a credential, if it was asked before. */
  asked?: McpProbeResult;
}

/** One sign-in that is under way. */
interface Flow {
  name: string;
  /**
   * Goes out in the authorization URL and has to come back in the callback, or the listener turns
   * the request away.
   */
  state: string;
  abort: AbortController;
  /**
   * Absent until the port is open, so a flow can end without one.
   */
  listener?: CallbackListener;
  /**
   * Set once the agreement stands; until then reopen has nothing to show.
   */
  authorizationUrl?: string;
  callback: Promise<Callback>;
  returned(callback: Callback): void;
  giveUp(error: Error): void;
  timer: NodeJS.Timeout;
}

/** All that is needed to exchange the code for a token. */
interface Agreement {
  entry: McpServerEntry;
  serverUrl: string;
  discovery: OauthDiscovery;
  client: OauthClient;
  redirectUri: string;
  /**
   * Stored with the credential, so that the next sign-in can ask for the same port.
   */
  redirectPort: number;
  /**
   * Its hash goes into the authorization URL, and the value itself goes out with the token
   * request, which ties the two together.
   */
  verifier: string;
}

/** The person's sign-ins to connectors, in the browser; one for each server at a time. */
export class SignIns {
  readonly #status: ConnectorStatus;
  readonly #timeoutMs: number;
  readonly #flows = new Map<string, Flow>();

  constructor(status: ConnectorStatus, timeoutMs = LOGIN_TIMEOUT_MS) {
    this.#status = status;
    this.#timeoutMs = timeoutMs;
  }

  isActive(name: string): boolean {
    return this.#flows.has(name);
  }

  /** Answers once the browser was asked to open; the server's state shows how it goes on. */
  async start(name: string, prepare: (signal: AbortSignal) => Promise<SignInTarget>): Promise<McpLoginStart> {
    // An earlier flow for this name is ended first. That sets "needs-login" for a moment, which
    // "pending" below replaces.
    this.cancel(name);
    // The flow is in the map before the state changes, so isActive already says true when the
    // status asks.
    const flow = this.#openFlow(name);
    this.#status.setAuthState(name, { state: "pending" });
    try {
      const agreement = await this.#agree(flow, await prepare(flow.abort.signal));
      // The person may have cancelled during the last step of the agreement; without this check
      // the browser would open for a sign-in that has ended.
      flow.abort.signal.throwIfAborted();
      flow.authorizationUrl = authorizationUrl(flow, agreement);
      // Not awaited, since it lasts until the person is done in the browser. It catches its own
      // errors and turns them into the server's state.
      void this.#finish(flow, agreement);
      return { authorizationUrl: flow.authorizationUrl, opened: await openPage(flow.authorizationUrl) };
    } catch (error) {
      // Whatever error the abort set off, the caller is told that the sign-in was cancelled. The
      // state is left alone, because a newer flow may own it by now.
      if (flow.abort.signal.aborted) throw cancelled();
      // Does nothing if #checkRefusal has settled the flow as "not-required" already, so that
      // state isn't overwritten by an error.
      this.#settle(flow, { state: "error", error: errorMessage(error) });
      throw error;
    }
  }

  /** Shows the page of a sign-in that is under way once more; undefined when there is none yet. */
  async reopen(name: string): Promise<McpLoginStart | undefined> {
    const url = this.#flows.get(name)?.authorizationUrl;
    return url === undefined ? undefined : { authorizationUrl: url, opened: await openPage(url) };
  }

  cancel(name: string): void {
    const flow = this.#flows.get(name);
    if (!flow) return;
    this.#end(flow);
    this.#status.setAuthState(name, { state: "needs-login" });
  }

  /** Ends all sign-ins without a message, at the end of the program. */
  dispose(): void {
    for (const flow of [...this.#flows.values()]) this.#end(flow);
  }

  #openFlow(name: string): Flow {
    const { promise, resolve, reject } = deferred<Callback>();
    // The time may run out before the promise is awaited.
    promise.catch(() => undefined);
    // The time, 300,000 ms or five minutes by default, runs from the opening of the flow,
    // discovery included. It rejects the callback without aborting anything, and #finish reports
    // that when it awaits the promise. Once the callback has come, the rejection has no effect.
    const timer = setTimeout(() => reject(new OauthError(browserTooLate())), this.#timeoutMs);
    // A sign-in that nobody finishes must not keep the process running.
    timer.unref();
    const state = randomBytes(32).toString("base64url");
    const abort = new AbortController();
    const flow: Flow = { name, state, abort, callback: promise, returned: resolve, giveUp: reject, timer };
    this.#flows.set(name, flow);
    return flow;
  }

  /** Finds out where to sign in, and with which client id. */
  async #agree(flow: Flow, { entry, asked }: SignInTarget): Promise<Agreement> {
    const { signal } = flow.abort;
    // The preparation may have come through although the flow was cancelled meanwhile.
    signal.throwIfAborted();
    const { url: serverUrl } = entry;
    if (!serverUrl) throw noUrl();
    // An answer that the caller already has saves a second request without a credential.
    const refusal = asked ?? (await probeServer(entry, { signal }));
    signal.throwIfAborted();
    this.#checkRefusal(flow, refusal);
    const discovery = await discoverOauth(serverUrl, refusal.resourceMetadataUrl, signal);
    // 32 random bytes give 43 characters in base64url, the shortest verifier that PKCE permits.
    const verifier = randomBytes(32).toString("base64url");
    return { entry, serverUrl, discovery, verifier, ...(await this.#listen(flow, discovery)) };
  }

  #checkRefusal(flow: Flow, { ok, authRequired, error }: McpProbeResult): void {
    // The server answered without a credential. The flow is settled here, and the error then just
    // tells the caller why no browser opens.
    if (ok) {
      this.#settle(flow, { state: "not-required" });
      throw new OauthError(
        t("Este servidor não exige autenticação.", "This server doesn't require a sign-in."),
      );
    }
    // Only a server that asks for authentication is worth a discovery; a failure of another kind
    // is passed on with its own message.
    if (!authRequired) {
      throw new OauthError(error ?? t("O servidor não respondeu.", "The server didn't answer."));
    }
  }

  async #listen(
    flow: Flow,
    discovery: OauthDiscovery,
  ): Promise<Pick<Agreement, "client" | "redirectUri" | "redirectPort">> {
    const { signal } = flow.abort;
    const listen = async (port?: number) => {
      const listener = await listenCallback(flow.state, flow.returned, port);
      // A cancellation while the port was being opened found no listener in the flow to close, so
      // it has to be closed here or the port would stay taken.
      if (signal.aborted) listener.close();
      signal.throwIfAborted();
      flow.listener = listener;
      return listener.port;
    };
    // Reusing the client saves a registration, but its redirect address contains the port, so that
    // very port has to be free.
    const known = knownClient(flow.name, discovery);
    if (known) {
      try {
        await listen(known.redirectPort);
        return known;
      } catch {
        // The client is registered for this port alone, and another program has the port now: register a new one.
        signal.throwIfAborted();
      }
    }
    const redirectPort = await listen();
    const redirectUri = `http://127.0.0.1:${redirectPort}${CALLBACK_PATH}`;
    const client = await registerOauthClient(discovery, redirectUri, signal);
    return { client, redirectUri, redirectPort };
  }

  async #finish(flow: Flow, agreement: Agreement): Promise<void> {
    const { name, abort } = flow;
    const { entry, discovery, client, redirectUri, redirectPort, serverUrl, verifier } = agreement;
    try {
      // Rejects when the time runs out or the flow is ended, which leads to the catch below.
      const callback = await flow.callback;
      if ("error" in callback) throw new OauthError(authorizationRefused(callback.error));
      // A hostile server may have sent the person to an honest server's page, to get a code meant for that one.
      if (callback.issuer !== undefined && withoutSlash(callback.issuer) !== discovery.issuer) {
        throw new OauthError(authorizationRefused(t("respondeu outro servidor", "another server answered")));
      }
      // The redirect address and the client id have to be the ones in the authorization URL, since
      // the code was issued for them. The secret is left out for a client that has none.
      const token = await tokenRequest(
        discovery.tokenEndpoint,
        {
          ...{ grant_type: "authorization_code", code: callback.code, redirect_uri: redirectUri },
          ...{ client_id: client.clientId, code_verifier: verifier, resource: discovery.resource },
          ...(client.clientSecret !== undefined && { client_secret: client.clientSecret }),
        },
        abort.signal,
      );
      // Asks the server with the new token before it is kept, which shows whether the token is
      // accepted and brings the tools along.
      const { ok, tools, authRequired, error } = await probeServer(entry, {
        authorization: `Bearer ${token.accessToken}`,
        signal: abort.signal,
        apps: hostEnvironment().mcpApps === true,
      });
      if (authRequired) {
        throw new OauthError(
          t("O servidor recusou o token recém-emitido.", "The server refused the freshly issued token."),
        );
      }
      // A failure other than a refusal doesn't undo the sign-in: the token was issued, so the
      // server counts as connected, merely without a list of tools.
      if (!ok) log("mcp", `post-login probe of ${name} failed:`, error);
      const { tokenEndpoint, authorizationEndpoint, registrationEndpoint, resource } = discovery;
      // Besides the token this holds the endpoints, the client and the port, which knownClient
      // compares and reuses at the next sign-in.
      const credential = {
        ...{ serverUrl, tokenEndpoint, authorizationEndpoint, resource, redirectUri, redirectPort },
        ...(registrationEndpoint !== undefined && { registrationEndpoint }),
        ...{ ...client, ...token },
      };
      this.#settle(flow, { state: "connected", credential, ...(ok && { tools }) });
    } catch (error) {
      this.#settle(flow, { state: "error", error: errorMessage(error) });
    }
  }

  /** Ends the sign-in with this outcome, unless it has ended already. */
  #settle(flow: Flow, outcome: AuthTransition): void {
    // Compares the flow itself and not just the name: a new sign-in to the same server may have
    // taken its place, and the late outcome of the old one must not replace its state.
    if (this.#flows.get(flow.name) !== flow) return;
    this.#close(flow);
    this.#status.setAuthState(flow.name, outcome);
  }

  #end(flow: Flow): void {
    // The flow leaves the map here, so #settle ignores the errors that the next two calls set off.
    this.#close(flow);
    // The abort stops requests under way, while giveUp wakes a #finish that is waiting for the
    // browser; a flow can be at either point.
    flow.abort.abort(cancelled());
    flow.giveUp(cancelled());
  }

  #close(flow: Flow): void {
    clearTimeout(flow.timer);
    flow.listener?.close();
    this.#flows.delete(flow.name);
  }
}

/** The client of an earlier sign-in at the same authorization server. */
function knownClient(name: string, { tokenEndpoint, registrationEndpoint }: OauthDiscovery) {
  const stored = readOauthCredential(name);
  // A credential without a port can't be tied to a redirect address, so a new client is
  // registered.
  if (!stored?.redirectPort) return undefined;
  // A client id is valid just where it was registered. A trailing slash on the token endpoint is
  // ignored; the registration endpoints must be identical, and two absent ones count as equal.
  const isSame =
    withoutSlash(stored.tokenEndpoint) === withoutSlash(tokenEndpoint) &&
    stored.registrationEndpoint === registrationEndpoint;
  if (!isSame) return undefined;
  const { clientId, clientSecret, redirectPort } = stored;
  return {
    client: { clientId, ...(clientSecret !== undefined && { clientSecret }) },
    redirectPort,
    redirectUri: stored.redirectUri ?? `http://127.0.0.1:${redirectPort}${CALLBACK_PATH}`,
  };
}

function authorizationUrl({ state }: Flow, agreement: Agreement): string {
  const { discovery, client, redirectUri, serverUrl, verifier } = agreement;
  const { authorizationEndpoint, resource, scopes } = discovery;
  // Checked once more right before the address goes to the browser.
  assertOauthUrl(
    authorizationEndpoint,
    serverUrl,
    t("o endpoint de autorização", "the authorization endpoint"),
  );
  const url = new URL(authorizationEndpoint);
  const parameters = {
    ...{ response_type: "code", client_id: client.clientId, redirect_uri: redirectUri, state },
    code_challenge: createHash("sha256").update(verifier).digest("base64url"),
    ...{ code_challenge_method: "S256", resource },
    ...(scopes && { scope: scopes.join(" ") }),
  };
  // set replaces a parameter of the same name that the endpoint's own query may have and leaves
  // its other parameters in place.
  for (const [name, value] of Object.entries(parameters)) url.searchParams.set(name, value);
  return url.href;
}

async function openPage(url: string): Promise<boolean> {
  try {
    return await hostEnvironment().openExternal(url);
  } catch (error) {
    // A browser that doesn't open isn't the end of the sign-in: the caller gets opened as false
    // along with the URL, and the listener goes on waiting.
    log("mcp", "browser not opened:", errorMessage(error));
    return false;
  }
}

/**
 * Made anew at each call, so the message follows the language in use then.
 */
const cancelled = () => new OauthError(t("Conexão cancelada.", "Connection cancelled."));

const browserTooLate = () =>
  t("O navegador não concluiu a conexão a tempo.", "The browser didn't finish the connection in time.");

const authorizationRefused = (reason: string) =>
  t(`A autorização foi recusada (${reason}).`, `The authorization was refused (${reason}).`);
