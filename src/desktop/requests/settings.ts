import type { DesktopAuthSession } from "../../host/account/desktop-auth-session.ts";
import { log } from "../../host/diagnostics/log.ts";
import { safeBaseUrl, sessionOriginFor } from "../../host/gateway/url-safety.ts";
import { listModelChoices, probeApiKey } from "../../host/models/gateway-models.ts";
import {
  getDesktopSettings,
  MAX_DEVICE_ID,
  publicDesktopSettings,
  saveDesktopSettings,
} from "../../host/settings/desktop-settings.ts";
import { apiKeyWriteExpectation, saveApiKey } from "../../host/settings/host-settings.ts";
import { isUiLanguage, setLanguage, t } from "../../shared/language/ui-language.ts";
import type { ConnectionTest, Requests } from "../../shared/protocol/requests.ts";
import { type DesktopSettings, PERMISSION_MODES, THEMES } from "../../shared/settings/settings.ts";
import { readShortcutOverrides } from "../../shared/shortcuts/shortcuts.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { asRecord, asString, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { modelListMessage } from "../completions/model-list-message.ts";

interface SettingsServices {
  auth: DesktopAuthSession;
  /** What outside the page follows the settings: its failure does not undo a save. */
  onSaved(settings: DesktopSettings): void;
}

export function settingsRequests({ auth, onSaved }: SettingsServices) {
  const current = () => ({ settings: publicDesktopSettings(getDesktopSettings()) });
  const credentialChanged = () => {
    auth.cancelSignIn();
    auth.credentialChanged();
  };
  return {
    "app/settings/get": current,
    "app/settings/save": (params: JsonRecord) => {
      const before = getDesktopSettings();
      const saved = saveDesktopSettings(readPatch(params.patch));
      setLanguage(saved.language);
      // The account stayed behind, and a sign-in under way would lead to the server before.
      if (sessionOriginFor(before.baseUrl) !== sessionOriginFor(saved.baseUrl)) credentialChanged();
      try {
        onSaved(saved);
      } catch (error) {
        log("settings", "after a save:", errorMessage(error));
      }
      return { settings: publicDesktopSettings(saved) };
    },
    "app/models/list": async (params: JsonRecord) => {
      try {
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
      auth.beginSignIn();
      return {};
    },
    "app/auth/cancel": () => {
      auth.cancelSignIn();
      return {};
    },
    "app/auth/reopen": async () => {
      await auth.reopenVerificationPage();
      return {};
    },
    "app/auth/check": async (params: JsonRecord) => {
      const check = await auth.checkSession(str(params.baseUrl));
      return check.ok ? { ok: true } : { ok: false, error: check.failure.message };
    },
    "app/auth/signOut": async () => {
      await auth.signOut();
      return {};
    },
    "app/auth/useApiKey": async (params: JsonRecord) => {
      const apiKey = str(params.apiKey);
      const expectation = apiKeyWriteExpectation();
      const baseUrl = typeof params.baseUrl === "string" ? params.baseUrl : expectation.baseUrl;
      // Nothing is stored before the gateway has taken the key.
      await probeApiKey(apiKey, baseUrl);
      saveApiKey(apiKey, expectation.baseUrl, baseUrl, expectation.version);
      credentialChanged();
      return current();
    },
  } satisfies Requests;
}

const modelIds = async (force: boolean) => (await listModelChoices(force)).map((choice) => choice.id);

async function testConnection(
  auth: DesktopAuthSession,
  baseUrl: string | undefined,
): Promise<ConnectionTest> {
  const settings = getDesktopSettings();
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
    const check = signedIn ? await auth.checkSession(baseUrl) : null;
    if (check?.ok === false) return { ok: false, error: check.failure.message };
    return { ok: true, models: await modelIds(true) };
  } catch (error) {
    return { ok: false, error: modelListMessage(error) };
  }
}

type Field = Exclude<
  keyof DesktopSettings,
  "apiKey" | "sessionCookieHeader" | "sessionOrigin" | "sessionUser"
>;

const text = (value: unknown) => (typeof value === "string" ? value : undefined);
const flag = (value: unknown) => (typeof value === "boolean" ? value : undefined);
const oneOf =
  <const Value extends string>(...values: readonly Value[]) =>
  (value: unknown) =>
    (values as readonly unknown[]).includes(value) ? (value as Value) : undefined;

/** What a page may change, and the form in which it is kept. The credential is not among it. */
const FIELDS: { [Name in Field]: (value: unknown) => DesktopSettings[Name] | undefined } = {
  baseUrl: text,
  verificationUrlOverride: text,
  model: text,
  theme: oneOf(...THEMES),
  language: (value) => (isUiLanguage(value) ? value : undefined),
  permissionMode: oneOf(...PERMISSION_MODES),
  agentPanes: (value) =>
    Number.isFinite(value) ? Math.min(4, Math.max(1, Math.trunc(value as number))) : undefined,
  toolsExpandedByDefault: flag,
  cloudSessionsEnabled: flag,
  webLinkDestination: oneOf("system", "built-in"),
  devLinkDestination: oneOf("system", "built-in"),
  shortcutOverrides: (value) =>
    typeof value === "object" && value !== null ? readShortcutOverrides(value) : undefined,
  turnNotifications: oneOf("always", "unfocused", "never"),
  permissionNotifications: flag,
  questionNotifications: flag,
  sendShortcut: oneOf("enter", "mod-enter"),
  followUpBehavior: oneOf("queue", "interrupt"),
  microphoneId: (value) => (typeof value === "string" && value.length <= MAX_DEVICE_ID ? value : undefined),
};

/** A value that does not fit is left out: the stored one stays. */
function readPatch(raw: unknown): Partial<DesktopSettings> {
  const source = asRecord(raw) ?? {};
  const patch: JsonRecord = {};
  for (const [name, read] of Object.entries(FIELDS)) {
    const value = Object.hasOwn(source, name) ? read(source[name]) : undefined;
    if (value !== undefined) patch[name] = value;
  }
  return patch as Partial<DesktopSettings>;
}
