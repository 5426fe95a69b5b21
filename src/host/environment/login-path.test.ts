/*
 * Runs a real shell on a profile written for each case and checks the search path that results,
 * also when the profile or the shell fails.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { loginPath } from "./login-path.ts";

// Where a profile gives no answer, only the PATH passed in remains. The background sleep keeps the
// output open, so that case must settle on the printed text.
test.each([
  ["names more folders", "echo Welcome; PATH=/own/bin:/usr/bin:/bin", "/own/bin:/usr/bin:/bin:/extra", 9000],
  [
    "leaves a program running",
    "PATH=/own/bin:/usr/bin:/bin; sleep 9 &",
    "/own/bin:/usr/bin:/bin:/extra",
    60_000,
  ],
  ["fails", "exit 3", "/usr/bin:/bin:/extra", 9000],
  ["never ends", "sleep 9", "/usr/bin:/bin:/extra", 500],
])("a profile that %s", async (_, profile, path, timeout) => {
  const home = temporaryFolder();
  writeFileSync(join(home, ".profile"), `${profile}\n`);
  // The shell inherits the variables of this process, not those passed to loginPath, so HOME has
  // to be stubbed here.
  vi.stubEnv("HOME", home);
  try {
    expect(await loginPath({ SHELL: "/bin/sh", PATH: "/usr/bin:/bin:/extra" }, timeout)).toBe(path);
  } finally {
    vi.unstubAllEnvs();
  }
});

test("a shell that is gone", async () => {
  expect(await loginPath({ SHELL: "/no/shell", PATH: "/usr/bin" })).toBe("/usr/bin");
});
