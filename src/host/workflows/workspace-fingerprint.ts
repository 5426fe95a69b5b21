/*
 * Computes a SHA-256 digest of a Git working tree, for callers that must tell whether anything in
 * it differs. Each run goes through `boundedRead`, which supplies a `Reader` with one shared
 * deadline for git calls and file reads. Git lists the HEAD, the index and the untracked files,
 * and `WorkspaceLook` then reads each listed file from disk. Nothing is locked: git is asked again
 * after the reading and then every remembered path is checked again, so a change on the way ends
 * in an error and not in a mixed digest.
 */
import { execFile } from "node:child_process";
import { createHash, type Hash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, lstat, open, readlink, realpath } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { gitProgram } from "../git/run-git.ts";

/**
 * Counts distinct names, so exactly 20,000 files pass and one more fails.
 */
const MAX_FILES = 20_000;
/** A file in conflict is listed up to three times. */
const MAX_RECORDS = 3 * MAX_FILES;
/**
 * 256 MiB over all files and link targets together, not for each one.
 */
const MAX_BYTES = 268_435_456;
/**
 * 8 MiB for the output of a single git command. Beyond it `execFile` ends the process with an
 * error, which `runGit` reports as unreadable metadata.
 */
const MAX_GIT_BYTES = 8_388_608;
const TIMEOUT_MS = 30_000;
const CHUNK_BYTES = 65_536;
/**
 * The part of an `ls-files --stage` record before the tab: mode, object hash, stage. The modes are
 * plain file, executable and symbolic link; a submodule has 160000 and doesn't match. A hash has
 * 40 digits with SHA-1 and 64 with SHA-256.
 */
const TRACKED_FILE = /^(?:100644|100755|120000) [0-9a-f]{40,64} [0-3]$/;

/**
 * A digest of the folder's repository: what is checked out, staged and untracked, and the content of every such file.
 * Whatever can't be read faithfully, or changes meanwhile, is a failure.
 */
export function workflowWorkspaceFingerprint(cwd: string): Promise<string> {
  return boundedRead(async (reader) => {
    const { root, directory } = await workspaceLocation(cwd, reader);
    const before = await takeSnapshot(root, reader);
    const files = fileTable(root, before);
    const look = new WorkspaceLook(root, reader);
    const digest = createHash("sha256");
    // Both paths are part of the digest, so the same files under another root, or seen from
    // another subfolder, give another result. Changing the first field or the order changes every
    // digest.
    const heads = ["workflow-workspace-v1", root, directory, before.head, before.index, before.untracked];
    for (const field of heads) feed(digest, field);
    // Sorting fixes the order of the files whatever the order of the map. The files must go one
    // after the other, because they share the digest and one read buffer.
    for (const name of [...files.keys()].sort()) await look.feedFile(digest, name, files.get(name) === true);
    // This second listing finds new files, staging and commits; `verify` then finds changes to
    // paths already looked at, which git's listings need not show.
    if (!isSame(before, await takeSnapshot(root, reader))) throw changed();
    await look.verify();
    return digest.digest("hex");
  });
}

/** The top folder of the working tree. */
export function workflowWorkspaceRoot(cwd: string): Promise<string> {
  return boundedRead(async (reader) => (await workspaceLocation(cwd, reader)).root);
}

interface Reader {
  /** What git prints; "absent" when it says no and that is an answer. */
  git(folder: string, args: readonly string[], missingAllowed?: boolean): Promise<Buffer | "absent">;
  /** Throws once the time is up. */
  check(): void;
}

async function boundedRead<Value>(operation: (reader: Reader) => Promise<Value>): Promise<Value> {
  const deadline = Date.now() + TIMEOUT_MS;
  const controller = new AbortController();
  // The race alone can't stop work that is under way. Calling this between steps makes an
  // operation that has lost the race end itself.
  const check = () => {
    if (controller.signal.aborted || Date.now() >= deadline) throw tooSlow();
  };
  const reader: Reader = {
    check,
    git(folder, args, missingAllowed = false) {
      check();
      // For `execFile` a timeout of 0 means no limit, so at least 1 ms is passed even if the
      // deadline falls just after the check.
      return runGit(folder, args, missingAllowed, Math.max(1, deadline - Date.now()), controller.signal);
    },
  };
  let timer: NodeJS.Timeout | undefined;
  const timeout = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      controller.abort();
      reject(tooSlow());
    }, TIMEOUT_MS);
  });
  try {
    return await Promise.race([operation(reader), timeout]);
  } catch (error) {
    // File system errors carry a string code such as "EACCES" and get a readable message with the
    // original as cause. Errors made in this module have no code and pass unchanged.
    if (typeof (error as NodeJS.ErrnoException).code !== "string") throw error;
    throw new Error(
      t(
        "Não foi possível ler os arquivos do espaço de trabalho para o fluxo de trabalho.",
        "Could not read the workspace files for the workflow.",
      ),
      { cause: error },
    );
  } finally {
    clearTimeout(timer);
    // After a timeout this ends a running git process and makes the next `check` throw. After a
    // normal end nothing is left to stop.
    controller.abort();
  }
}

/** Git as the repository alone makes it: no settings of the person, no program of the repository, no network. */
function runGit(
  cwd: string,
  args: readonly string[],
  missingAllowed: boolean,
  timeout: number,
  signal: AbortSignal,
): Promise<Buffer | "absent"> {
  // These are options of git itself, so they must stand before the subcommand.
  const quiet = ["-c", "core.fsmonitor=false", "-c", "core.untrackedCache=false"];
  const options = {
    cwd,
    timeout,
    signal,
    env: gitEnvironment(),
    encoding: "buffer" as const,
    maxBuffer: MAX_GIT_BYTES,
    killSignal: "SIGKILL" as const,
    windowsHide: true,
  };
  return new Promise((done, fail) => {
    execFile(gitProgram(), [...quiet, ...args], options, (error, stdout) => {
      if (!error) done(stdout);
      else if (missingAllowed && error.code === 1) done("absent");
      else {
        const message = t(
          "Não foi possível ler os metadados Git do espaço de trabalho.",
          "Could not read the workspace Git metadata.",
        );
        fail(new Error(message, { cause: error }));
      }
    });
  });
}

function gitEnvironment(): NodeJS.ProcessEnv {
  // Variables such as GIT_DIR or GIT_INDEX_FILE would point git at another repository or index.
  // Names are compared in upper case because Windows ignores their case.
  const isForeign = (name: string) => name.toUpperCase().startsWith("GIT_");
  return {
    ...Object.fromEntries(Object.entries(process.env).filter(([name]) => !isForeign(name))),
    GIT_CONFIG_NOSYSTEM: "1",
    GIT_CONFIG_GLOBAL: process.platform === "win32" ? "NUL" : "/dev/null",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_TERMINAL_PROMPT: "0",
    GIT_NO_REPLACE_OBJECTS: "1",
    GIT_NO_LAZY_FETCH: "1",
  };
}

async function workspaceLocation(cwd: string, reader: Reader): Promise<{ root: string; directory: string }> {
  const directory = await realpath(cwd);
  let top: string;
  try {
    top = textOf(await reader.git(directory, ["rev-parse", "--show-toplevel"]));
  } catch (error) {
    throw new Error(
      t(
        "Fluxos de trabalho duráveis exigem um espaço de trabalho Git legível.",
        "Durable workflows require a readable Git workspace.",
      ),
      { cause: error },
    );
  }
  // Only the newline that git adds is removed. Both paths go through `realpath`, so that `isBelow`
  // compares them in the same form.
  const root = await realpath(top.replace(/\n$/, ""));
  if (!isBelow(root, directory)) throw unsupported();
  return { root, directory };
}

interface Snapshot {
  head: string;
  index: Buffer;
  untracked: Buffer;
}

async function takeSnapshot(root: string, reader: Reader): Promise<Snapshot> {
  const branch = await reader.git(root, ["symbolic-ref", "--quiet", "HEAD"], true);
  const commit = await reader.git(root, ["rev-parse", "--verify", "--quiet", "HEAD^{commit}"], true);
  // No commit is accepted only on a branch that doesn't exist yet. A branch that exists but leads
  // to no commit is an error.
  if (commit === "absent" && !(await isUnborn(root, branch, reader))) {
    throw new Error(t("O HEAD Git do espaço de trabalho é inválido.", "The workspace Git HEAD is invalid."));
  }
  const name = branch === "absent" ? "detached" : textOf(branch);
  return {
    head: `${commit === "absent" ? "unborn" : textOf(commit)}\0${name}`,
    index: bytesOf(await reader.git(root, ["ls-files", "--stage", "-z"])),
    untracked: bytesOf(await reader.git(root, ["ls-files", "--others", "--exclude-standard", "-z"])),
  };
}

/** A repository may have no commit yet, but then its branch does not exist either. */
async function isUnborn(root: string, branch: Buffer | "absent", reader: Reader): Promise<boolean> {
  // A detached HEAD names a commit directly, so a missing one can't be explained by a new branch.
  if (branch === "absent") return false;
  const name = textOf(branch).replace(/\n$/, "");
  return (await reader.git(root, ["show-ref", "--verify", "--quiet", name], true)) === "absent";
}

const isSame = (one: Snapshot, other: Snapshot) =>
  one.head === other.head && one.index.equals(other.index) && one.untracked.equals(other.untracked);

/** Whether git tracks it, by name. */
function fileTable(root: string, { index, untracked }: Snapshot): Map<string, boolean> {
  const files = new Map<string, boolean>();
  const add = (path: Buffer, tracked: boolean) => {
    const name = textOf(path);
    if (!isPlainName(root, name)) throw unsupported();
    // Stages 1 to 3 of a conflict share a name and become one entry. Once tracked, a name stays
    // tracked, whatever is added later.
    files.set(name, tracked || files.get(name) === true);
    if (files.size > MAX_FILES) throw tooLarge();
  };
  for (const record of recordsIn(index)) {
    // Byte 9 is the tab between the metadata and the path. Only the first one counts, so a path
    // may contain tabs itself.
    const tab = record.indexOf(9);
    if (tab < 0) throw changed();
    // Anything else is a repository inside this one.
    if (!TRACKED_FILE.test(textOf(record.subarray(0, tab)))) throw unsupported();
    add(record.subarray(tab + 1), true);
  }
  for (const record of recordsIn(untracked)) add(record, false);
  return files;
}

function recordsIn(listing: Buffer): Buffer[] {
  const records: Buffer[] = [];
  let start = 0;
  // With "a\0bc\0" the records are bytes 0 to 1 and 2 to 4, and `start` ends at 5, the full
  // length. Records are views into the listing, not copies.
  for (let end = listing.indexOf(0); end >= 0; end = listing.indexOf(0, start)) {
    records.push(listing.subarray(start, end));
    if (records.length > MAX_RECORDS) throw tooLarge();
    start = end + 1;
  }
  // With `-z` every record ends in a zero byte, so bytes left over mean an incomplete listing. An
  // empty listing gives no records.
  if (start < listing.length) throw changed();
  return records;
}

function isPlainName(root: string, name: string): boolean {
  const parts = name.split("/");
  // An untracked nested repository is listed as "folder/", whose last part is empty, and is
  // refused here. ".GIT" counts too, since some file systems ignore case.
  const isPlain = (part: string) => !["", ".", ".."].includes(part) && part.toLowerCase() !== ".git";
  // Windows reads a backslash as a separator and a colon as a drive or stream, and drops dots and
  // spaces at the end, so such a name could open a different file.
  const isReadable =
    process.platform !== "win32" || !(/[\\:]/.test(name) || parts.some((part) => /[. ]$/.test(part)));
  return !isAbsolute(name) && parts.every(isPlain) && isReadable && isBelow(root, resolve(root, name));
}

/** Reads the files, and remembers how everything looked on the way: it must look the same at the end. */
class WorkspaceLook {
  readonly #root: string;
  readonly #reader: Reader;
  /**
   * Path to identity at the first look, with "absent" for a missing path, so that one that appears
   * later is noticed as well.
   */
  readonly #seen = new Map<string, string>();
  readonly #folders = new Set<string>();
  /**
   * Its memory is not cleared, so only the first `bytesRead` bytes may be used after a read.
   */
  readonly #buffer = Buffer.allocUnsafe(CHUNK_BYTES);
  #bytes = 0;

  constructor(root: string, reader: Reader) {
    this.#root = root;
    this.#reader = reader;
  }

  async feedFile(digest: Hash, name: string, tracked: boolean): Promise<void> {
    await this.#checkFolders(name);
    const path = join(this.#root, name);
    const status = await this.#look(path);
    feed(digest, name);
    if (!status) {
      // A tracked file may be deleted in the working tree, but an untracked one was found there by
      // git moments ago.
      if (!tracked) throw changed();
      feed(digest, "deleted");
      return;
    }
    // Only the permission bits count: mode 0o100644 gives 0o644, fed as "420". The word fed next
    // tells the kind of file.
    feed(digest, String(status.mode & 0o777n));
    if (status.isSymbolicLink()) {
      feed(digest, "symlink");
      const target = await readlink(path, { encoding: "buffer" });
      this.#count(target.length);
      feed(digest, target);
    } else if (status.isFile()) {
      // Refuses a file that is too large before reading any of it. `#count` still adds up the
      // bytes really read.
      if (Number(status.size) > MAX_BYTES - this.#bytes) throw tooLarge();
      feed(digest, "file");
      feed(digest, await this.#content(path, status));
    } else throw unsupported();
    // The checks in `#content` concern the open file; this one notices that the path now leads to
    // another file or link.
    await this.#look(path);
  }

  async verify(): Promise<void> {
    for (const path of this.#seen.keys()) await this.#look(path);
  }

  /** The status of a path, which must be the one that it had before. */
  async #look(path: string): Promise<BigIntStats | undefined> {
    this.#reader.check();
    const status = await lstat(path, { bigint: true }).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return undefined;
      throw error;
    });
    const identity = identityOf(status);
    // On the first look there is nothing to compare with, so the path's own identity is used and
    // passes.
    if ((this.#seen.get(path) ?? identity) !== identity) throw changed();
    this.#seen.set(path, identity);
    return status;
  }

  /** No link and no other repository may stand between the root and the file. What is put there later shows at the end. */
  async #checkFolders(name: string): Promise<void> {
    let folder = this.#root;
    // For "src/a/b.ts" this visits the root, "src" and "src/a". The empty part stands for the
    // root, as joining it changes nothing.
    for (const part of ["", ...name.split("/").slice(0, -1)]) {
      folder = join(folder, part);
      if (this.#folders.has(folder)) continue;
      this.#folders.add(folder);
      const status = await this.#look(folder);
      if (!status) continue;
      if (!status.isDirectory()) throw unsupported();
      // The look also remembers a missing ".git" as "absent", so `verify` fails if one is created
      // later. The root is left out because its ".git" is the repository's own.
      if (folder !== this.#root && (await this.#look(join(folder, ".git")))) throw unsupported();
    }
  }

  async #content(path: string, expected: BigIntStats): Promise<Buffer> {
    // If the path has since become a link, opening fails; if it has become a pipe, opening doesn't
    // wait for a writer. A platform without these flags gets 0.
    const flags = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0);
    const file = await open(path, flags);
    try {
      await assertIdentity(file, expected);
      const digest = createHash("sha256");
      let size = 0;
      for (;;) {
        this.#reader.check();
        const { bytesRead } = await file.read(this.#buffer, 0, CHUNK_BYTES, size);
        if (bytesRead === 0) break;
        size += bytesRead;
        this.#count(bytesRead);
        digest.update(this.#buffer.subarray(0, bytesRead));
      }
      if (size !== Number(expected.size)) throw changed();
      // A write that keeps the size would pass the check above, but it changes the times in the
      // identity.
      await assertIdentity(file, expected);
      return digest.digest();
    } finally {
      await file.close();
    }
  }

  #count(bytes: number): void {
    this.#bytes += bytes;
    if (this.#bytes > MAX_BYTES) throw tooLarge();
  }
}

async function assertIdentity(file: FileHandle, expected: BigIntStats): Promise<void> {
  if (identityOf(await file.stat({ bigint: true })) !== identityOf(expected)) throw changed();
}

/**
 * Access time is left out because reading may change it. For a folder, the modification time also
 * shows entries added or removed.
 */
const identityOf = (status: BigIntStats | undefined) =>
  status
    ? [status.dev, status.ino, status.mode, status.size, status.mtimeNs, status.ctimeNs].join(" ")
    : "absent";

/** With its length before it, no field can pass for a part of the next one. */
function feed(digest: Hash, field: string | Buffer): void {
  const bytes = typeof field === "string" ? Buffer.from(field) : field;
  // "ab" and "c" become "2:ab1:c", while "a" and "bc" become "1:a2:bc". The length counts bytes,
  // not characters.
  digest.update(`${bytes.length}:`).update(bytes);
}

function isBelow(root: string, path: string): boolean {
  const inside = relative(root, path);
  // Comparing whole parts lets a folder named "..cache" pass. The root itself gives an empty path
  // and counts as below; another Windows drive gives an absolute one and doesn't.
  return !isAbsolute(inside) && !inside.split(sep).includes("..");
}

const bytesOf = (output: Buffer | "absent") => (output === "absent" ? Buffer.alloc(0) : output);

/** Bytes that are no text would come out changed. */
function textOf(output: Buffer | "absent"): string {
  const bytes = bytesOf(output);
  const text = bytes.toString("utf8");
  // A byte such as 0xff decodes to the replacement character and returns as three other bytes, so
  // two different names could otherwise become one.
  if (Buffer.from(text).equals(bytes)) return text;
  throw new Error(
    t(
      "O fluxo de trabalho exige caminhos de arquivo UTF-8 válidos.",
      "The workflow requires valid UTF-8 file paths.",
    ),
  );
}

const tooSlow = () =>
  new Error(
    t(
      "A verificação do espaço de trabalho excedeu 30 segundos.",
      "The workspace fingerprint exceeded 30 seconds.",
    ),
  );

const changed = () =>
  new Error(
    t(
      "O espaço de trabalho mudou durante a verificação. Tente novamente.",
      "The workspace changed while its fingerprint was being read. Try again.",
    ),
  );

const unsupported = () =>
  new Error(
    t(
      "O fluxo de trabalho não pode verificar submódulos, repositórios aninhados ou arquivos especiais.",
      "The workflow cannot fingerprint submodules, nested repositories or special files.",
    ),
  );

const tooLarge = () =>
  new Error(
    t(
      "O espaço de trabalho excede o limite de 20.000 arquivos ou 256 MiB para fluxos de trabalho.",
      "The workspace exceeds the workflow limit of 20,000 files or 256 MiB.",
    ),
  );
