/*
 * Checks that loginPath puts the folders named by the login profile before the remaining ones of
 * the given PATH, without repeating any, and answers the given PATH when the profile or the shell
 * fails.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../host/files/temporary-folder.fixture.ts";
import { loginPath } from "./login-path.ts";

test.each([
  ["names more folders", "echo Welcome; PATH=/own/bin:/usr/bin:/bin", "/own/bin:/usr/bin:/bin:/extra"],
  ["fails", "exit 3", "/usr/bin:/bin:/extra"],
  ["never ends", "sleep 9", "/usr/bin:/bin:/extra"],
])("a profile that %s", async (_, profile, path) => {
  const home = temporaryFolder();
  writeFileSync(join(home, ".profile"), `${profile}\n`);
  vi.stubEnv("HOME", home);
  try {
    expect(await loginPath({ SHELL: "/bin/sh", PATH: "/usr/bin:/bin:/extra" }, 500)).toBe(path);
  } finally {
    // Runs even after a failed expectation, so that the next row doesn't start with this HOME.
    vi.unstubAllEnvs();
  }
});

test("a shell that is gone", async () => {
  expect(await loginPath({ SHELL: "/no/shell", PATH: "/usr/bin" })).toBe("/usr/bin");
});
