import { lstat, mkdir, readFile, readlink, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { projectText } from "../../files/bounded-read.ts";
import type { GitResult } from "../command/git-result.ts";
import { runGit } from "../command/run-git.ts";
import { keepsModes, ownFiltersOff, type RepositoryFolders, repositoryFolders } from "../repository.ts";
import { ignoredPaths } from "./git-paths.ts";
import { largeFilePointer } from "./large-files.ts";
import { MAX_POINTER_BYTES, plainGitFolder } from "./own-bytes.ts";
import { KEEPS_LINKS, type StoringRules } from "./snapshot-notes.ts";

/** For thousands of files. A network drive takes a while, and files that are not written in time are not undone. */
const WRITE_TIMEOUT_MS = 10 * 60_000;

/** A folder for the files of a snapshot. */
export interface UnpackedSnapshot {
  /** Some people tell git to ignore modes. Files then keep the ones that they have now. */
  keepsModes: boolean;
  /** Where a file is once it has been written. */
  placeOf(path: string): string;
  /** Writes files as they stood. After a failure, none is left. */
  write(paths: readonly string[], environment?: Readonly<Record<string, string>>): Promise<GitResult>;
  remove(): Promise<void>;
}

export async function unpackSnapshot(
  repository: RepositoryFolders,
  commit: string,
  { ownBytes, storedWith }: Omit<StoringRules, "excluded">,
): Promise<UnpackedSnapshot> {
  // No filter that the folder names by now may change what was stored without it. An earlier version let them run.
  const settings = storedWith.length > 0 ? [...storedWith, ...(await ownFiltersOff(repository))] : [];
  // The person's filter for large files asks a server for those that aren't here. The folder may name programs that
  // would be started for the password.
  const configured = [...settings, KEEPS_LINKS, "credential.helper="].flatMap((setting) => ["-c", setting]);
  const { folder, environment: plain } = await plainGitFolder(repository);
  const [out, empty] = [join(folder, "files/"), join(folder, "empty")];
  const own = new Set(ownBytes);
  const git = (
    args: readonly string[],
    environment: Readonly<Record<string, string>>,
    input: readonly string[] = [],
  ) => {
    const usual = { GIT_INDEX_FILE: join(folder, "index"), GIT_ASKPASS: "" };
    return runGit([...configured, ...args], repository.root, {
      timeoutMs: WRITE_TIMEOUT_MS,
      environment: { ...usual, ...environment },
      input,
    });
  };
  await mkdir(empty);
  // In an empty working tree, git goes by the rules that the snapshot holds.
  const withItsRules = { GIT_WORK_TREE: empty };
  const read = await git(["read-tree", commit], withItsRules);
  return {
    keepsModes: await keepsModes(repository),
    placeOf: (path) => join(out, path),
    async write(paths, environment) {
      let last = read;
      for (const isOwn of [false, true]) {
        const some = paths.filter((path) => own.has(path) === isOwn);
        if (some.length === 0 || !last.ok) continue;
        const checkOut = ["checkout-index", "--force", `--prefix=${out}`, "-z", "--stdin"];
        last = await git(checkOut, { ...environment, ...(isOwn ? plain : withItsRules) }, some);
      }
      // Some may be cut off, and the disk may be full.
      if (!last.ok) await rm(out, { recursive: true, force: true }).catch(() => {});
      return last;
    },
    remove: () => rm(folder, { recursive: true, force: true }).catch(() => {}),
  };
}

/** Those of the files that stand in the folder as they did in the snapshot, byte for byte. */
export async function standingAsThen(snapshot: Snapshot, paths: readonly string[]): Promise<Set<string>> {
  const same = new Set<string>();
  if (paths.length === 0) return same;
  await withFiles(snapshot, paths, async ({ placeOf, keepsModes }) => {
    for (const path of paths) {
      const isSame = areEqual(placeOf(path), join(snapshot.repoRoot, path), keepsModes);
      if (await isSame.catch(() => false)) same.add(path);
    }
  });
  return same;
}

/** The paths that git ignored by the snapshot's rules, which are in these files, and those for which it can't tell. */
export async function ignoredThen(
  snapshot: Snapshot,
  ruleFiles: readonly string[],
  paths: readonly string[],
): Promise<Set<string>> {
  const ignored = await withFiles(snapshot, ruleFiles, async ({ placeOf }, { gitDir }, written) => {
    const folder = placeOf("");
    await mkdir(folder, { recursive: true });
    if (snapshot.excluded.length > 0) {
      // Rules in the project's own file count for more, so they come after these. The file may be a link.
      const file = join(folder, ".gitignore");
      const own = projectText(file);
      if (own === undefined) return false;
      await rm(file, { force: true });
      await writeFile(file, [...snapshot.excluded, own].join("\n"));
    }
    return written.ok && ignoredPaths(folder, paths, { GIT_DIR: gitDir, GIT_WORK_TREE: folder });
  });
  return ignored || new Set(paths);
}

type Snapshot = StoringRules & { repoRoot: string; commit: string };

/** Writes files of a snapshot for as long as `look` needs them. */
async function withFiles<Answer>(
  { repoRoot, commit, ...rules }: Snapshot,
  paths: readonly string[],
  look: (unpacked: UnpackedSnapshot, repository: RepositoryFolders, written: GitResult) => Promise<Answer>,
): Promise<Answer | undefined> {
  const repository = await repositoryFolders(repoRoot);
  if (!repository) return undefined;
  const unpacked = await unpackSnapshot(repository, commit, rules);
  try {
    return await look(unpacked, repository, await unpacked.write(paths, { GIT_LFS_SKIP_SMUDGE: "1" }));
  } finally {
    await unpacked.remove();
  }
}

async function areEqual(stored: string, standing: string, withModes: boolean): Promise<boolean> {
  const [one, other] = await Promise.all([lstat(stored), lstat(standing)]);
  if (one.isSymbolicLink() && other.isSymbolicLink()) {
    return (await readlink(stored)) === (await readlink(standing));
  }
  if (!one.isFile() || !other.isFile()) return false;
  if (withModes && (one.mode & 0o100) !== (other.mode & 0o100)) return false;
  if (one.size === other.size) return (await readFile(stored)).equals(await readFile(standing));
  return (
    one.size <= MAX_POINTER_BYTES && (await readFile(stored, "utf8")) === (await largeFilePointer(standing))
  );
}
