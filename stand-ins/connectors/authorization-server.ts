/*
 * Plays the server side of an OAuth sign-in with PKCE, entirely in memory. A client reads the two
 * metadata documents, registers, sends the person to `/authorize` and trades the code it gets back
 * for tokens at `/token`. The code links the last two steps through the stored consent, and
 * `admits` then checks requests against the tokens issued. Codes and refresh tokens work once,
 * while access tokens stay valid until `expire` or `revoke`.
 */
import { createHash, randomUUID } from "node:crypto";
import type { IncomingMessage, ServerResponse } from "node:http";
import { text } from "node:stream/consumers";
import { asArray, asRecord, str } from "../../src/shared/text/json-values.ts";

/**
 * What was agreed at `/authorize`, kept under its code until `/token` asks for it.
 */
interface Consent {
  /**
   * The base64url SHA-256 hash of a secret that the client shows only at `/token`.
   */
  challenge: string;
  /**
   * Compared as a string at `/token`, so the client must repeat it exactly.
   */
  redirectUri: string;
}

/** Simulates a sign-in without an account: registration, a page with one button, and tokens that can be renewed. */
export class AuthorizationServer {
  readonly #consents = new Map<string, Consent>();
  readonly #accessTokens = new Set<string>();
  readonly #refreshTokens = new Set<string>();
  /** The lifetime of access tokens in seconds. */
  lifetime = 3600;

  /**
   * Looks only at whether the token is in the set; `lifetime` is told to the client but ends no
   * token here.
   */
  admits({ headers }: IncomingMessage): boolean {
    return this.#accessTokens.has(str(headers.authorization).replace(/^Bearer /, ""));
  }

  /** Makes all present access tokens invalid. */
  expire(): void {
    // Refresh tokens stay, so a client can get a new access token without asking the person again.
    this.#accessTokens.clear();
  }

  /** Also makes all refresh tokens invalid. */
  revoke(): void {
    this.expire();
    this.#refreshTokens.clear();
  }

  /** False when the address belongs to something else. */
  async answer(origin: string, request: IncomingMessage, response: ServerResponse): Promise<boolean> {
    // `request.url` holds only path and query, so it needs `origin` as a base. The query isn't
    // part of `pathname`, so "/authorize?state=x" still matches its case below.
    const url = new URL(request.url ?? "/", origin);
    // Returns true so that a case can answer and report the request as handled in one statement.
    const json = (status: number, value: unknown) => {
      response.writeHead(status, { "content-type": "application/json" }).end(JSON.stringify(value));
      return true;
    };
    switch (`${request.method} ${url.pathname}`) {
      case "GET /.well-known/oauth-protected-resource":
        return json(200, { resource: origin, authorization_servers: [origin] });
      case "GET /.well-known/oauth-authorization-server":
        return json(200, {
          issuer: origin,
          authorization_endpoint: `${origin}/authorize`,
          token_endpoint: `${origin}/token`,
          registration_endpoint: `${origin}/register`,
          scopes_supported: ["tasks"],
        });
      // Nothing is stored: the id is new each time, and the later steps go by the code and its
      // consent. A body that isn't JSON makes `answer` reject.
      case "POST /register": {
        const redirects = asArray(asRecord(JSON.parse(await text(request)))?.redirect_uris);
        return json(201, { client_id: randomUUID(), redirect_uris: redirects });
      }
      case "GET /authorize":
        this.#authorize(url, response);
        return true;
      // The body is form-encoded, unlike the JSON of `/register`.
      case "POST /token": {
        const answer = this.#token(new URLSearchParams(await text(request)));
        return json("error" in answer ? 400 : 200, answer);
      }
      default:
        return false;
    }
  }

  /**
   * Runs twice for a sign-in: first without a `decision`, which shows the page, then with the one
   * that the pressed button adds.
   */
  #authorize({ searchParams }: URL, response: ServerResponse): void {
    const redirectUri = searchParams.get("redirect_uri") ?? "";
    const decision = searchParams.get("decision");
    if (!decision) {
      response.writeHead(200, { "content-type": "text/html; charset=utf-8" }).end(consentPage(searchParams));
      return;
    }
    // Setting parameters on the parsed address keeps a query that it already has. `state` goes
    // back unchanged after either decision, so the client can match the reply to its request.
    const back = new URL(redirectUri);
    back.searchParams.set("state", searchParams.get("state") ?? "");
    if (decision === "allow") {
      const code = randomUUID();
      this.#consents.set(code, { challenge: searchParams.get("code_challenge") ?? "", redirectUri });
      back.searchParams.set("code", code);
    } else back.searchParams.set("error", "access_denied");
    response.writeHead(302, { location: back.href }).end();
  }

  #token(form: URLSearchParams) {
    if (form.get("grant_type") === "refresh_token") {
      // `delete` tells whether the token was there, so checking and using it up are one step; a
      // second use gets "invalid_grant".
      if (!this.#refreshTokens.delete(form.get("refresh_token") ?? "")) return { error: "invalid_grant" };
      return this.#issue();
    }
    const code = form.get("code") ?? "";
    const consent = this.#consents.get(code);
    // Removed before the check, so a failed attempt uses up the code too.
    this.#consents.delete(code);
    const proof = createHash("sha256")
      .update(form.get("code_verifier") ?? "")
      .digest("base64url");
    // For an unknown code `consent` is undefined, which never equals the string `proof`, so
    // `consent.redirectUri` isn't reached.
    const isProven = consent?.challenge === proof && consent.redirectUri === form.get("redirect_uri");
    return isProven ? this.#issue() : { error: "invalid_grant" };
  }

  /**
   * Adds a new pair and leaves earlier access tokens valid, also after a renewal.
   */
  #issue() {
    const [access, refresh] = [randomUUID(), randomUUID()];
    this.#accessTokens.add(access);
    this.#refreshTokens.add(refresh);
    return {
      access_token: access,
      refresh_token: refresh,
      token_type: "Bearer",
      expires_in: this.lifetime,
      scope: "tasks",
    };
  }
}

function consentPage(parameters: URLSearchParams): string {
  // The values come from the address and stand inside quoted attributes, so a quotation mark has
  // to become `&#34;` or it would end the attribute.
  const escaped = (value: string) => value.replace(/[&<>"]/g, (letter) => `&#${letter.charCodeAt(0)};`);
  // Submitting the form replaces the query of the address, so each parameter is carried along as a
  // hidden field; otherwise the second visit would lack `redirect_uri`, `state` and the challenge.
  const hidden = [...parameters].map(
    ([name, value]) => `<input type="hidden" name="${escaped(name)}" value="${escaped(value)}">`,
  );
  return `<!doctype html>
<html lang="pt-BR">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>Tarefas / Tasks</title>
<style>
  :root { color-scheme: light dark }
  body { font: 16px/1.5 system-ui, sans-serif; display: grid; place-items: center; min-height: 90vh; margin: 0 16px }
  main { max-width: 26rem; text-align: center }
  button { font: inherit; padding: .6rem 1.4rem; border-radius: 8px; border: 1px solid #8886; margin: .25rem }
  .primary { background: #2a6b90; border-color: #2a6b90; color: #fff }
</style>
<main>
<h1>Tarefas</h1>
<p>Permitir que o seu agente leia e escreva tarefas?<br>Allow your agent to read and write tasks?</p>
<form>${hidden.join("")}
<button name="decision" value="allow" class="primary">Permitir / Allow</button>
<button name="decision" value="refuse">Recusar / Refuse</button>
</form>
</main>
</html>`;
}
