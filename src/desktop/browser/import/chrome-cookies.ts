import { constants } from "node:fs";
import { copyFile, mkdtemp, readdir, readFile, rm, stat } from "node:fs/promises";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type {
  CookieImportFailure,
  CookieImportResult,
  ForeignProfile,
  ForeignProfiles,
} from "../../../shared/browser/browser-state.ts";
import { asRecord, str } from "../../../shared/text/json-values.ts";
import type { Cookie, Partition } from "../../../shell/contract.ts";
import { cookieKey, decryptCookie } from "./cookie-cipher.ts";
import { databaseVersion, MAX_COOKIE_TEXT, readCookies, type StoredCookie } from "./cookie-database.ts";
import { type RunCommand, runCommand } from "./run-command.ts";

const PROCESS_LIMIT_MS = 5000;
const KEYCHAIN_LIMIT_MS = 30_000;
const MAX_PROFILE_LIST_BYTES = 16 * 1024 * 1024;
const MAX_LABEL = 160;
const MAX_HOST = 255;
const SECONDS_FROM_1601 = 11_644_473_600;
const AT_ONCE = 24;
const PROFILE_FOLDER = /^(?:Default|Profile \d{1,4})$/;
const SAME_SITE: Readonly<Record<number, Cookie["sameSite"]>> = {
  0: "no_restriction",
  1: "lax",
  2: "strict",
};

interface ImporterOptions {
  platform?: string;
  chromeRoot?: string;
  runCommand?: RunCommand;
}

class ImportFailure extends Error {
  readonly kind: CookieImportFailure;
  constructor(kind: CookieImportFailure) {
    super(kind);
    this.kind = kind;
  }
}

/** Copies sign-ins from the person's own browser. Reads a private copy and never changes that browser's files. */
export class ChromeCookieImporter {
  readonly #platform: string;
  readonly #root: string;
  readonly #run: RunCommand;
  #isImporting = false;

  constructor(options: ImporterOptions = {}) {
    this.#platform = options.platform ?? process.platform;
    this.#root = options.chromeRoot ?? join(homedir(), "Library", "Application Support", "Google", "Chrome");
    this.#run = options.runCommand ?? runCommand;
  }

  async profiles(): Promise<ForeignProfiles> {
    if (this.#platform !== "darwin") return { profiles: [], failure: "unsupported-platform" };
    let folders: string[];
    try {
      const entries = await readdir(this.#root, { withFileTypes: true });
      folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
    } catch (error) {
      const isMissing = (error as NodeJS.ErrnoException).code === "ENOENT";
      return { profiles: [], failure: isMissing ? "chrome-not-found" : "profiles-unreadable" };
    }
    const known = await this.#profileList();
    const profiles: ForeignProfile[] = [];
    for (const id of folders.filter((name) => PROFILE_FOLDER.test(name)).sort(byNumber)) {
      if (!(await this.#cookieFile(id))) continue;
      const { name, user_name, gaia_name } = asRecord(known[id]) ?? {};
      profiles.push({ id, name: label(name) || id, account: label(user_name) || label(gaia_name) });
    }
    return profiles.length > 0 ? { profiles } : { profiles, failure: "chrome-not-found" };
  }

  async import(
    profileId: string,
    target: Pick<Partition, "setCookie" | "flush">,
  ): Promise<CookieImportResult> {
    if (this.#isImporting) return { ok: false, failure: "import-in-progress" };
    this.#isImporting = true;
    try {
      return await this.#import(profileId, target);
    } catch (error) {
      return { ok: false, failure: error instanceof ImportFailure ? error.kind : "import-failed" };
    } finally {
      this.#isImporting = false;
    }
  }

  async #import(
    profileId: string,
    target: Pick<Partition, "setCookie" | "flush">,
  ): Promise<CookieImportResult> {
    if (this.#platform !== "darwin") throw new ImportFailure("unsupported-platform");
    const { profiles } = await this.profiles();
    if (!profiles.some(({ id }) => id === profileId)) throw new ImportFailure("profile-missing");
    await this.#requireEnded();
    const file = await this.#cookieFile(profileId);
    if (!file) throw new ImportFailure("profile-missing");

    const { stored, version } = await this.#readCopy(file);
    const values = await this.#plainValues(stored, version);
    const cookies = stored.flatMap((cookie, index) => importedCookie(cookie, values[index] ?? null) ?? []);
    let imported = 0;
    for (let start = 0; start < cookies.length; start += AT_ONCE) {
      const batch = cookies.slice(start, start + AT_ONCE).map((cookie) => target.setCookie(cookie));
      const results = await Promise.allSettled(batch);
      imported += results.filter(({ status }) => status === "fulfilled").length;
    }
    await target.flush();
    return { ok: true, imported, skipped: stored.length - imported };
  }

  /**
   * Throws while the browser is running: it may have cookies in memory only, and may change its files at any moment.
   */
  async #requireEnded(): Promise<void> {
    const { status } = await this.#run("/usr/bin/pgrep", ["-x", "Google Chrome"], PROCESS_LIMIT_MS);
    if (status === 0) throw new ImportFailure("chrome-running");
    if (status !== 1) throw new ImportFailure("import-failed");
  }

  async #readCopy(file: string): Promise<{ stored: StoredCookie[]; version: number }> {
    let folder: string | undefined;
    try {
      folder = await mkdtemp(join(tmpdir(), "browser-cookie-import-"));
      const copy = join(folder, "Cookies");
      await copyFile(file, copy, constants.COPYFILE_EXCL);
      for (const companion of ["-wal", "-shm"]) {
        await copyFile(file + companion, copy + companion).catch((error: NodeJS.ErrnoException) => {
          if (error.code !== "ENOENT") throw error;
        });
      }
      const [stored, version] = await Promise.all([
        readCookies(this.#run, copy),
        databaseVersion(this.#run, copy),
      ]);
      if (!stored) throw new ImportFailure("database-unreadable");
      await this.#requireEnded();
      return { stored, version };
    } catch (error) {
      throw error instanceof ImportFailure ? error : new ImportFailure("database-unreadable");
    } finally {
      if (folder) {
        await rm(folder, { recursive: true, force: true }).catch(() =>
          console.error("[browser] could not remove the cookie import snapshot"),
        );
      }
    }
  }

  /** Decrypts the values; null for each that can't be decrypted. */
  async #plainValues(stored: readonly StoredCookie[], version: number): Promise<(string | null)[]> {
    const isEncrypted = ({ encrypted }: StoredCookie) => encrypted.length > 0;
    if (!stored.some(isEncrypted)) return stored.map(({ value }) => value);
    const key = await cookieKey(await this.#keychainPassword());
    const values = stored.map((cookie) =>
      isEncrypted(cookie) ? decryptCookie(key, cookie, version) : cookie.value,
    );
    key.fill(0);
    if (!stored.some((cookie, index) => isEncrypted(cookie) && values[index] !== null)) {
      throw new ImportFailure("import-failed");
    }
    return values;
  }

  async #keychainPassword(): Promise<string> {
    const words = ["find-generic-password", "-w", "-a", "Chrome", "-s", "Chrome Safe Storage"];
    const { status, stdout } = await this.#run("/usr/bin/security", words, KEYCHAIN_LIMIT_MS);
    const password = stdout.replace(/[\r\n]+$/, "");
    if (status !== 0 || password === "") throw new ImportFailure("keychain-unavailable");
    return password;
  }

  async #profileList(): Promise<Record<string, unknown>> {
    const file = join(this.#root, "Local State");
    try {
      if ((await stat(file)).size > MAX_PROFILE_LIST_BYTES) return {};
      const state = asRecord(JSON.parse(await readFile(file, "utf8")));
      return asRecord(asRecord(state?.profile)?.info_cache) ?? {};
    } catch {
      // Without the list, profiles are named after their folders.
      return {};
    }
  }

  async #cookieFile(profile: string): Promise<string | undefined> {
    for (const place of ["Cookies", join("Network", "Cookies")]) {
      const file = join(this.#root, profile, place);
      if (
        await stat(file).then(
          (status) => status.isFile(),
          () => false,
        )
      )
        return file;
    }
    return undefined;
  }
}

function importedCookie(stored: StoredCookie, value: string | null): Cookie | null {
  const { host, name, secure, httpOnly, persistent, sameSite, partitionKey } = stored;
  const site = host.replace(/^\./, "");
  if (value === null || value.length > MAX_COOKIE_TEXT || partitionKey !== "") return null;
  if (site === "" || site.length > MAX_HOST) return null;
  const path = stored.path.startsWith("/") ? stored.path : "/";
  const url = `${secure ? "https" : "http"}://${site}${path}`;
  if (!URL.canParse(url)) return null;
  const expirationDate = persistent ? secondsSince1970(stored.expires) : null;
  if (expirationDate !== null && expirationDate <= Date.now() / 1000) return null;
  return {
    ...{ url, name, value, path, secure, httpOnly },
    sameSite: SAME_SITE[sameSite] ?? "unspecified",
    ...(host !== site && { domain: host }),
    ...(expirationDate !== null && { expirationDate }),
  };
}

function secondsSince1970(microseconds: string): number | null {
  if (!/^\d+$/.test(microseconds) || /^0+$/.test(microseconds)) return null;
  return Number(BigInt(microseconds) / 1_000_000n) - SECONDS_FROM_1601;
}

const byNumber = (one: string, other: string) => numberOf(one) - numberOf(other);
const numberOf = (profile: string) => (profile === "Default" ? -1 : Number(profile.slice("Profile ".length)));

const label = (value: unknown) =>
  str(value)
    .replace(/[\0-\x1f\x7f]/g, " ")
    .trim()
    .slice(0, MAX_LABEL);
