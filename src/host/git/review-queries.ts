import type { RepoChange, RepoCommit } from "../../shared/git/repo-review.ts";
import { log } from "../diagnostics/log.ts";
import type { GitResult } from "./command/git-result.ts";
import { runGit } from "./command/run-git.ts";
import { repositoryFolders, withoutOwnFilters } from "./repository.ts";

const MAX_COMMITS = 200;
const MAX_CHANGED_FILES = 2000;
const MAX_FILE_BYTES = 2 * 1024 * 1024;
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
  const diff = (form: string) =>
    runGit(["diff", form, ...how, range, "--"], repository.root, { environment: quiet });
  const [statuses, counts] = await Promise.all([diff("--name-status"), diff("--numstat")]);
  if (!statuses.ok) {
    log("repo", "não foi possível comparar o intervalo:", whatGitSaid(statuses));
    return [];
  }
  const lines = readLineCounts(counts.ok ? counts.stdout : "");
  return readChanges(statuses.stdout).map((change) => ({ ...change, ...lines.get(change.path) }));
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

function readChanges(output: string): RepoChange[] {
  const pieces = output.split("\0").filter(Boolean).values();
  const changes: RepoChange[] = [];
  for (const status of pieces) {
    if (changes.length === MAX_CHANGED_FILES) break;
    const path = pieces.next().value;
    if (!path) break;
    const letter = status[0];
    if (letter === "R" || letter === "C") {
      const renamed = pieces.next().value;
      if (renamed) changes.push({ status: "renamed", path: renamed, from: path });
    } else {
      const kind = letter === "A" ? "added" : letter === "D" ? "deleted" : "modified";
      changes.push({ status: kind, path });
    }
  }
  return changes;
}

function readLineCounts(output: string): Map<string, { added: number; removed: number }> {
  const pieces = output.split("\0").filter(Boolean).values();
  const counts = new Map<string, { added: number; removed: number }>();
  for (const piece of pieces) {
    const [added = "", removed = "", ...rest] = piece.split("\t");
    let path = rest.join("\t");
    // For a renamed file, the two names follow as separate pieces.
    if (path === "") {
      pieces.next();
      path = pieces.next().value ?? "";
    }
    if (path && /^\d+$/.test(added) && /^\d+$/.test(removed)) {
      counts.set(path, { added: Number(added), removed: Number(removed) });
    }
  }
  return counts;
}

function whatGitSaid({ stderr, spawnError }: GitResult): string {
  return (stderr || spawnError).trim();
}
