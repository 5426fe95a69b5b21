import { setTimeout as sleep } from "node:timers/promises";
import { type DesktopAuthState, IDLE_AUTH_STATE } from "../../shared/account/auth-state.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { boundedFetch } from "../http/bounded-fetch.ts";
import { Superseded } from "./account-failure.ts";
import type { Fetch } from "./account-service.ts";

/** The state of a sign-in, its listeners, and the number of the present attempt. */
export class SignInState {
  /** The page of the present attempt in the form that the browser opens; "" when there is none. */
  pageUrl = "";
  #current = IDLE_AUTH_STATE;
  #attempt = 0;
  readonly #listeners = new Set<(state: DesktopAuthState) => void>();

  get current(): Readonly<DesktopAuthState> {
    return this.#current;
  }

  snapshot(): DesktopAuthState {
    return structuredClone(this.#current);
  }

  onChange(listener: (state: DesktopAuthState) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Calls all listeners at once; they may call back. An error in one reaches neither the others nor the caller. */
  publish(patch: Partial<DesktopAuthState>): void {
    if (patch.signingIn === false) this.pageUrl = "";
    this.#current = { ...this.#current, ...patch };
    const shown = this.snapshot();
    for (const listener of this.#listeners) {
      try {
        listener(shown);
      } catch (error) {
        log("auth", "a change of the account could not be applied:", errorMessage(error));
      }
    }
  }

  /** Starts a new attempt, which makes all earlier ones and checks invalid. */
  supersede(): number {
    this.pageUrl = "";
    this.#attempt++;
    return this.#attempt;
  }

  get attempt(): number {
    return this.#attempt;
  }

  assertCurrent(attempt: number): void {
    if (attempt !== this.#attempt) throw new Superseded();
  }
}

/** The fields when no sign-in is in progress or failed. */
export const AT_REST = { signingIn: false, userCode: "", verificationUrl: "", error: null, errorKind: null };

export interface AuthDependencies {
  /** True when a browser has opened the page. */
  openExternal(url: string): Promise<boolean>;
  fetch: Fetch;
  sleep(milliseconds: number): Promise<void>;
  now(): number;
}

export const defaultAuthDependencies: AuthDependencies = {
  openExternal: async () => false,
  fetch: boundedFetch,
  sleep: (milliseconds) => sleep(milliseconds, undefined, { ref: false }),
  now: Date.now,
};
