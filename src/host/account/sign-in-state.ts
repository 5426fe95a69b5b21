import { setTimeout as sleep } from "node:timers/promises";
import type { DesktopAuthState } from "../../shared/account/auth-state.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { Superseded } from "./account-failure.ts";
import type { Fetch } from "./account-service.ts";

type Progress = Omit<DesktopAuthState, "errorKind">;

/** What a sign-in shows, who listens to it, and which attempt is the current one. */
export class SignInState<State extends Progress> {
  /** The page of the attempt on screen, in the form that the browser opens; "" outside of one. */
  pageUrl = "";
  #current: State;
  #attempt = 0;
  readonly #listeners = new Set<(state: State) => void>();

  constructor(initial: State) {
    this.#current = initial;
  }

  get current(): Readonly<State> {
    return this.#current;
  }

  snapshot(): State {
    return structuredClone(this.#current);
  }

  onChange(listener: (state: State) => void): () => void {
    this.#listeners.add(listener);
    return () => this.#listeners.delete(listener);
  }

  /** Listeners are called at once, and may call back in. The fault of one reaches neither the others nor the caller. */
  publish(patch: Partial<State>): void {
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

  /** Overtakes every attempt and check under way. */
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

/** The fields of a sign-in that is not under way and did not fail. */
export const AT_REST = { signingIn: false, userCode: "", verificationUrl: "", error: null, errorKind: null };

export interface AuthDependencies {
  /** True when a browser took the page. */
  openExternal(url: string): Promise<boolean>;
  fetch: Fetch;
  sleep(milliseconds: number): Promise<void>;
  now(): number;
}

export const defaultAuthDependencies: AuthDependencies = {
  openExternal: async () => false,
  fetch: (url, options) => fetch(url, options),
  sleep: (milliseconds) => sleep(milliseconds, undefined, { ref: false }),
  now: Date.now,
};
