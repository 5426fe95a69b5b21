import { LANGUAGE_PREFERENCES, t } from "../../shared/language/ui-language.ts";
import { defaultBaseUrl, defaultLanguage } from "../../shared/settings/protocol-constants.ts";
import {
  type DesktopSettings,
  PERMISSION_MODES,
  type PublicDesktopSettings,
  THEMES,
} from "../../shared/settings/settings.ts";
import { readShortcutOverrides } from "../../shared/shortcuts/shortcuts.ts";
import { asBoolean, asNumber, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { defaultAuthorizationUrl } from "../gateway/authorization-page.ts";
import { endpointForSettings } from "../gateway/endpoint-rule.ts";
import { safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import type { Finished } from "../state/file-lock.ts";
import { writeFailure } from "../state/state-directory.ts";
import { MAX_API_KEY } from "./host-settings.ts";
import { sessionUserFrom, textWithin } from "./session-user.ts";
import {
  invalidServerUrl,
  replaceSettings,
  type SettingsSnapshot,
  settingsSnapshot,
  withoutCredential,
  withWritableSettings,
} from "./settings-file.ts";

export const MAX_DEVICE_ID = 256;
const MAX_PANES = 4;

interface DesktopSettingsSnapshot extends SettingsSnapshot {
  settings: DesktopSettings;
}

export type DesktopSettingsPatch = { [Key in keyof DesktopSettings]?: DesktopSettings[Key] | undefined };

/** The desktop's view of the settings; fails for a file that can't be read. */
export const getDesktopSettings = (): DesktopSettings => desktopSettingsSnapshot().settings;

const desktopSettingsSnapshot = (file?: string): DesktopSettingsSnapshot =>
  withDesktopView(settingsSnapshot(file));

export const withDesktopSettingsTransaction = <T>(
  operation: (snapshot: DesktopSettingsSnapshot) => Finished<T>,
): T => withWritableSettings<T>((snapshot) => operation(withDesktopView(snapshot)));

/** Writes the values as they are, so the caller has checked them; an empty credential is removed. */
export function saveDesktopSettings(patch: DesktopSettingsPatch): DesktopSettings {
  const saved = withDesktopSettingsTransaction((snapshot) => patchDesktopSettings(snapshot, patch));
  if (saved) return saved;
  throw writeFailure(
    t("Os ajustes mudaram durante a gravação. Tente novamente.", "Settings changed while saving. Try again."),
  );
}

/** Writes a patch over the snapshot, inside its transaction; false when the file would not have it. */
export function patchDesktopSettings(
  snapshot: DesktopSettingsSnapshot,
  patch: DesktopSettingsPatch,
): DesktopSettings | false {
  const changes = { ...patch };
  if (changes.baseUrl !== undefined) {
    const baseUrl = safeBaseUrl(changes.baseUrl);
    if (baseUrl === null) throw invalidServerUrl();
    changes.baseUrl = baseUrl;
  }
  const currentOrigin = sessionOriginFor(snapshot.settings.baseUrl);
  const nextOrigin = sessionOriginFor(changes.baseUrl ?? snapshot.settings.baseUrl);
  const raw =
    currentOrigin !== null && currentOrigin !== nextOrigin
      ? withoutCredential(snapshot.raw)
      : { ...snapshot.raw };
  for (const [key, value] of Object.entries(changes)) {
    if (value === undefined) continue;
    if (value === null || (value === "" && REMOVED_WHEN_EMPTY.has(key))) delete raw[key];
    else raw[key] = value;
  }
  return replaceSettings(snapshot, raw) && desktopView(raw);
}

const REMOVED_WHEN_EMPTY = new Set([
  "apiKey",
  "verificationUrlOverride",
  "sessionCookieHeader",
  "sessionOrigin",
]);

const withDesktopView = (snapshot: SettingsSnapshot): DesktopSettingsSnapshot => ({
  ...snapshot,
  settings: desktopView(snapshot.raw),
});

/** Every valid value of the stored record, and the default in place of any other. */
function desktopView(raw: Readonly<JsonRecord>): DesktopSettings {
  return {
    apiKey: textWithin(raw.apiKey, MAX_API_KEY) ?? "",
    baseUrl: str(raw.baseUrl).trim() || defaultBaseUrl(),
    model: str(raw.model),
    theme: oneOf(THEMES, raw.theme) ?? "system",
    language: oneOf(LANGUAGE_PREFERENCES, raw.language) ?? defaultLanguage(),
    permissionMode: oneOf(PERMISSION_MODES, raw.permissionMode) ?? "auto",
    verificationUrlOverride: str(raw.verificationUrlOverride),
    sessionCookieHeader: str(raw.sessionCookieHeader),
    ...(typeof raw.sessionOrigin === "string" && { sessionOrigin: raw.sessionOrigin }),
    sessionUser: sessionUserFrom(raw.sessionUser, Number.POSITIVE_INFINITY),
    agentPanes: Math.min(Math.max(Math.trunc(asNumber(raw.agentPanes) ?? 1), 1), MAX_PANES),
    toolsExpandedByDefault: asBoolean(raw.toolsExpandedByDefault) ?? false,
    cloudSessionsEnabled: asBoolean(raw.cloudSessionsEnabled) ?? false,
    webLinkDestination: oneOf(["system", "built-in"], raw.webLinkDestination) ?? "system",
    devLinkDestination: oneOf(["system", "built-in"], raw.devLinkDestination) ?? "built-in",
    microphoneId: textWithin(raw.microphoneId, MAX_DEVICE_ID) ?? "",
    shortcutOverrides: readShortcutOverrides(raw.shortcutOverrides),
    turnNotifications: oneOf(["always", "unfocused", "never"], raw.turnNotifications) ?? "unfocused",
    permissionNotifications: asBoolean(raw.permissionNotifications) ?? true,
    questionNotifications: asBoolean(raw.questionNotifications) ?? true,
    sendShortcut: oneOf(["enter", "mod-enter"], raw.sendShortcut) ?? "enter",
    followUpBehavior: oneOf(["queue", "interrupt"], raw.followUpBehavior) ?? "queue",
  };
}

const oneOf = <const T extends string>(allowed: readonly T[], value: unknown): T | undefined =>
  allowed.find((candidate) => candidate === value);

/** What the page may see: everything but the secrets. */
export function publicDesktopSettings(settings: DesktopSettings): PublicDesktopSettings {
  const { apiKey, sessionCookieHeader, sessionOrigin, sessionUser, ...visible } = settings;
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
