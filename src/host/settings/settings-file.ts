import { t } from "../../shared/language/ui-language.ts";
import { defaultBaseUrl } from "../../shared/settings/protocol-constants.ts";
import { asRecord, type JsonRecord } from "../../shared/text/json-values.ts";
import type { Finished } from "../state/file-lock.ts";
import { readJsonResult, withJsonFileLock, writeJson } from "../state/json-file.ts";
import { settingsFile } from "../state/state-directory.ts";

/** settings.json as it stands. The host and the desktop each keep their own keys in it and leave the rest alone. */
export interface SettingsSnapshot {
  file: string;
  raw: Readonly<JsonRecord>;
  /** Null when there is no file yet. */
  version: string | null;
}

/** Fails for a file that can't be read, so that nobody writes over it. */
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

/** Reads, changes and writes the settings without another process coming between. */
export function withWritableSettings<T>(operation: (snapshot: SettingsSnapshot) => Finished<T>): T {
  const file = settingsFile();
  return withJsonFileLock<T>(file, () => operation(settingsSnapshot(file)));
}

/**
 * False when the file changed since the snapshot, or can't be written. The standard gateway's address is not kept: it
 * may be another one at the next start.
 */
export function replaceSettings({ file, version }: SettingsSnapshot, raw: JsonRecord): boolean {
  const { baseUrl, ...rest } = raw;
  return writeJson(file, baseUrl === defaultBaseUrl() ? rest : raw, version);
}

/** A credential belongs to one gateway: it is removed whole, with all that says whose it is. */
export function withoutCredential(raw: Readonly<JsonRecord>): JsonRecord {
  const { apiKey, sessionCookieHeader, sessionOrigin, sessionUser, ...rest } = raw;
  return rest;
}

export const unwritableSettings = (file = settingsFile()) =>
  new Error(t(`Não foi possível gravar ${file}.`, `Couldn't write ${file}.`));

export const invalidServerUrl = () => new Error(t("URL do servidor inválida.", "Invalid Server URL."));
