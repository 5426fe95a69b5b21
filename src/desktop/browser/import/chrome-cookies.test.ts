import { execFileSync } from "node:child_process";
import { createCipheriv, createHash, pbkdf2Sync } from "node:crypto";
import { existsSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { beforeEach, describe, expect, test } from "vitest";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import type { Cookie } from "../../../shell/contract.ts";
import { ChromeCookieImporter } from "./chrome-cookies.ts";
import { type RunCommand, runCommand } from "./run-command.ts";

const hasDatabase = existsSync("/usr/bin/sqlite3");
if (!hasDatabase) console.log("The import of cookies is not tried: there is no sqlite3.");

const PASSWORD = "horta";
const tomorrow = String((BigInt(Math.floor(Date.now() / 1000)) + 11_644_473_600n + 86_400n) * 1_000_000n);

let root: string;
/** How often the other browser is still found running before it has ended. */
let closedFor: number;
let password: string;

/** Simulates all system programs except the one for the database. */
const run: RunCommand = async (program, words, limit) => {
  if (program.endsWith("pgrep")) return { status: closedFor-- > 0 ? 1 : 0, stdout: "" };
  if (program.endsWith("security")) return { status: 0, stdout: `${password}\n` };
  return runCommand(program, words, limit);
};

const importer = () => new ChromeCookieImporter({ platform: "darwin", chromeRoot: root, runCommand: run });

function collect() {
  const cookies: Cookie[] = [];
  const setCookie = async (cookie: Cookie) => {
    if (cookie.name === "refused") throw new Error("No.");
    cookies.push(cookie);
  };
  return { cookies, target: { setCookie, flush: async () => {} } };
}

function encrypted(host: string, value: string): string {
  const key = pbkdf2Sync(PASSWORD, "saltysalt", 1003, 16, "sha1");
  const cipher = createCipheriv("aes-128-cbc", key, Buffer.alloc(16, " "));
  const plain = Buffer.concat([createHash("sha256").update(host).digest(), Buffer.from(value)]);
  return `x'${Buffer.concat([Buffer.from("v10"), cipher.update(plain), cipher.final()]).toString("hex")}'`;
}

function profile(id: string, rows: string[]): void {
  mkdirSync(join(root, id, "Network"), { recursive: true });
  const script = `CREATE TABLE meta(key TEXT, value TEXT); INSERT INTO meta VALUES ('version', '24');
    CREATE TABLE cookies(host_key TEXT, name TEXT, value TEXT, encrypted_value BLOB, path TEXT,
      expires_utc INTEGER, is_secure INTEGER, is_httponly INTEGER, is_persistent INTEGER, samesite INTEGER,
      top_frame_site_key TEXT);
    ${rows.map((row) => `INSERT INTO cookies VALUES (${row});`).join("\n")}`;
  execFileSync("/usr/bin/sqlite3", [join(root, id, "Network", "Cookies"), script]);
}

describe.skipIf(!hasDatabase)("sign-ins of another browser", () => {
  beforeEach(() => {
    root = temporaryFolder();
    closedFor = 2;
    password = PASSWORD;
  });

  test("are listed by profile, as their owner calls them", async () => {
    for (const id of ["Profile 10", "Profile 2", "Default", "Guest Profile"]) profile(id, []);
    mkdirSync(join(root, "Profile 3"));
    const names = { Default: { name: "Trabalho\n", user_name: "ana@praca.example" } };
    writeFileSync(join(root, "Local State"), JSON.stringify({ profile: { info_cache: names } }));
    expect(await importer().profiles()).toEqual({
      profiles: [
        { id: "Default", name: "Trabalho", account: "ana@praca.example" },
        { id: "Profile 2", name: "Profile 2", account: "" },
        { id: "Profile 10", name: "Profile 10", account: "" },
      ],
    });
    expect(await new ChromeCookieImporter({ platform: "linux" }).profiles()).toMatchObject({
      failure: "unsupported-platform",
    });
  });

  test("come with what the site needs to know them again", async () => {
    const host = ".praca.example";
    profile("Default", [
      `'${host}', 'sid', '', ${encrypted(host, "ç1")}, '/', ${tomorrow}, 1, 1, 1, 1, ''`,
      `'praca.example', 'plain', 'a', x'', '', 0, 0, 0, 0, -1, ''`,
      `'${host}', 'moved', '', ${encrypted("other.example", "1")}, '/', ${tomorrow}, 1, 1, 1, 1, ''`,
      `'praca.example', 'old', 'a', x'', '/', 13300000000000000, 0, 0, 1, 0, ''`,
      `'praca.example', 'parted', 'a', x'', '/', 0, 0, 0, 0, 0, 'https://a.example'`,
      `'praca.example', 'refused', 'a', x'', '/', 0, 0, 0, 0, 0, ''`,
    ]);
    const { cookies, target } = collect();
    expect(await importer().import("Default", target)).toEqual({ ok: true, imported: 2, skipped: 4 });
    expect(cookies).toEqual([
      {
        ...{ url: "https://praca.example/", name: "sid", value: "ç1", domain: host, path: "/" },
        ...{ secure: true, httpOnly: true, sameSite: "lax", expirationDate: expect.any(Number) },
      },
      {
        ...{ url: "http://praca.example/", name: "plain", value: "a", path: "/" },
        ...{ secure: false, httpOnly: false, sameSite: "unspecified" },
      },
    ]);
    expect(readdirSync(tmpdir()).filter((name) => name.startsWith("browser-cookie-import-"))).toEqual([]);
  });

  test("stay where they are when that browser runs, or its key does not fit", async () => {
    const row = `'a.example', 'sid', '', ${encrypted("a.example", "1")}, '/', 0, 1, 1, 0, 1, ''`;
    profile("Default", [row]);
    const { cookies, target } = collect();
    const attempt = () => importer().import("Default", target);
    for (closedFor of [0, 1]) expect(await attempt()).toEqual({ ok: false, failure: "chrome-running" });
    closedFor = 2;
    password = "outra";
    expect(await attempt()).toEqual({ ok: false, failure: "import-failed" });
    expect(await importer().import("Profile 9", target)).toEqual({ ok: false, failure: "profile-missing" });
    closedFor = 2;
    const one = importer();
    const both = await Promise.all([one.import("Default", target), one.import("Default", target)]);
    expect(both[1]).toEqual({ ok: false, failure: "import-in-progress" });
    expect(cookies).toEqual([]);
  });
});
