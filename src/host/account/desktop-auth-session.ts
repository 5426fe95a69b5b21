import type { DesktopAuthState } from "../../shared/account/auth-state.ts";
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { DesktopSettings, SessionUser } from "../../shared/settings/settings.ts";
import { log } from "../diagnostics/log.ts";
import { sessionFingerprint } from "../gateway/credential.ts";
import type { CredentialExpectation } from "../gateway/gateway-endpoint.ts";
import { safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import {
  clearDesktopCredential,
  desktopCredentialExpectation,
  persistDesktopSession,
  updateDesktopSessionIdentity,
} from "../settings/desktop-credentials.ts";
import { getDesktopSettings } from "../settings/desktop-settings.ts";
import { sameSessionUser } from "../settings/session-user.ts";
import { unwritableSettings } from "../settings/settings-file.ts";
import {
  AccountError,
  apiKeyRejectedText,
  endsSession,
  Superseded,
  sessionCheckMessage,
  sessionExpiredText,
  signInFailureKind,
  signInMessage,
} from "./account-failure.ts";
import { endSession, fetchSessionUser, retainKnownScopeNames } from "./account-service.ts";
import { signInWithDevice } from "./device-grant.ts";
import { AT_REST, type AuthDependencies, defaultAuthDependencies, SignInState } from "./sign-in-state.ts";

const BACKGROUND_SESSION_REFRESH_INTERVAL_MS = 30_000;
const SANDBOX_SCOPES = "read:sandbox write:sandbox";

type DesktopSessionCheck = { ok: true; user: SessionUser } | { ok: false; failure: { message: string } };

/** The account of this process: signs in and out, and checks the stored session with the gateway. */
export class DesktopAuthSession {
  readonly #dependencies: AuthDependencies;
  readonly #signIn = new SignInState();
  /** The stored cookie that the gateway has confirmed to this process. */
  #validated: CredentialExpectation | null = null;
  #handlingExpiry = false;
  #backgroundCheck: { expected: CredentialExpectation; done: Promise<void> } | null = null;
  #lastBackgroundCheck: { expected: CredentialExpectation; startedAt: number } | null = null;

  constructor(dependencies: Partial<AuthDependencies> = {}) {
    this.#dependencies = { ...defaultAuthDependencies, ...dependencies };
  }

  snapshot(): DesktopAuthState {
    return this.#signIn.snapshot();
  }

  onChange(listener: (state: DesktopAuthState) => void): () => void {
    return this.#signIn.onChange(listener);
  }

  validatedSessionUser(): SessionUser | null {
    const settings = getDesktopSettings();
    this.#forgetOtherSession(settings);
    return this.#validated && settings.sessionUser;
  }

  /**
   * Confirms a stored cookie, and tries again every 30 seconds until the server has answered, since the account's
   * data is unavailable until then. Called at every focus of the window, so calls share a running check. Never fails.
   */
  async refreshPersistedSession(): Promise<void> {
    try {
      while (!this.validatedSessionUser()) {
        const expected = sessionExpectation(getDesktopSettings());
        if (!expected) return;
        const running = this.#backgroundCheck;
        if (!running) return await this.#checkInBackground(expected);
        await running.done;
        if (sameExpectation(running.expected, expected)) return;
      }
    } catch {
      // Unreadable settings are reported by the code that needs them.
    }
  }

  #checkInBackground(expected: CredentialExpectation): Promise<void> | undefined {
    const now = this.#dependencies.now();
    const last = this.#lastBackgroundCheck;
    const age = last && sameExpectation(last.expected, expected) ? now - last.startedAt : -1;
    if (age >= 0 && age < BACKGROUND_SESSION_REFRESH_INTERVAL_MS) return;
    this.#lastBackgroundCheck = { expected, startedAt: now };
    const settled = () => {
      this.#backgroundCheck = null;
      const again = this.#dependencies.sleep(BACKGROUND_SESSION_REFRESH_INTERVAL_MS);
      void again.then(() => this.refreshPersistedSession());
    };
    const done = this.checkSession().then(settled, settled);
    this.#backgroundCheck = { expected, done };
    return done;
  }

  beginSignIn(): void {
    const attempt = this.#signIn.supersede();
    const settings = getDesktopSettings();
    this.#signIn.publish({ ...AT_REST, signingIn: true });
    void this.#authorize(settings, attempt);
  }

  async #authorize(before: DesktopSettings, attempt: number): Promise<void> {
    const expected = desktopCredentialExpectation(before);
    try {
      const { origin, cookieHeader, user } = await signInWithDevice(before.baseUrl, {
        ...this.#dependencies,
        scope: SANDBOX_SCOPES,
        pageOverride: before.verificationUrlOverride,
        assertCurrent: () => this.#signIn.assertCurrent(attempt),
        show: (userCode, page) => {
          this.#signIn.pageUrl = page.url;
          this.#signIn.publish({ userCode, verificationUrl: page.displayUrl });
        },
        // When no browser opens, the code and the address stay visible, so that the person can open it elsewhere.
        openExternal: async () => {
          this.reopenVerificationPage();
          return true;
        },
      });
      if (!persistDesktopSession(cookieHeader, user, origin, expected)) {
        throw new AccountError("session-validation-failed");
      }
      this.#validated = { baseUrl: expected.baseUrl, fingerprint: sessionFingerprint(cookieHeader) };
      this.#publishCredentialChange();
    } catch (failure) {
      if (failure instanceof Superseded || attempt !== this.#signIn.attempt) return;
      const error = signInMessage(failure);
      this.#signIn.publish({ ...AT_REST, error, errorKind: signInFailureKind(failure) });
      log("auth", "O fluxo de código do dispositivo falhou.");
    }
  }

  /** Opens the page of the present sign-in again, without starting another. */
  reopenVerificationPage(): void {
    const { pageUrl, attempt } = this.#signIn;
    if (!this.#signIn.current.signingIn || !pageUrl) return;
    const report = (opened: boolean) => {
      if (opened || attempt !== this.#signIn.attempt || !this.#signIn.current.signingIn) return;
      const error = signInMessage(new AccountError("browser-unavailable"));
      this.#signIn.publish({ error, errorKind: "generic" });
    };
    this.#dependencies.openExternal(pageUrl).then(report, () => report(false));
  }

  cancelSignIn(): void {
    this.#signIn.supersede();
    this.#signIn.publish(AT_REST);
  }

  /** Asks the gateway for the stored session's account. An address that is not the saved one is never asked. */
  async checkSession(baseUrl = ""): Promise<DesktopSessionCheck> {
    const settings = getDesktopSettings();
    const cookie = settings.sessionCookieHeader.trim();
    if (!cookie) {
      const name = productName();
      return failed(t(`Entre na sua conta pelo ${name}.`, `Sign in to your account through ${name}.`));
    }
    const base = safeBaseUrl(settings.baseUrl);
    if (base === null || (baseUrl.trim() !== "" && safeBaseUrl(baseUrl) !== base)) {
      return failed(
        t(
          "Salve a URL do servidor e autentique-se novamente antes de validá-la.",
          "Save the Server URL and authenticate again before validating it.",
        ),
      );
    }
    const expected = desktopCredentialExpectation(settings);
    if (expected.fingerprint === null) {
      // The cookie belongs to another gateway than the present one.
      if (clearDesktopCredential(expected)) this.#publishCleared(sessionExpiredText());
      return failed(sessionExpiredText());
    }
    try {
      const fresh = await fetchSessionUser(this.#dependencies.fetch, sessionOriginFor(base) ?? base, cookie);
      const user = retainKnownScopeNames(fresh, settings.sessionUser);
      const stored = getDesktopSettings();
      const sameUser = sameSessionUser(stored.sessionUser, user);
      const kept = sameUser
        ? sameExpectation(sessionExpectation(stored), expected)
        : updateDesktopSessionIdentity(user, expected);
      if (!kept) throw new AccountError("session-validation-failed");
      const known = sameUser && sameExpectation(this.#validated, expected);
      this.#validated = expected;
      if (!known) this.#signIn.publish({ revision: this.#signIn.current.revision + 1 });
      return { ok: true, user };
    } catch (failure) {
      if (endsSession(failure)) this.markExpired(expected);
      return failed(sessionCheckMessage(failure));
    }
  }

  /** Removes the credential, then tells the gateway. Fails when it can't be removed. */
  async signOut(): Promise<void> {
    if (this.#signIn.current.signingIn) this.cancelSignIn();
    else this.#signIn.supersede();
    const settings = getDesktopSettings();
    const cookie = settings.sessionCookieHeader.trim();
    if (!cookie && !settings.apiKey.trim()) return;
    const expected = desktopCredentialExpectation(settings);
    if (!clearDesktopCredential(expected)) {
      const isStillThere = sameExpectation(desktopCredentialExpectation(getDesktopSettings()), expected);
      // Another credential has replaced it, and stays.
      if (isStillThere) throw unwritableSettings();
      return;
    }
    this.#publishCleared();
    const origin = sessionOriginFor(expected.baseUrl);
    if (cookie && expected.fingerprint !== null && origin !== null) {
      await endSession(this.#dependencies.fetch, origin, cookie);
    }
  }

  /** Removes a credential that the gateway has refused, unless another has replaced it. */
  markExpired(against: CredentialExpectation): void {
    // Listeners run during this call and may report the same refusal again.
    if (this.#handlingExpiry) return;
    const settings = getDesktopSettings();
    if (!sameExpectation(desktopCredentialExpectation(settings), against)) return;
    this.#handlingExpiry = true;
    try {
      if (!clearDesktopCredential(against)) return;
      this.#signIn.supersede();
      this.#publishCleared(settings.sessionCookieHeader.trim() ? sessionExpiredText() : apiKeyRejectedText());
    } finally {
      this.#handlingExpiry = false;
    }
  }

  /** Tells the listeners that the settings have another credential, and ends a sign-in in progress. */
  credentialChanged(): void {
    this.#signIn.supersede();
    this.#forgetOtherSession(getDesktopSettings());
    this.#publishCredentialChange();
  }

  #publishCredentialChange(): void {
    this.#signIn.publish({ ...AT_REST, revision: this.#signIn.current.revision + 1 });
  }

  #publishCleared(error: string | null = null): void {
    this.#validated = null;
    const errorKind = error === null ? null : "expired-session";
    this.#signIn.publish({ ...AT_REST, error, errorKind, revision: this.#signIn.current.revision + 1 });
  }

  #forgetOtherSession(settings: DesktopSettings): void {
    if (!sameExpectation(sessionExpectation(settings), this.#validated)) this.#validated = null;
  }
}

const failed = (message: string): DesktopSessionCheck => ({ ok: false, failure: { message } });

/** The stored session if it is the credential in force; null for an API key. */
function sessionExpectation(settings: DesktopSettings): CredentialExpectation | null {
  if (settings.sessionCookieHeader.trim() === "") return null;
  const expected = desktopCredentialExpectation(settings);
  return expected.fingerprint === null ? null : expected;
}

const sameExpectation = (one: CredentialExpectation | null, other: CredentialExpectation | null) =>
  one !== null && other !== null && one.baseUrl === other.baseUrl && one.fingerprint === other.fingerprint;
