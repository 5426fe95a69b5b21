import { asArray, asRecord, asString, type JsonRecord, str } from "../../../shared/text/json-values.ts";
import type { RunCommand } from "./run-command.ts";

const SQLITE = "/usr/bin/sqlite3";
const QUERY_LIMIT_MS = 30_000;
const MAX_COOKIES = 50_000;
export const MAX_COOKIE_TEXT = 8192;
const MAX_HOST = 512;
const MAX_ENCRYPTED_DIGITS = 32_768;
const REQUIRED = [
  "host_key",
  "name",
  "value",
  "encrypted_value",
  "path",
  "expires_utc",
  "is_secure",
  "is_httponly",
];

/** A cookie as the installed browser stores it. */
export interface StoredCookie {
  /** Begins with a dot when it applies to the whole domain. */
  host: string;
  name: string;
  value: string;
  encrypted: Buffer;
  path: string;
  /** In microseconds since 1601. */
  expires: string;
  secure: boolean;
  httpOnly: boolean;
  persistent: boolean;
  sameSite: number;
  /** Set for a cookie that only applies within one site. */
  partitionKey: string;
}

/** The most recently used cookies, or null when the database has an unknown format. */
export async function readCookies(run: RunCommand, file: string): Promise<StoredCookie[] | null> {
  const columns = await query(run, file, "PRAGMA table_info(cookies)");
  const names = new Set(columns?.map((column) => column.name));
  if (!REQUIRED.every((name) => names.has(name))) return null;
  const optional = (name: string, otherwise: string) => (names.has(name) ? name : otherwise);
  const rows = await query(
    run,
    file,
    `SELECT host_key AS host, name, value, hex(encrypted_value) AS encrypted_hex, path,
      CAST(expires_utc AS TEXT) AS expires, is_secure, is_httponly,
      ${optional("is_persistent", "0")} AS is_persistent, ${optional("samesite", "-1")} AS samesite,
      ${optional("top_frame_site_key", "''")} AS partition_key
      FROM cookies${names.has("last_access_utc") ? " ORDER BY last_access_utc DESC" : ""} LIMIT ${MAX_COOKIES}`,
  );
  return rows?.flatMap((row) => readRow(row) ?? []) ?? null;
}

export async function databaseVersion(run: RunCommand, file: string): Promise<number> {
  const rows = await query(run, file, "SELECT CAST(value AS TEXT) AS value FROM meta WHERE key = 'version'");
  const version = Number(rows?.[0]?.value);
  return Number.isInteger(version) ? version : 0;
}

async function query(run: RunCommand, file: string, statement: string): Promise<JsonRecord[] | null> {
  const { status, stdout } = await run(SQLITE, ["-readonly", "-json", file, statement], QUERY_LIMIT_MS);
  if (status !== 0) return null;
  try {
    // The program prints nothing when there are no rows.
    const rows = asArray(JSON.parse(stdout.trim() || "[]"));
    return rows?.flatMap((row): JsonRecord[] => (asRecord(row) ? [row as JsonRecord] : [])) ?? null;
  } catch {
    return null;
  }
}

function readRow(row: JsonRecord): StoredCookie | null {
  const host = asString(row.host);
  const encrypted = str(row.encrypted_hex);
  const texts = [row.name, row.value, row.path, row.partition_key];
  const isSound =
    host !== null &&
    host.length <= MAX_HOST &&
    texts.every((text) => typeof text === "string" && text.length <= MAX_COOKIE_TEXT) &&
    encrypted.length <= MAX_ENCRYPTED_DIGITS &&
    /^(?:[0-9a-f]{2})*$/i.test(encrypted) &&
    str(row.expires).length <= 32;
  if (!isSound) return null;
  return {
    host,
    name: str(row.name),
    value: str(row.value),
    encrypted: Buffer.from(encrypted, "hex"),
    path: str(row.path),
    expires: str(row.expires),
    secure: row.is_secure === 1,
    httpOnly: row.is_httponly === 1,
    persistent: row.is_persistent === 1,
    sameSite: Number.isInteger(row.samesite) ? Number(row.samesite) : -1,
    partitionKey: str(row.partition_key),
  };
}
