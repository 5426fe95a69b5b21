/*
 * Handles settings, models, the connection test and sign-in for pages. Settings go out only
 * through publicDesktopSettings, and a general save strips credentials from the patch, so these
 * change through the auth requests alone or through what changeSettings does around a save. Some
 * failures are answers with ok: false, others reject the request; a page has to handle both.
 */
import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import type { BridgeServices } from "../../host/bridge/bridge-services.ts";
import { replaceApiKey } from "../../host/bridge/requests/account.ts";
import { changeSettings } from "../../host/bridge/requests/settings.ts";
import { log } from "../../host/diagnostics/log.ts";
import { safeBaseUrl, safeServiceUrl } from "../../host/gateway/url-safety.ts";
import { listModelChoices } from "../../host/models/gateway-models.ts";
import {
  getDesktopSettings,
  publicDesktopSettings,
  saveDesktopSettings,
} from "../../host/settings/desktop-settings.ts";
import { validSettings } from "../../host/settings/read-settings.ts";
import { withoutCredential } from "../../host/settings/settings-file.ts";
import { t } from "../../shared/language/ui-language.ts";
import type { ConnectionTest, Requests } from "../../shared/protocol/requests.ts";
import type { DesktopSettings } from "../../shared/settings/settings.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { modelListMessage } from "../completions/model-list-message.ts";

/** `onSaved` applies the settings outside the page. If that fails, they stay saved. */
export function settingsRequests(host: BridgeServices, onSaved: (settings: DesktopSettings) => void) {
  const { auth } = host;
  // Reads the settings afresh at each call, so it also shows what a request has just changed.
  const current = () => ({ settings: publicDesktopSettings(getDesktopSettings()) });
  return {
    "app/settings/get": current,
    "app/settings/save": (params: JsonRecord) => {
      // Invalid values are left out, so the stored ones stay. The credential is changed by the "app/auth" requests.
      const patch = withoutCredential(validSettings(asRecord(params.patch) ?? {}));
      // Checked before the save, so a bad address rejects the whole patch and nothing is stored.
      // An empty one passes, which lets a page remove the override.
      const page = str(patch.verificationUrlOverride);
      if (page !== "" && !safeServiceUrl(page)) {
        throw new Error(
          t("Endereço inválido da página de confirmação.", "Invalid address of the confirmation page."),
        );
      }
      // The save is handed over as a callback, so changeSettings can run it and deal with what
      // follows from the change, such as refreshing agents for another model.
      const saved = changeSettings(host, () => saveDesktopSettings(patch));
      try {
        // The settings are on disk by now. A throw here is logged, since an error would tell the
        // page that the save had failed.
        onSaved(saved);
      } catch (error) {
        log("settings", "after a save:", errorMessage(error));
      }
      return { settings: publicDesktopSettings(saved) };
    },
    "app/models/list": async (params: JsonRecord) => {
      try {
        // Only a literal true forces; a value such as 1 or "true" doesn't.
        return { models: await modelIds(params.force === true) };
      } catch {
        // The picker shows an empty list; the connection test says why.
        return { models: [] };
      }
    },
    "app/connection/test": (params: JsonRecord) =>
      testConnection(auth, asString(params.baseUrl) ?? undefined),
    "app/auth/state": () => ({ state: auth.snapshot() }),
    "app/auth/signIn": () => {
      // Not awaited: the answer comes at once, and the page follows the progress through
      // "app/auth/state".
      auth.beginSignIn();
      return {};
    },
    "app/auth/cancel": () => {
      auth.cancelSignIn();
      return {};
    },
    "app/auth/reopen": async () => {
      // Awaited, unlike the start of a sign-in, so a failure to open the page rejects the request.
      await auth.reopenVerificationPage();
      return {};
    },
    "app/auth/check": async (params: JsonRecord) => {
      // A failed check is a normal result here and carries its message to the page.
      const check = await auth.checkSession(str(params.baseUrl));
      return check.ok ? { ok: true } : { ok: false, error: check.failure.message };
    },
    "app/auth/signOut": async () => {
      await auth.signOut();
      return {};
    },
    "app/auth/useApiKey": async (params: JsonRecord) => {
      // Rejects if the key is refused, so the settings in the answer are those after a successful
      // replacement.
      await replaceApiKey(auth, str(params.apiKey), params.baseUrl);
      return current();
    },
  } satisfies Requests;
}

const modelIds = async (force: boolean) => (await listModelChoices(force)).map((choice) => choice.id);

/**
 * Tries the saved credential and turns each outcome into an answer. The checks that need no
 * network come first: is there a credential, and does it belong to this address? Then a session is
 * checked, if there is one, and the models are listed.
 */
async function testConnection(
  auth: DesktopAuthSession,
  baseUrl: string | undefined,
): Promise<ConnectionTest> {
  const settings = getDesktopSettings();
  // A session takes precedence: with both a cookie and a key stored, the session is what gets
  // checked.
  const signedIn = settings.sessionCookieHeader.trim() !== "";
  if (!signedIn && !settings.apiKey.trim()) {
    return {
      ok: false,
      error: t(
        "Entre com sua conta ou configure uma chave de API.",
        "Sign in with your account or configure an API key.",
      ),
    };
  }
  // The credential belongs to the saved server, so it isn't tried on another one. Both sides go
  // through safeBaseUrl, so that they are compared in the same form. Without an address the saved
  // one is meant.
  if (baseUrl !== undefined && safeBaseUrl(baseUrl) !== safeBaseUrl(settings.baseUrl)) {
    return {
      ok: false,
      error: t(
        "Salve a URL do servidor e configure a credencial novamente antes de validá-la.",
        "Save the Server URL and configure the credential again before validating it.",
      ),
    };
  }
  try {
    // A key has no session to check; for it, listing the models is the test.
    const check = signedIn ? await auth.checkSession(baseUrl) : null;
    if (check?.ok === false) return { ok: false, error: check.failure.message };
    // Forced, because a list kept from earlier wouldn't show that the connection works now.
    return { ok: true, models: await modelIds(true) };
  } catch (error) {
    return { ok: false, error: modelListMessage(error) };
  }
}
