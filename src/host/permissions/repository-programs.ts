import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { resolve } from "node:path";
import { gitProgram } from "../git/command/run-git.ts";

const LIMIT_MS = 1000;

/** What git and people usually note in a repository's own settings. None of it starts a program. */
const HARMLESS = new RegExp(
  [
    "^core\\.(?:repositoryformatversion|filemode|bare|logallrefupdates|ignorecase|precomposeunicode|symlinks)$",
    "^core\\.(?:autocrlf|eol|safecrlf|quotepath|longpaths|abbrev)$",
    "^extensions\\.(?:worktreeconfig|objectformat|refstorage)$",
    "^remote\\..*\\.(?:url|pushurl|fetch|tagopt|prune)$",
    "^submodule\\..*\\.(?:url|active)$",
    "^(?:branch|user|pull|push|fetch|rebase|color|status|advice)\\.",
  ].join("|"),
  "is",
);

/**
 * Whether git may start a program only because a repository's own settings name one, as even `git status` and
 * `git log` do: a monitor, a filter, a test of signatures. Reading the settings starts none.
 */
export function mayStartPrograms(folder: string): boolean {
  let listed: string;
  try {
    listed = execFileSync(gitProgram(), ["config", "--list", "--show-scope", "--name-only", "-z"], {
      cwd: folder,
      encoding: "utf8",
      stdio: ["ignore", "pipe", "ignore"],
      timeout: LIMIT_MS,
      windowsHide: true,
    });
  } catch {
    return true;
  }
  // `git status` notes what it saw, and a hook may run after that.
  if (hasHook(folder, "post-index-change")) return true;
  const pieces = listed.split("\0").values();
  for (const scope of pieces) {
    const name = pieces.next().value;
    if ((scope === "local" || scope === "worktree") && name && !HARMLESS.test(name)) return true;
  }
  return false;
}

function hasHook(folder: string, name: string): boolean {
  try {
    const args = ["rev-parse", "--git-path", `hooks/${name}`];
    const found = execFileSync(gitProgram(), args, {
      ...{ cwd: folder, encoding: "utf8", timeout: LIMIT_MS, windowsHide: true },
      stdio: ["ignore", "pipe", "ignore"],
    });
    return existsSync(resolve(folder, found.replace(/\r?\n$/, "")));
  } catch {
    return false;
  }
}
