import { isUiLanguage, t } from "../../shared/language/ui-language.ts";
import { isPermissionMode } from "../../shared/settings/permission-modes.ts";
import { defaultSettings } from "../../shared/settings/protocol-constants.ts";
import {
  type HostSettings,
  type PublicHostSettings,
  THEMES,
  type Theme,
} from "../../shared/settings/settings.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import { credentialForSettings, sessionFingerprint } from "../gateway/credential.ts";
import type { CredentialExpectation } from "../gateway/gateway-endpoint.ts";
import { MAX_URL_LENGTH, safeBaseUrl, sessionOriginFor } from "../gateway/url-safety.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";
import { sameSessionUser, sessionUserFrom, textWithin } from "./session-user.ts";
import {
  invalidServerUrl,
  replaceSettings,
  type SettingsSnapshot,
  settingsSnapshot,
  unwritableSettings,
  withoutCredential,
  withWritableSettings,
} from "./settings-file.ts";

export const MAX_API_KEY = 16_384;
const MAX_COOKIE = 16_384;
const MAX_MODEL = 512;

/** What a caller saw of the session in force before a slow step. */
export interface SessionExpectation {
  origin: string;
  fingerprint: string;
}

/**
 * The settings in force; the defaults when there is no file that can be read. A stored credential that no longer
 * belongs to the configured gateway is removed from the file on the way.
 */
export function getSettings(): HostSettings {
  const file = settingsFile();
  const read = readJsonResult(file);
  if (read.status !== "ok") return defaultSettings();
  const raw = asRecord(read.value) ?? {};
  // Only a repair writes, and only what writes needs the lock.
  return repaired(raw) === raw ? hostView(raw) : withJsonFileLock(file, () => getSettingsFromFile(file));
}

/** The same inside the lock of the settings. */
function getSettingsFromFile(file: string): HostSettings {
  const read = readJsonResult(file);
  if (read.status !== "ok") return defaultSettings();
  const stored = asRecord(read.value) ?? {};
  const raw = repaired(stored);
  const settings = hostView(raw);
  if (raw === stored || writeJson(file, raw, read.version)) return settings;
  // A session whose origin could not be written down might be taken for another's next time.
  return settings.sessionCookieHeader ? hostView(withoutCredential(raw)) : settings;
}

/** The stored record with its credential bound to the configured gateway, or removed; itself when all is well. */
function repaired(raw: Readonly<JsonRecord>): Readonly<JsonRecord> {
  const baseUrl = "baseUrl" in raw ? textWithin(raw.baseUrl, MAX_URL_LENGTH) : "";
  const configured = baseUrl === null ? null : sessionOriginFor(baseUrl);
  if (configured === null) {
    const rest = withoutCredential(raw);
    return Object.keys(rest).length === Object.keys(raw).length ? raw : rest;
  }
  const { sessionCookieHeader, sessionOrigin } = hostView(raw);
  if (!("sessionOrigin" in raw)) {
    return sessionCookieHeader ? { ...raw, sessionOrigin: configured } : raw;
  }
  if (!sessionCookieHeader) {
    const { sessionOrigin: stale, ...rest } = raw;
    return rest;
  }
  return sessionOrigin === configured ? raw : withoutCredential(raw);
}

function hostView(raw: Readonly<JsonRecord>): HostSettings {
  const settings = { ...defaultSettings(), ...editableFields(raw) };
  const apiKey = textWithin(raw.apiKey, MAX_API_KEY);
  if (apiKey !== null) settings.apiKey = apiKey;
  const cookie = textWithin(raw.sessionCookieHeader, MAX_COOKIE)?.trim();
  if (cookie) settings.sessionCookieHeader = cookie;
  const origin = textWithin(raw.sessionOrigin, MAX_URL_LENGTH);
  const sessionOrigin = origin === null ? null : sessionOriginFor(origin);
  if (sessionOrigin !== null) settings.sessionOrigin = sessionOrigin;
  const user = sessionUserFrom(raw.sessionUser);
  if (user) settings.sessionUser = user;
  return settings;
}

type EditableSettings = Pick<HostSettings, "baseUrl" | "model" | "theme" | "language" | "permissionMode">;

/** The valid ones among the fields that a person may change. */
function editableFields(record: Readonly<JsonRecord>): Partial<EditableSettings> {
  const url = textWithin(record.baseUrl, MAX_URL_LENGTH);
  const baseUrl = url === null ? null : safeBaseUrl(url);
  const model = textWithin(record.model, MAX_MODEL);
  const { theme, language, permissionMode } = record;
  return {
    ...(baseUrl !== null && { baseUrl }),
    ...(model !== null && { model }),
    ...(isTheme(theme) && { theme }),
    ...(isUiLanguage(language) && { language }),
    ...(isPermissionMode(permissionMode) && { permissionMode }),
  };
}

const isTheme = (value: unknown): value is Theme => (THEMES as readonly unknown[]).includes(value);

/** What a page may see: everything but the secrets. */
export function publicSettings(settings = getSettings()): PublicHostSettings {
  const { baseUrl, model, theme, language, permissionMode, sessionUser } = settings;
  const hasSession = Boolean(settings.sessionCookieHeader?.trim());
  const hasApiKey = !hasSession && settings.apiKey.trim() !== "";
  return {
    baseUrl,
    model,
    theme,
    language,
    permissionMode,
    sessionUser: hasSession && sessionUser ? structuredClone(sessionUser) : null,
    hasSession,
    hasApiKey,
    hasLegacyCredential: hasApiKey,
  };
}

export const apiKey = (): string => getSettings().apiKey.trim();

export const currentCredentialFingerprint = (settings: HostSettings): string | null =>
  credentialForSettings(settings)?.fingerprint ?? null;

/** Changes the fields that a person may edit. Another gateway's credential does not survive a change of the URL. */
export function saveSettings(patch: unknown): HostSettings {
  const wanted = checkedPatch(patch);
  return withWritableSettings((snapshot) => {
    const stored = repaired(snapshot.raw);
    const current = hostView(stored);
    const { baseUrl, model, theme, language, permissionMode } = { ...current, ...wanted };
    const sameGateway = sessionOriginFor(baseUrl) === sessionOriginFor(current.baseUrl);
    const raw = sameGateway ? { ...stored } : withoutCredential(stored);
    Object.assign(raw, { baseUrl, model, theme, language, permissionMode });
    if (!replaceSettings(snapshot, raw)) throw unwritableSettings(snapshot.file);
    return getSettingsFromFile(snapshot.file);
  });
}

function checkedPatch(patch: unknown): Partial<EditableSettings> {
  const record = asRecord(patch) ?? {};
  const fields = editableFields(record);
  if ("baseUrl" in record && fields.baseUrl === undefined) throw invalidServerUrl();
  if ("model" in record && fields.model === undefined) {
    throw new Error(t("Modelo inválido.", "Invalid model."));
  }
  return fields;
}

/** What `saveApiKey` compares after the key was tried against the gateway. */
export function apiKeyWriteExpectation(): { baseUrl: string; version: string | null } {
  return withWritableSettings(({ file }) => {
    // A repair that is due would otherwise come between and count as a change.
    const { baseUrl } = getSettingsFromFile(file);
    return { baseUrl, version: settingsSnapshot(file).version };
  });
}

/** Puts an API key in place of whatever credential there was. */
export function saveApiKey(
  value: unknown,
  expectedBaseUrl?: string,
  nextBaseUrl?: string,
  expectedVersion?: string | null,
): HostSettings {
  const key = textWithin(value, MAX_API_KEY)?.trim();
  if (!key) throw new Error(t("Informe uma chave de API válida.", "Enter a valid API key."));
  const changed = () =>
    new Error(
      t(
        "Os ajustes mudaram durante a validação. Tente novamente.",
        "Settings changed during validation. Try again.",
      ),
    );
  return withWritableSettings((snapshot) => {
    if (expectedVersion !== undefined && expectedVersion !== snapshot.version) throw changed();
    const current = hostView(snapshot.raw).baseUrl;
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
    if (!replaceSettings(snapshot, { ...withoutCredential(snapshot.raw), baseUrl, apiKey: key })) {
      throw changed();
    }
    return getSettingsFromFile(snapshot.file);
  });
}

/** Stores a signed-in session, unless the gateway or the credential changed since the sign-in began. */
export function persistSession(
  cookieHeader: unknown,
  user: unknown,
  origin: string,
  expectedFingerprint: string | null,
): HostSettings {
  const sessionCookieHeader = textWithin(cookieHeader, MAX_COOKIE)?.trim();
  const sessionUser = sessionUserFrom(user);
  const sessionOrigin = sessionOriginFor(origin);
  if (!sessionCookieHeader || !sessionUser || sessionOrigin === null) {
    throw new Error(t("Sessão inválida.", "Invalid session."));
  }
  return withWritableSettings((snapshot) => {
    const current = hostView(snapshot.raw);
    if (
      sessionOriginFor(current.baseUrl) !== sessionOrigin ||
      currentCredentialFingerprint(current) !== expectedFingerprint
    ) {
      throw new Error(
        t(
          "A sessão ou sua origem mudou durante o login.",
          "The session or its origin changed during sign-in.",
        ),
      );
    }
    const raw = withoutCredential(snapshot.raw);
    // A stored URL that can't be used would take the session away again at the next read.
    if ("baseUrl" in raw) raw.baseUrl = current.baseUrl;
    if (!replaceSettings(snapshot, { ...raw, sessionCookieHeader, sessionOrigin, sessionUser })) {
      throw new Error(t("Os ajustes mudaram durante o login.", "Settings changed during sign-in."));
    }
    return getSettingsFromFile(snapshot.file);
  });
}

/** Brings the stored account up to date; false when `expected` is no longer the session in force. */
export function updateSessionIdentity(expected: SessionExpectation, user: unknown): boolean {
  return withWritableSettings((snapshot) => {
    const current = hostView(snapshot.raw);
    const origin = current.sessionOrigin ?? sessionOriginFor(current.baseUrl);
    if (
      !current.sessionCookieHeader ||
      origin !== sessionOriginFor(expected.origin) ||
      sessionFingerprint(current.sessionCookieHeader) !== expected.fingerprint
    ) {
      return false;
    }
    const sessionUser = sessionUserFrom(user);
    if (!sessionUser) return false;
    return (
      sameSessionUser(current.sessionUser, sessionUser) ||
      replaceSettings(snapshot, { ...snapshot.raw, sessionUser })
    );
  });
}

/** Signs out. With `expected` only while that credential is in force; false when nothing was removed. */
export function clearCredential(expected?: CredentialExpectation): HostSettings | false {
  return withWritableSettings((snapshot: SettingsSnapshot) => {
    const current = hostView(snapshot.raw);
    if (
      expected &&
      (current.baseUrl !== expected.baseUrl || currentCredentialFingerprint(current) !== expected.fingerprint)
    ) {
      return false;
    }
    return replaceSettings(snapshot, withoutCredential(snapshot.raw)) && getSettingsFromFile(snapshot.file);
  });
}
