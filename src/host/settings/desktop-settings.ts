/*
 * Reads and patches the desktop settings, and prepares the view of them that the page may see.
 * Each write runs in a transaction that supplies both the raw file content and the settings read
 * from it. Patches go into the raw content, so keys this code doesn't know survive, and the result
 * is read back from there. A stored credential belongs to the origin of its address and is dropped
 * when that origin changes.
 */
import { t } from "../../shared/language/ui-language.ts";
import type { DesktopSettings, PublicDesktopSettings } from "../../shared/settings/settings.ts";
import { defaultAuthorizationUrl } from "../gateway/authorization-page.ts";
import { endpointForSettings } from "../gateway/endpoint-rule.ts";
import { safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import type { Finished } from "../state/file-lock.ts";
import { writeFailure } from "../state/state-directory.ts";
import { readSettings } from "./read-settings.ts";
import {
  invalidServerUrl,
  replaceSettings,
  type SettingsSnapshot,
  settingsSnapshot,
  withoutCredential,
  withWritableSettings,
} from "./settings-file.ts";

interface DesktopSettingsSnapshot extends SettingsSnapshot {
  settings: DesktopSettings;
}

/**
 * A key set to undefined leaves the stored value alone, just like a missing key; null deletes it.
 */
export type DesktopSettingsPatch = { [Key in keyof DesktopSettings]?: DesktopSettings[Key] | undefined };

/** The settings; fails when the file can't be read. */
export const getDesktopSettings = (): DesktopSettings => readSettings(settingsSnapshot().raw);

export const withDesktopSettingsTransaction = <T>(
  operation: (snapshot: DesktopSettingsSnapshot) => Finished<T>,
): T =>
  withWritableSettings<T>((snapshot) => operation({ ...snapshot, settings: readSettings(snapshot.raw) }));

/** Stores the values unchecked, so the caller must have checked them. An empty credential is removed. */
export function saveDesktopSettings(patch: DesktopSettingsPatch): DesktopSettings {
  const saved = withDesktopSettingsTransaction((snapshot) => patchDesktopSettings(snapshot, patch));
  // False means that nothing was stored, which becomes an error here so that callers needn't
  // check.
  if (saved) return saved;
  throw writeFailure(
    t("Os ajustes mudaram durante a gravação. Tente novamente.", "Settings changed while saving. Try again."),
  );
}

/**
 * Adds a patch to the file that was just read. Call it inside the same transaction; false when the file can't be
 * written.
 */
export function patchDesktopSettings(
  snapshot: DesktopSettingsSnapshot,
  patch: DesktopSettingsPatch,
): DesktopSettings | false {
  // A copy, because the address is normalized below and the caller's patch must stay as it was.
  const changes = { ...patch };
  if (changes.baseUrl !== undefined) {
    const baseUrl = safeBaseUrl(changes.baseUrl);
    if (baseUrl === null) throw invalidServerUrl();
    changes.baseUrl = baseUrl;
  }
  const currentOrigin = sessionOriginFor(snapshot.settings.baseUrl);
  const nextOrigin = sessionOriginFor(changes.baseUrl ?? snapshot.settings.baseUrl);
  // Going from /llm to /v2 on one host keeps the credential; another host removes it. This comes
  // before the patch is applied, so a credential within the same patch is kept.
  const raw = currentOrigin === nextOrigin ? { ...snapshot.raw } : withoutCredential(snapshot.raw);
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) continue;
    if (value === null || (value === "" && REMOVED_WHEN_EMPTY.has(key))) delete raw[key];
    else raw[key] = value;
  }
  return replaceSettings(snapshot, raw) && readSettings(raw);
}

/**
 * For other keys an empty string is a value of its own and is stored.
 */
const REMOVED_WHEN_EMPTY = new Set([
  "apiKey",
  "verificationUrlOverride",
  "sessionCookieHeader",
  "sessionOrigin",
]);

/** The settings without the secrets, for the page. */
export function publicDesktopSettings(settings: DesktopSettings): PublicDesktopSettings {
  // Whatever isn't taken out here reaches the page through `visible`, so a new secret setting must
  // be added to this list.
  const { apiKey, sessionCookieHeader, sessionOrigin, sessionUser, ...visible } = settings;
  // The flags describe the credential a request would carry, not what is stored, so a key beside a
  // valid session isn't reported.
  const headers = endpointForSettings(settings).credential?.headers;
  const hasSession = headers?.cookie !== undefined;
  return {
    ...visible,
    defaultVerificationUrl: defaultAuthorizationUrl(),
    sessionUser: hasSession ? structuredClone(sessionUser) : null,
    hasSession,
    hasApiKey: headers?.authorization !== undefined,
  };
}
