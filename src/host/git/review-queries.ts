import type { RepoChange, RepoCommit } from "../../shared/git/repo-review.ts";
import { log } from "../diagnostics/log.ts";
import type { GitResult } from "./command/git-result.ts";
import { runGit } from "./command/run-git.ts";
import { repositoryFolders, withoutOwnFilters } from "./repository.ts";

const MAX_COMMITS = 200;
const MAX_CHANGED_FILES = 2000;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
/**
 * When another program has written all files again as they were, git compares each with its last commit. Only when it
 * gets to the end does it note that they are the same, and is quick the next time.
 */
export const COMPARE_TIMEOUT_MS = 30_000;
const MAX_REVISION_CHARACTERS = 1024;
const FIELD_SEPARATOR = "\u001f";
const COMMIT_FORMAT = ["%H", "%h", "%an", "%aI", "%s"].join(FIELD_SEPARATOR);

/**
 * The commits in a range, newest first; without one, those of the current branch. Leaves out those that a remote's
 * branch `published` had at the last fetch.
 */
export async function repoCommits(
  cwd: string,
  range?: string,
  limit = MAX_COMMITS,
  published = "",
): Promise<RepoCommit[]> {
  if (range !== undefined && !isRevision(range)) return [];
  const repository = await repositoryFolders(cwd);
  if (!repository) return [];
  const count = Math.min(Math.max(Math.floor(limit) || 1, 1), MAX_COMMITS);
  const revisions = range === undefined ? [] : [range];
  if (isRevision(published)) {
    // The "*" also stands for names with a "/", but "ana/main" is another branch than "main".
    revisions.push("--not", `--exclude=*/*/${published}`, `--remotes=*/${published}`);
  }
  const result = await runGit(
    [
      "log",
      "--no-show-signature",
      "-z",
      `--format=${COMMIT_FORMAT}`,
      `--max-count=${count}`,
      ...revisions,
      "--",
    ],
    repository.root,
  );
  if (!result.ok) {
    log("repo", "não foi possível ler o histórico:", whatGitSaid(result));
    return [];
  }
  return result.stdout
    .split("\0")
    .map(readCommit)
    .filter((commit) => /^[0-9a-f]{7,64}$/.test(commit.sha));
}

/** The files changed in a range, in git's order. */
export async function repoChanges(cwd: string, range: string): Promise<RepoChange[]> {
  if (!isRevision(range)) return [];
  const repository = await repositoryFolders(cwd);
  if (!repository) return [];
  // A range with only one end is compared with the files on the disk. Looking for changes inside a submodule would run
  // programs that it names.
  const quiet = await withoutOwnFilters(repository);
  const how = ["-z", "--find-renames", "--ignore-submodules=dirty"];
  const diff = (...forms: string[]) =>
    runGit(["diff", "--raw", ...forms, ...how, range, "--"], repository.root, {
      environment: quiet,
      timeoutMs: COMPARE_TIMEOUT_MS,
    });
  const counted = await diff("--numstat");
  // A partial clone may lack a text whose lines would be counted.
  const found = counted.ok || counted.timedOut ? counted : await diff();
  if (found.ok) return readChanges(found.stdout);
  log("repo", "não foi possível comparar o intervalo:", whatGitSaid(found));
  return [];
}

/** A file's text at a revision, or null when it does not exist there or is too large. */
export async function repoFileAt(cwd: string, revision: string, path: string): Promise<string | null> {
  if (!isRevision(revision) || !isPathInRepository(path)) return null;
  const repository = await repositoryFolders(cwd);
  if (!repository) return null;
  const object = `${revision}:${path}`;
  const size = await runGit(["cat-file", "-s", object], repository.root);
  if (!size.ok || !(Number(size.stdout.trim()) <= MAX_FILE_BYTES)) return null;
  const shown = await runGit(["show", object], repository.root, { printsFiles: true });
  return shown.ok ? shown.stdout : null;
}

function isRevision(text: string): boolean {
  return (
    text !== "" && text.length <= MAX_REVISION_CHARACTERS && !/[\0\r\n]/.test(text) && !text.startsWith("-")
  );
}

function isPathInRepository(path: string): boolean {
  if (path === "" || path.includes("\0") || /^(?:[/\\:]|[A-Za-z]:[/\\])/.test(path)) return false;
  return !path.split(/[/\\]/).includes("..");
}

function readCommit(record: string): RepoCommit {
  const [sha = "", short = "", author = "", date = "", ...subject] = record.split(FIELD_SEPARATOR);
  const line = subject.join(FIELD_SEPARATOR).replaceAll("\n", " ").trim();
  return { sha, short, author, date, subject: line };
}

/** Git first lists all files with what happened to them, then all again with their lines. */
function readChanges(output: string): RepoChange[] {
  const pieces = output.split("\0").filter(Boolean).values();
  const next = () => pieces.next().value ?? "";
  const changes = new Map<string, RepoChange>();
  for (const piece of pieces) {
    if (piece.startsWith(":")) {
      const change = readChange(piece.split(" ").at(-1)?.[0], next);
      if (changes.size < MAX_CHANGED_FILES) changes.set(change.path, change);
      continue;
    }
    const [added = "", removed = "", ...rest] = piece.split("\t");
    let path = rest.join("\t");
    // For a renamed file, the two names follow as separate pieces.
    if (path === "") {
      next();
      path = next();
    }
    const change = changes.get(path);
    if (change && /^\d+$/.test(added) && /^\d+$/.test(removed)) {
      Object.assign(change, { added: Number(added), removed: Number(removed) });
    }
  }
  return [...changes.values()];
}

function readChange(letter: string | undefined, next: () => string): RepoChange {
  const path = next();
  if (letter === "R" || letter === "C") return { status: "renamed", path: next(), from: path };
  return { status: letter === "A" ? "added" : letter === "D" ? "deleted" : "modified", path };
}

function whatGitSaid({ stderr, spawnError }: GitResult): string {
  return (stderr || spawnError).trim();
}
