/*
 * Turns an untrusted JSON record into complete settings. `KEYS` holds one reader for each setting,
 * `validSettings` applies them and keeps what passes, and `readSettings` lays that over the
 * defaults and then settles the address and the session's origin. Nothing here throws for a bad
 * value or touches the file; callers that must refuse a value compare the patch with the result of
 * `validSettings`.
 */
import { LANGUAGE_PREFERENCES } from "../../shared/language/ui-language.ts";
import { defaultBaseUrl, defaultLanguage } from "../../shared/settings/protocol-constants.ts";
import { type DesktopSettings, PERMISSION_MODES, THEMES } from "../../shared/settings/settings.ts";
import { readShortcutOverrides } from "../../shared/shortcuts/shortcuts.ts";
import { asBoolean, asNumber, asRecord, type JsonRecord, str } from "../../shared/text/json-values.ts";
import { currentSessionOrigin } from "../gateway/url-safety.ts";
import { sessionUserFrom, textWithin } from "./session-user.ts";

export const MAX_API_KEY = 16_384;
export const MAX_COOKIE = 16_384;
const MAX_MODEL = 512;
const MAX_DEVICE_ID = 256;
const MAX_PANES = 4;

/**
 * Text over the limit is rejected whole, not cut. Null becomes undefined because `validSettings`
 * leaves out undefined only; a null would replace the default.
 */
const text =
  (maxLength = Number.POSITIVE_INFINITY) =>
  (value: unknown) =>
    textWithin(value, maxLength) ?? undefined;
const flag = (value: unknown) => asBoolean(value) ?? undefined;
const oneOf =
  <const Value extends string>(...allowed: readonly Value[]) =>
  (value: unknown) =>
    allowed.find((candidate) => candidate === value);

/** Reads each key of settings.json; undefined for a value that is not valid. */
const KEYS: { [Name in keyof DesktopSettings]-?: (value: unknown) => DesktopSettings[Name] | undefined } = {
  apiKey: text(MAX_API_KEY),
  // Blank text becomes "", which `readSettings` then replaces with the default address.
  baseUrl: (value) => text()(value)?.trim(),
  model: text(MAX_MODEL),
  theme: oneOf(...THEMES),
  language: oneOf(...LANGUAGE_PREFERENCES),
  permissionMode: oneOf(...PERMISSION_MODES),
  verificationUrlOverride: text(),
  sessionCookieHeader: text(MAX_COOKIE),
  // An invalid origin becomes "", which matches no gateway. Without an origin, the session would be used for the
  // present gateway.
  sessionOrigin: str,
  sessionUser: (value) => sessionUserFrom(value) ?? undefined,
  // Fractions are cut off and the count is kept within 1 to 4: 2.9 gives 2, 0 gives 1 and 9 gives
  // 4.
  agentPanes(value) {
    const count = asNumber(value);
    return count === null ? undefined : Math.min(Math.max(Math.trunc(count), 1), MAX_PANES);
  },
  toolsExpandedByDefault: flag,
  cloudSessionsEnabled: flag,
  webLinkDestination: oneOf("system", "built-in"),
  devLinkDestination: oneOf("system", "built-in"),
  microphoneId: text(MAX_DEVICE_ID),
  shortcutOverrides: (value) => (asRecord(value) ? readShortcutOverrides(value) : undefined),
  turnNotifications: oneOf("always", "unfocused", "never"),
  permissionNotifications: flag,
  questionNotifications: flag,
  sendShortcut: oneOf("enter", "mod-enter"),
  followUpBehavior: oneOf("queue", "interrupt"),
};

/**
 * A function, so that the address and language are looked up at each call. `sessionOrigin` has no
 * default on purpose: `getSettings` takes its absence as a session that still has to be bound.
 */
const defaultSettings = (): DesktopSettings => ({
  apiKey: "",
  baseUrl: defaultBaseUrl(),
  model: "",
  theme: "system",
  language: defaultLanguage(),
  permissionMode: "auto",
  verificationUrlOverride: "",
  sessionCookieHeader: "",
  sessionUser: null,
  agentPanes: 1,
  toolsExpandedByDefault: false,
  cloudSessionsEnabled: false,
  webLinkDestination: "system",
  devLinkDestination: "built-in",
  microphoneId: "",
  shortcutOverrides: {},
  turnNotifications: "unfocused",
  permissionNotifications: true,
  questionNotifications: true,
  sendShortcut: "enter",
  followUpBehavior: "queue",
});

/** The valid settings in a record; keys that are missing or invalid are left out. */
export function validSettings(record: Readonly<JsonRecord>): Partial<DesktopSettings> {
  const valid: JsonRecord = {};
  for (const [name, read] of Object.entries(KEYS)) {
    // A missing key must not reach its reader: `str` would make a missing origin look like an
    // invalid one, and the session would never be bound.
    const value = Object.hasOwn(record, name) ? read(record[name]) : undefined;
    if (value !== undefined) valid[name] = value;
  }
  return valid;
}

/** The settings in the stored record, with defaults for keys that are missing or invalid. */
export function readSettings(raw: Readonly<JsonRecord>): DesktopSettings {
  // The stored values come second so that they win over the defaults.
  const settings = { ...defaultSettings(), ...validSettings(raw) };
  // `||` and not `??`, since an empty address also has to give way to the default.
  const baseUrl = settings.baseUrl || defaultBaseUrl();
  const { sessionOrigin } = settings;
  return {
    ...settings,
    baseUrl,
    ...(sessionOrigin !== undefined && { sessionOrigin: currentSessionOrigin(sessionOrigin, baseUrl) }),
  };
}
