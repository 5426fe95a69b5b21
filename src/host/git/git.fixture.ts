import { execFileSync } from "node:child_process";
import { appendFileSync, mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";

/** Creates a repository with these files in one commit. */
export function temporaryRepository(files: Record<string, string> = {}): string {
  const root = join(temporaryFolder(), "app");
  initRepository(root);
  appendFileSync(join(root, ".git/config"), "[user]\n\tname = Ana\n\temail = ana@example.test\n");
  writeFiles(root, files);
  if (Object.keys(files).length > 0) commitAll(root, "first");
  return root;
}

/** Makes what `git init` makes. Git isn't started for it: tests need hundreds of repositories. */
export function initRepository(root: string): void {
  for (const part of ["hooks", "info", "objects", "refs"]) {
    mkdirSync(join(root, ".git", part), { recursive: true });
  }
  writeFileSync(join(root, ".git/HEAD"), "ref: refs/heads/main\n");
  const settings = [
    "repositoryformatversion = 0",
    "filemode = true",
    "bare = false",
    "logallrefupdates = true",
  ];
  writeFileSync(join(root, ".git/config"), `[core]\n${settings.map((line) => `\t${line}\n`).join("")}`);
}

export function writeFiles(root: string, files: Record<string, string>): void {
  for (const [path, text] of Object.entries(files)) {
    mkdirSync(dirname(join(root, path)), { recursive: true });
    writeFileSync(join(root, path), text);
  }
}

export function commitAll(root: string, message: string): void {
  git(root, "add", "--all");
  git(root, "commit", "--quiet", "--message", message);
}

export function git(root: string, ...args: string[]): string {
  return execFileSync("git", args, { cwd: root, encoding: "utf8", stdio: ["ignore", "pipe", "pipe"] }).trim();
}

/**
 * From now on, time limits of this length run out when the answered function is called and finds something ready: so no
 * machine is too slow for what comes before.
 */
export function limitThatRunsOut(limitMs: number): (isReady: () => boolean) => Promise<void> {
  const timers = vi.spyOn(globalThis, "setTimeout");
  return async (isReady) => {
    await vi.waitUntil(isReady);
    for (const [end, after] of timers.mock.calls) if (after === limitMs) end();
    timers.mockRestore();
  };
}
