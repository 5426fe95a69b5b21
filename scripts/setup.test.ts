import { spawnSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../src/host/files/temporary-folder.fixture.ts";

test.runIf(process.platform === "linux")("nothing goes on being installed after a failure was told", () => {
  const root = temporaryFolder();
  for (const folder of ["scripts", "gateway-client", "bin"]) mkdirSync(join(root, folder));
  for (const file of ["package.json", "package-lock.json", "gateway-client/package.json"]) {
    writeFileSync(join(root, file), "{}");
  }
  cpSync("scripts/setup.mjs", join(root, "scripts/setup.mjs"));
  const program = (name: string, script: string) =>
    writeFileSync(join(root, "bin", name), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  program("sudo", "exit 1");
  program("apt-get", "exit 1");
  program("npm", "/bin/sleep 1; echo > installed");
  const env = { PATH: join(root, "bin") };
  const { status } = spawnSync(process.execPath, ["scripts/setup.mjs"], { cwd: root, env, stdio: "ignore" });
  expect([status, existsSync(join(root, "installed"))]).toEqual([1, true]);
});
