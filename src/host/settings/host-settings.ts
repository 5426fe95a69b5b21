import { t } from "../../shared/language/ui-language.ts";
import type { DesktopSettings, PublicHostSettings } from "../../shared/settings/settings.ts";
import { asRecord } from "../../shared/text/json-values.ts";
import { endpointForSettings } from "../gateway/endpoint-rule.ts";
import { safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import { readJson } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";
import {
  patchDesktopSettings,
  publicDesktopSettings,
  saveDesktopSettings,
  withDesktopSettingsTransaction,
} from "./desktop-settings.ts";
import { MAX_API_KEY, readSettings, validSettings } from "./read-settings.ts";
import { textWithin } from "./session-user.ts";
import { invalidServerUrl, replaceSettings, settingsSnapshot, withoutCredential } from "./settings-file.ts";

/** The settings, or the defaults when the file is missing or can't be read. */
export function getSettings(): DesktopSettings {
  const settings = readSettings(asRecord(readJson(settingsFile())) ?? {});
  const { baseUrl, sessionCookieHeader, sessionOrigin } = settings;
  const isBound = sessionCookieHeader.trim() === "" || sessionOrigin !== undefined;
  return isBound || sessionOriginFor(baseUrl) === null ? settings : bindSession();
}

/** Stores which gateway the session belongs to: the present one, even if the address is changed later. */
function bindSession(): DesktopSettings {
  return withDesktopSettingsTransaction((snapshot) => {
    const { baseUrl, sessionOrigin = sessionOriginFor(baseUrl) ?? "" } = snapshot.settings;
    // If this can't be stored, the session isn't used, since another gateway may be set by the next start.
    return patchDesktopSettings(snapshot, { sessionOrigin }) || readSettings(withoutCredential(snapshot.raw));
  });
}

/** The answer to "settings/get": without secrets, and with the default address if the stored one is invalid. */
export function publicSettings(settings = getSettings()): PublicHostSettings {
  const { model, theme, language, permissionMode, sessionUser, hasSession, hasApiKey } =
    publicDesktopSettings(settings);
  return {
    baseUrl: endpointForSettings(settings).baseUrl,
    ...{ model, theme, language, permissionMode, sessionUser, hasSession, hasApiKey },
    hasLegacyCredential: hasApiKey,
  };
}

/** Saves what "settings/save" may change; other keys are ignored. */
export function saveSettings(patch: unknown): DesktopSettings {
  const wanted = asRecord(patch) ?? {};
  const { baseUrl, model, theme, language, permissionMode } = validSettings(wanted);
  if ("baseUrl" in wanted && baseUrl === undefined) throw invalidServerUrl();
  if ("model" in wanted && model === undefined) throw new Error(t("Modelo inválido.", "Invalid model."));
  return saveDesktopSettings({ baseUrl, model, theme, language, permissionMode });
}

/** The state of the file to pass to `saveApiKey` once the gateway has accepted the key. */
export function apiKeyWriteExpectation(): { baseUrl: string; version: string | null } {
  // Reading may write the session's gateway into the file, which would count as a change later.
  getSettings();
  const { raw, version } = settingsSnapshot();
  return { baseUrl: endpointForSettings(readSettings(raw)).baseUrl, version };
}

/** Replaces any credential with an API key. */
export function saveApiKey(
  value: unknown,
  expectedBaseUrl?: string,
  nextBaseUrl?: string,
  expectedVersion?: string | null,
): DesktopSettings {
  const key = textWithin(value, MAX_API_KEY)?.trim();
  if (!key) throw new Error(t("Informe uma chave de API válida.", "Enter a valid API key."));
  const changed = () =>
    new Error(
      t(
        "Os ajustes mudaram durante a validação. Tente novamente.",
        "Settings changed during validation. Try again.",
      ),
    );
  return withDesktopSettingsTransaction((snapshot) => {
    if (expectedVersion !== undefined && expectedVersion !== snapshot.version) throw changed();
    const current = endpointForSettings(snapshot.settings).baseUrl;
    if (expectedBaseUrl !== undefined && expectedBaseUrl !== current) {
      throw new Error(
        t(
          "A URL base mudou durante a validação. Tente novamente.",
          "The Base URL changed during validation. Try again.",
        ),
      );
    }
    const baseUrl = nextBaseUrl === undefined ? current : safeBaseUrl(nextBaseUrl);
    if (baseUrl === null) throw invalidServerUrl();
    const raw = { ...withoutCredential(snapshot.raw), baseUrl, apiKey: key };
    if (!replaceSettings(snapshot, raw)) throw changed();
    return readSettings(raw);
  });
}
