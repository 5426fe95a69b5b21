import { randomUUID } from "node:crypto";
import { copyFile, lstat, mkdir, readFile, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { entryAt } from "../../files/entry-at.ts";
import { filterInTurns } from "../../waiting/in-turns.ts";
import { keepAsStored } from "../as-stored.ts";
import type { GitResult } from "../command/git-result.ts";
import type { GitRunOptions } from "../command/run-git.ts";
import type { RepositoryFolders } from "../repository.ts";

// A repository may have rules that change files when they are committed: a notebook loses its results, line endings
// are rewritten. What git then stores is not what stood in the folder, so snapshots hold the bytes of such files.

/** Larger files are left out, or left to their filter: each change would copy them into the repository again. */
export const MAX_COPIED_BYTES = 100 * 1024 * 1024;
const READ_AT_ONCE = 16;
/** The longest text that stands for a file whose content is stored elsewhere. */
export const MAX_POINTER_BYTES = 1024;

/** Runs git on an index of our own that holds the whole working tree. */
export type IndexedGit = (args: readonly string[], options?: GitRunOptions) => Promise<GitResult>;

/**
 * Makes a git folder over the repository's objects whose rules convert nothing: with this environment, git stores and
 * writes each file as it is. The caller removes the folder.
 */
export async function plainGitFolder({ root, gitDir, commonGitDir }: RepositoryFolders) {
  const folder = join(gitDir, `vorq-checkpoint-${randomUUID()}.plain`);
  await mkdir(join(folder, "refs"), { recursive: true, mode: 0o700 });
  // Tells how names and modes are kept on this drive, and which kind of ids the objects have.
  await copyFile(join(commonGitDir, "config"), join(folder, "config"));
  await writeFile(join(folder, "HEAD"), "ref: refs/heads/none\n");
  await keepAsStored(folder);
  const environment = {
    GIT_DIR: folder,
    GIT_WORK_TREE: root,
    GIT_OBJECT_DIRECTORY: join(commonGitDir, "objects"),
  };
  return { folder, environment };
}

/**
 * Takes files out of the index: git reads those in it that are as new as the index again, even if told to leave them
 * out. It does so here too, but without their filters, which may fail.
 */
export async function takeOut(
  repository: RepositoryFolders,
  git: IndexedGit,
  paths: readonly string[],
): Promise<boolean> {
  const plain = await plainGitFolder(repository).catch((error) => log("checkpoint", errorMessage(error)));
  if (!plain) return false;
  const { folder, environment } = plain;
  const taken = await git(["update-index", "--force-remove", "-z", "--stdin"], { input: paths, environment });
  await rm(folder, { recursive: true, force: true }).catch(() => {});
  return taken.ok;
}

/** Some of git's settings by their names in small letters. */
export type GitSettings = ReadonlyMap<string, string>;

/** The files in the index that git may convert. */
export async function convertibleFiles(git: IndexedGit, settings: GitSettings): Promise<string[]> {
  const endings = settings.get("core.autocrlf") ?? "false";
  const converted = [
    "ls-files",
    "-z",
    "--",
    ":/",
    ":(top,exclude,attr:!filter !ident !working-tree-encoding)",
  ];
  const usual = usualEnding(endings, settings.get("core.eol")?.toLowerCase());
  const other = usual === "crlf" ? "lf" : "crlf";
  const quietly = ["--no-color", "--no-recurse-submodules", "-Glz"];
  // Where git writes lines with CR, those without one are the unusual ones.
  const unusual = (files: "-I" | "-a", written: string, ...paths: string[]) => {
    const lines = written === "crlf" ? ["-v"] : [];
    return ["grep", ...quietly, files, ...lines, "-e", "\r$", "--", ...paths];
  };
  const ruled = endings === "false" ? [":(top,exclude,attr:!text !eol)"] : [];
  // Git looks itself whether a file is a text, unless a rule says so: then it converts pictures too.
  const unseen = [":(top,exclude,attr:text=auto)", ":(top,exclude,attr:-text)"];
  const searches = [
    converted,
    unusual("-I", usual, ":/", ...ruled),
    unusual("-I", other, `:(top,attr:eol=${other})`),
    ...["lf", "crlf"].map((ending) => {
      const texts = ending === usual ? [":(top,attr:text !eol)"] : [];
      return unusual("-a", ending, `:(top,attr:eol=${ending})`, ...texts, ...unseen);
    }),
  ];
  const listed = await Promise.all(searches.map((args) => git(args, { truncateStdout: true })));
  return [...new Set(listed.flatMap(({ stdout }) => stdout.split("\0").slice(0, -1)))];
}

/**
 * The files that the index holds with another size: git has converted them, perhaps by former rules, and doesn't read
 * them again.
 */
export async function convertedFiles(root: string, git: IndexedGit, conversion: string): Promise<string[]> {
  // Where git writes all texts with CR, their size tells nothing.
  const among = conversion === "true" ? ":(top,attr:-text)" : ":/";
  const listed = await git(["ls-files", "--stage", "-z", "--", among], { truncateStdout: true });
  const files = [...listed.stdout.matchAll(/100\d+ (\w+) 0\t([^\0]+)\0/g)];
  const input = files.map(([, id]) => `${id}\n`).join("");
  const told = await git(["cat-file", "--buffer", "--batch-check=%(objectsize)"], { input });
  const sizes = told.stdout.split("\n");
  const paths = new Map(files.map(([, , path = ""], place) => [path, sizes[place] ?? ""]));
  const others = await filterInTurns(
    [...paths],
    ([path, size]) => /^\d+$/.test(size) && size !== `${entryAt(join(root, path))?.size}`,
  );
  return others.map(([path]) => path);
}

/** How git ends the lines of a text for which no rule names an ending. */
function usualEnding(conversion: string, asked = "native"): "lf" | "crlf" {
  if (conversion !== "false") return conversion === "true" ? "crlf" : "lf";
  if (asked === "lf" || asked === "crlf") return asked;
  return process.platform === "win32" ? "crlf" : "lf";
}

/**
 * Finds those of the files that git would not check out as they are now, and puts their own bytes into the index in
 * place of what a commit would hold.
 */
export async function storeOwnBytes(
  repository: RepositoryFolders,
  git: IndexedGit,
  convertible: readonly string[],
  /** Files that git could not convert, so that the index does not hold their present state. */
  refused: readonly string[] = [],
  settings: GitSettings = new Map(),
): Promise<string[]> {
  const { root } = repository;
  const paths = [...new Set([...convertible, ...refused])];
  const sizes = await Promise.all(paths.map((path) => sizeOf(join(root, path))));
  const files = paths.filter((_, place) => (sizes[place] ?? Number.POSITIVE_INFINITY) <= MAX_COPIED_BYTES);
  if (files.length === 0) return [];
  const plain = await plainGitFolder(repository).catch((error) => log("checkpoint", errorMessage(error)));
  if (!plain) return [];
  const { folder, environment } = plain;
  try {
    const out = join(folder, "files/");
    const checkOut = [...withoutIdleFilters(settings), "checkout-index", `--prefix=${out}`, "-z", "--stdin"];
    if ((await git(checkOut, { input: files })).timedOut) return [];
    const changed: string[] = [];
    for (let place = 0; place < files.length; place += READ_AT_ONCE) {
      const some = files.slice(place, place + READ_AT_ONCE);
      // A file that can't be read, or has just gone, has nothing to store.
      const same = await Promise.all(
        some.map((path) => comesBack(join(root, path), join(out, path)).catch(() => true)),
      );
      changed.push(...some.filter((_, index) => !same[index]));
    }
    if (changed.length === 0) return [];
    if (refused.length > 0) {
      await git(["update-index", "--add", "--replace", "-z", "--stdin"], { input: refused, environment });
    }
    const add = [
      "--literal-pathspecs",
      "add",
      "--renormalize",
      "--pathspec-from-file=-",
      "--pathspec-file-nul",
    ];
    const added = await git(add, { input: changed, environment });
    // While git writes trees, it compares files that have just changed with the index: here as they are.
    return added.ok && (await git(["write-tree"], { environment })).ok ? changed : [];
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Filters that only strip files at a commit often name `cat` for the way back: starting it for each file is slow. */
function withoutIdleFilters(settings: GitSettings): string[] {
  const idle = [...settings].flatMap(([name, value]) =>
    value === "cat" && !name.includes("=") ? [name] : [],
  );
  return idle.flatMap((name) => ["-c", `${name}=`, "-c", `${name.replace(/smudge$/, "required")}=false`]);
}

/** Undefined when it is not a file. */
async function sizeOf(path: string): Promise<number | undefined> {
  const stats = await lstat(path).catch(() => undefined);
  return stats?.isFile() ? stats.size : undefined;
}

/** Whether what git has checked out is the file itself, or stands for a large one that is stored elsewhere. */
async function comesBack(file: string, checkedOut: string): Promise<boolean> {
  const [size, other] = [await sizeOf(file), await sizeOf(checkedOut)];
  if (other === undefined || (size !== other && other > MAX_POINTER_BYTES)) return false;
  const written = await readFile(checkedOut);
  if (/^version \S+\noid sha256:/.test(written.toString("latin1", 0, MAX_POINTER_BYTES))) return true;
  return size === other && written.equals(await readFile(file));
}
