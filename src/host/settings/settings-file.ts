import { t } from "../../shared/language/ui-language.ts";
import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import type { Finished } from "../state/file-lock.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";

/**
 * The content of settings.json. The host and the desktop each keep their own keys in it and leave the others alone.
 */
export interface SettingsSnapshot {
  file: string;
  raw: Readonly<JsonRecord>;
  /** Null when the file doesn't exist yet. */
  version: string | null;
}

/** Throws when the file can't be read, so that it isn't overwritten. */
export function settingsSnapshot(file = settingsFile()): SettingsSnapshot {
  const read = readJsonResult(file);
  if (read.status === "corrupt") {
    throw new Error(
      t(
        `Não foi possível ler ${file}: ${read.error}. Corrija ou remova o arquivo e tente novamente.`,
        `Couldn't read ${file}: ${read.error}. Fix or remove the file and try again.`,
      ),
    );
  }
  return read.status === "ok"
    ? { file, raw: asRecord(read.value) ?? {}, version: read.version }
    : { file, raw: {}, version: null };
}

/** Reads, changes and writes the settings while a lock keeps other processes out. */
export function withWritableSettings<T>(operation: (snapshot: SettingsSnapshot) => Finished<T>): T {
  const file = settingsFile();
  return withJsonFileLock<T>(file, () => operation(settingsSnapshot(file)));
}

/**
 * False when the file has changed since the snapshot or can't be written. The standard gateway's address is not
 * stored, since it may differ at the next start.
 */
export function replaceSettings({ file, version }: SettingsSnapshot, raw: JsonRecord): boolean {
  const { baseUrl, ...rest } = raw;
  return writeJson(file, baseUrl === defaultBaseUrl() ? rest : raw, version);
}

/** Removes the credential together with all that describes it, since it is valid for one gateway only. */
export function withoutCredential(raw: Readonly<JsonRecord>): JsonRecord {
  const { apiKey, sessionCookieHeader, sessionOrigin, sessionUser, ...rest } = raw;
  return rest;
}

export const unwritableSettings = (file = settingsFile()) =>
  new Error(t(`Não foi possível gravar ${file}.`, `Couldn't write ${file}.`));

export const invalidServerUrl = () => new Error(t("URL do servidor inválida.", "Invalid Server URL."));
