/*
 * Runs the real setup.mjs as a child process in a throwaway checkout, where PATH leads only to
 * small shell scripts, and judges it by its exit status and the files left behind.
 */
import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../src/host/files/temporary-folder.fixture.ts";

const onLinux = test.runIf(process.platform === "linux");

/** Sets a new checkout up on a machine that has only these programs, given by their scripts. */
function setUpWith(programs: Record<string, string>) {
  const root = temporaryFolder();
  for (const folder of ["scripts", "gateway-client", "branding", "bin"]) mkdirSync(join(root, folder));
  for (const file of ["package.json", "package-lock.json", "gateway-client/package.json"]) {
    writeFileSync(join(root, file), "{}");
  }
  cpSync("scripts/setup.mjs", join(root, "scripts/setup.mjs"));
  writeFileSync(join(root, "branding/generate"), "");
  for (const [name, script] of Object.entries(programs)) {
    writeFileSync(join(root, "bin", name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  }
  // This replaces the whole environment, so no display is seen, and the scripts must call real
  // tools by their full path, as in /bin/sleep.
  const env = { PATH: join(root, "bin") };
  const { status } = spawnSync(process.execPath, ["scripts/setup.mjs"], { cwd: root, env, stdio: "ignore" });
  return { root, status };
}

onLinux("nothing goes on being installed after a failure was told", () => {
  // apt-get fails at once while npm takes a second, so the file is there at the end only if setUp
  // waited for both.
  const npm = "/bin/sleep 1; echo > installed";
  const { root, status } = setUpWith({ sudo: "exit 1", "apt-get": "exit 1", npm });
  expect([status, existsSync(join(root, "installed"))]).toEqual([1, true]);
});

onLinux("who may install no programs can do without the sandbox for plugins' hooks", () => {
  // npm has to make node_modules, because setUp writes its stamp there.
  const needed = { git: "", chromium: "", npm: "/bin/mkdir node_modules" };
  expect(setUpWith(needed).status).toBe(0);
  expect(setUpWith({ ...needed, sudo: "exit 1", "apt-get": "exit 1" }).status).toBe(0);
});
