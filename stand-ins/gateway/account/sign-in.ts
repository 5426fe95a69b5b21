/*
 * Implements sign-in by device code: a program asks for a pair of codes, a person decides on the
 * page, and the program polls until it gets a token. The attempts in memory connect these steps;
 * the program knows one by its device code and the person by its user code. An attempt starts as
 * pending, is decided at most once, and leaves the list when a poll collects the decision or when
 * a new attempt clears out expired ones.
 */
import { randomInt, randomUUID } from "node:crypto";
import { str } from "../../../src/shared/text/json-values.ts";
import { type Answer, type Exchange, jsonBody, type Routes } from "../route.ts";
import { signInPage } from "./sign-in-page.ts";

const PATH = "/api/v1/authentication";
const CLIENT = "vorq-code";
const GRANT = "urn:ietf:params:oauth:grant-type:device_code";
const SCOPES = new Set(["read:sandbox", "write:sandbox"]);
const LIFETIME_SECONDS = 600;
const POLL_SECONDS = 1;
/** Letters that can't be confused when a code is read aloud. */
const CODE_LETTERS = "BCDFGHJKLMNPQRSTVWXZ";

interface Attempt {
  deviceCode: string;
  userCode: string;
  decision: "pending" | "approved" | "refused";
  /**
   * In milliseconds, as Date.now() counts, while the client is told the lifetime in seconds.
   */
  expires: number;
}

/** Sign-in by device code. Sessions are recognized by the form of their token, so they stay valid after a restart. */
export class SignIn {
  #attempts: Attempt[] = [];

  /**
   * The origin is a function because it is read at each request, so the routes can be built before
   * the address is known.
   */
  routes(origin: () => string): Routes {
    const open = (answer: (exchange: Exchange) => Answer) => ({ credential: "none" as const, answer });
    const account = (json: unknown) => ({ credential: "account" as const, answer: () => ({ json }) });
    return {
      [`POST ${PATH}/device/code`]: open((exchange) => this.#begin(exchange, origin())),
      [`POST ${PATH}/device/token`]: open((exchange) => this.#poll(exchange)),
      [`GET ${PATH}/get-session`]: account({
        user: { id: "practice-user", email: "practice@localhost", name: "Practice" },
        session: { activeOrganizationId: "practice-organization", activeTeamId: "practice-team" },
      }),
      [`GET ${PATH}/organization/list`]: account([{ id: "practice-organization", name: "Practice" }]),
      [`GET ${PATH}/organization/list-user-teams`]: account([
        { id: "practice-team", organizationId: "practice-organization", name: "Practice" },
      ]),
      [`POST ${PATH}/sign-out`]: account({ success: true }),
      "GET /device": open(({ url }) => this.#page(url.searchParams.get("user_code") ?? "")),
      "POST /device": open(({ body }) => {
        const form = new URLSearchParams(body.toString("utf8"));
        const code = form.get("user_code") ?? "";
        this.decide(form.get("decision") === "refuse" ? "refused" : "approved", code);
        // The decided attempt stays in the list until the program polls, so this lookup finds it
        // and the page shows the outcome.
        return this.#page(code);
      }),
    };
  }

  /** Approves or refuses the sign-in with this code, or the newest one; false when none is pending. */
  decide(decision: "approved" | "refused", userCode?: string): boolean {
    // Only a missing code selects the newest attempt. An empty one from the form is searched for
    // like any other and matches nothing.
    const attempt = userCode === undefined ? this.#attempts.at(-1) : this.#find(userCode);
    // A decision is final: a second one returns false and leaves the first in place.
    if (attempt?.decision !== "pending" || isOver(attempt)) return false;
    attempt.decision = decision;
    return true;
  }

  #begin(exchange: Exchange, origin: string): Answer {
    const body = jsonBody(exchange);
    if (body.client_id !== CLIENT) return oauthError("invalid_client", `client_id must be ${CLIENT}`);
    // Splitting an empty scope gives one empty string, which the filter removes, so a request
    // without scopes is accepted.
    const scopes = str(body.scope).split(" ").filter(Boolean);
    if (!scopes.every((scope) => SCOPES.has(scope))) return oauthError("invalid_scope", "an unknown scope");
    const letters = () =>
      Array.from({ length: 4 }, () => CODE_LETTERS[randomInt(CODE_LETTERS.length)]).join("");
    const attempt: Attempt = {
      deviceCode: randomUUID(),
      userCode: `${letters()}-${letters()}`,
      decision: "pending",
      expires: Date.now() + LIFETIME_SECONDS * 1000,
    };
    // Expired attempts are dropped here, which keeps the list short. The new one goes last,
    // because decide takes the last as the newest.
    this.#attempts = [...this.#attempts.filter((one) => !isOver(one)), attempt];
    return {
      json: {
        device_code: attempt.deviceCode,
        user_code: attempt.userCode,
        verification_uri: `${origin}/device`,
        verification_uri_complete: `${origin}/device?user_code=${attempt.userCode}`,
        expires_in: LIFETIME_SECONDS,
        interval: POLL_SECONDS,
      },
    };
  }

  #poll(exchange: Exchange): Answer {
    const body = jsonBody(exchange);
    if (body.grant_type !== GRANT) return oauthError("unsupported_grant_type", `grant_type must be ${GRANT}`);
    if (body.client_id !== CLIENT) return oauthError("invalid_client", `client_id must be ${CLIENT}`);
    const attempt = this.#attempts.find((one) => one.deviceCode === body.device_code);
    if (!attempt || isOver(attempt)) return oauthError("expired_token", "the code is unknown or has expired");
    // The attempt stays in the list here, so the client can repeat the same poll until someone
    // decides.
    if (attempt.decision === "pending") return oauthError("authorization_pending", "nobody has decided yet");
    // A code can be used only once.
    this.#attempts = this.#attempts.filter((one) => one !== attempt);
    // The attempt is already gone at this point, so another poll after a refusal gets
    // expired_token.
    if (attempt.decision === "refused") return oauthError("access_denied", "the sign-in was refused");
    // The token isn't stored. The credential check knows a session by this prefix, so changing it
    // here alone would make new sessions invalid.
    const token = `practice-${randomUUID()}`;
    return { json: { access_token: token, session_cookie: token, token_type: "Bearer" } };
  }

  #find(userCode: string): Attempt | undefined {
    // Typed codes may have outer spaces or small letters: " bcdf-ghjk " finds "BCDF-GHJK". The
    // hyphen is needed.
    const wanted = userCode.trim().toUpperCase();
    return this.#attempts.find((one) => one.userCode === wanted && !isOver(one));
  }

  #page(userCode: string): Answer {
    // An unknown or expired code gives an undefined decision, for which the page asks for a code
    // again.
    return { html: signInPage(userCode, this.#find(userCode)?.decision) };
  }
}

function isOver({ expires }: Attempt): boolean {
  return Date.now() >= expires;
}

function oauthError(error: string, description: string): Answer {
  return { status: 400, json: { error, error_description: description } };
}
