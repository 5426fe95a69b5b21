/*
 * Checks that the host's functions fall back when a program sets none, and what decides whether a
 * link counts as opened. The environment and the stubbed variables are shared by the whole
 * process, so both are reset after each test.
 */
import { chmodSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { hostEnvironment, setHostEnvironment } from "./environment.ts";
import { openExternalWithOpener } from "./platform-opener.ts";

afterEach(() => {
  setHostEnvironment({});
  vi.unstubAllEnvs();
});

test("what a program leaves out has a fallback, and nothing of an earlier one stays", async () => {
  vi.stubEnv("VORQ_HARNESS_BIN", " /bin/harness ");
  setHostEnvironment({ mcpApps: true });
  setHostEnvironment({ pickFolder: async () => "/picked" });
  const host = hostEnvironment();
  expect([host.mcpApps, host.configuredHarnessBin()]).toEqual([undefined, "/bin/harness"]);
  expect(await host.pickFolder()).toBe("/picked");
  // Without a folder to search in, the fallback gives an empty list and walks nothing.
  expect(await host.searchFiles("a", undefined, 5)).toEqual([]);
  await expect(host.openFile("/a")).rejects.toThrow("This host cannot open files.");
});

test.skipIf(process.platform === "win32")("a link counts as opened once the opener runs", async () => {
  const folder = temporaryFolder();
  vi.stubEnv("PATH", folder);
  expect(await openExternalWithOpener("https://a.example", "linux")).toBe(false);
  // Its failing exit code changes nothing: the answer is settled once the process has started.
  writeFileSync(join(folder, "xdg-open"), "#!/bin/sh\nexit 1\n");
  chmodSync(join(folder, "xdg-open"), 0o755);
  expect(await openExternalWithOpener("https://a.example", "linux")).toBe(true);
  // A null byte makes spawn throw at once, which rejects the promise, and the catch turns that
  // into false.
  expect(await openExternalWithOpener("a\0b", "linux")).toBe(false);
});
