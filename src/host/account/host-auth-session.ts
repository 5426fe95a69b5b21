import { type HostAuthState, IDLE_AUTH_STATE } from "../../shared/account/auth-state.ts";
import { productName } from "../../shared/brand/brand-record.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { HostSettings, SessionUser } from "../../shared/settings/settings.ts";
import { sessionFingerprint } from "../gateway/credential.ts";
import type { CredentialExpectation } from "../gateway/gateway-endpoint.ts";
import { sessionOriginFor } from "../gateway/url-safety.ts";
import {
  clearCredential,
  currentCredentialFingerprint,
  getSettings,
  persistSession,
  type SessionExpectation,
  updateSessionIdentity,
} from "../settings/host-settings.ts";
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

type SessionCheckResult = { ok: true; user: SessionUser } | { ok: false; error: string };

/** The account sign-in behind the host's own requests, over the host's view of the settings. */
export class AuthSession {
  readonly #dependencies: AuthDependencies;
  readonly #signIn: SignInState<HostAuthState>;
  /**
   * The stored session that this process has confirmed with the gateway. A stored account is good enough to be drawn,
   * but no proof of whose cookie it is.
   */
  #validated: SessionExpectation | null = null;

  constructor(dependencies: Partial<AuthDependencies> = {}) {
    this.#dependencies = { ...defaultAuthDependencies, ...dependencies };
    this.#signIn = new SignInState<HostAuthState>({ ...IDLE_AUTH_STATE, user: signedUser(getSettings()) });
  }

  snapshot(): HostAuthState {
    return this.#signIn.snapshot();
  }

  onChange(listener: (state: HostAuthState) => void): () => void {
    return this.#signIn.onChange(listener);
  }

  validatedSessionUser(): SessionUser | null {
    const settings = getSettings();
    this.#forgetOtherSession(settings);
    return this.#validated && (settings.sessionUser ?? null);
  }

  /** Confirms the session of an earlier run; an API key is never sent here. Never fails. */
  async refreshPersistedSession(): Promise<void> {
    try {
      if (getSettings().sessionCookieHeader) await this.checkSession();
    } catch {
      // The next check reports what is wrong.
    }
  }

  begin(): void {
    const attempt = this.#signIn.supersede();
    const settings = getSettings();
    this.#signIn.publish({ ...AT_REST, signingIn: true, user: signedUser(settings) });
    void this.#authorize(settings, attempt);
  }

  async #authorize(before: HostSettings, attempt: number): Promise<void> {
    const expectedFingerprint = currentCredentialFingerprint(before);
    try {
      const { origin, cookieHeader, user } = await signInWithDevice(before.baseUrl, {
        ...this.#dependencies,
        strict: true,
        assertCurrent: () => this.#signIn.assertCurrent(attempt),
        show: (userCode, page) => {
          this.#signIn.pageUrl = page.url;
          this.#signIn.publish({ userCode, verificationUrl: page.displayUrl });
        },
      });
      const now = getSettings();
      if (
        sessionOriginFor(now.baseUrl) !== origin ||
        currentCredentialFingerprint(now) !== expectedFingerprint
      ) {
        // Somebody changed the account meanwhile: that change holds.
        this.syncFromDisk();
        return;
      }
      persistSession(cookieHeader, user, origin, expectedFingerprint);
      this.#validated = { origin, fingerprint: sessionFingerprint(cookieHeader) };
      this.#publishAccount(user);
    } catch (failure) {
      if (failure instanceof Superseded || attempt !== this.#signIn.attempt) return;
      const error = signInMessage(failure);
      this.#signIn.publish({ ...AT_REST, error, errorKind: signInFailureKind(failure) });
    }
  }

  /** Opens the page of the attempt on screen again, without asking for a new code. */
  async reopen(): Promise<void> {
    const { pageUrl, attempt } = this.#signIn;
    if (!this.#signIn.current.signingIn || !pageUrl) return;
    const opened = await this.#dependencies.openExternal(pageUrl).catch(() => false);
    if (opened || attempt !== this.#signIn.attempt) return;
    this.#signIn.publish({
      error: signInMessage(new AccountError("browser-unavailable")),
      errorKind: "generic",
    });
  }

  cancel(): void {
    this.#signIn.supersede();
    this.#signIn.publish({ ...AT_REST, user: signedUser(getSettings()) });
  }

  /** Asks the gateway whose the stored session is, and brings the stored account up to date. */
  async checkSession(): Promise<SessionCheckResult> {
    const { attempt } = this.#signIn;
    const settings = getSettings();
    const session = storedSession(settings);
    if (!session) {
      const name = productName();
      return {
        ok: false,
        error: t(`Entre na sua conta pelo ${name}.`, `Sign in to your account through ${name}.`),
      };
    }
    const { cookie, ...expected } = session;
    try {
      const fresh = await fetchSessionUser(this.#client, expected.origin, cookie);
      const user = retainKnownScopeNames(fresh, settings.sessionUser);
      this.#signIn.assertCurrent(attempt);
      // Also refuses when another session took the place of the one that was asked about.
      if (!updateSessionIdentity(expected, user)) throw new Superseded();
      this.#validated = expected;
      this.#signIn.publish({ user, revision: this.#signIn.current.revision + 1 });
      return { ok: true, user };
    } catch (failure) {
      if (failure instanceof Superseded) {
        return { ok: false, error: t("A validação foi substituída.", "The validation was superseded.") };
      }
      if (endsSession(failure)) {
        this.#validated = null;
        this.expireCredential({ baseUrl: settings.baseUrl, fingerprint: expected.fingerprint });
      }
      return { ok: false, error: sessionCheckMessage(failure) };
    }
  }

  /** Signs out here first, then tells the gateway. Fails when the credential can't be removed. */
  async signOut(): Promise<void> {
    const session = storedSession(getSettings());
    if (this.#signIn.current.signingIn) this.cancel();
    else this.#signIn.supersede();
    if (!clearCredential()) throw unwritableSettings();
    this.#validated = null;
    this.#publishAccount(null);
    if (session) await endSession(this.#client, session.origin, session.cookie);
  }

  /** The gateway refused this credential: it is removed if it is still the one in force. */
  expireCredential(against: CredentialExpectation): void {
    const settings = getSettings();
    const fingerprint = currentCredentialFingerprint(settings);
    if (fingerprint === null || fingerprint !== against.fingerprint || settings.baseUrl !== against.baseUrl)
      return;
    if (!clearCredential(against)) return;
    this.#validated = null;
    this.#signIn.supersede();
    this.#publishAccount(null, settings.sessionCookieHeader ? sessionExpiredText() : apiKeyRejectedText());
  }

  /** Takes over what somebody else wrote to the settings. */
  syncFromDisk(): void {
    this.#signIn.supersede();
    const settings = getSettings();
    this.#forgetOtherSession(settings);
    this.#publishAccount(signedUser(settings));
  }

  #publishAccount(user: SessionUser | null, expired: string | null = null): void {
    this.#signIn.publish({
      ...AT_REST,
      user,
      error: expired,
      errorKind: expired === null ? null : "expired-session",
      revision: this.#signIn.current.revision + 1,
    });
  }

  #forgetOtherSession(settings: HostSettings): void {
    const stored = storedSession(settings);
    if (stored?.origin !== this.#validated?.origin || stored?.fingerprint !== this.#validated?.fingerprint) {
      this.#validated = null;
    }
  }

  get #client() {
    return { fetch: this.#dependencies.fetch, strict: true };
  }
}

/** An API key names nobody. */
const signedUser = (settings: HostSettings): SessionUser | null =>
  (settings.sessionCookieHeader && settings.sessionUser) || null;

/** The stored session; the settings keep one only for the origin of their own base URL. */
function storedSession(settings: HostSettings): (SessionExpectation & { cookie: string }) | null {
  const { sessionCookieHeader: cookie, sessionOrigin: origin } = settings;
  return cookie && origin ? { cookie, origin, fingerprint: sessionFingerprint(cookie) } : null;
}
