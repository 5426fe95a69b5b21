/*
 * Feeds files into a digest while guarding against changes during the reading. Each path is
 * examined with lstat and its identity is kept in a map; a later look at the same path that finds
 * another identity throws. Content is read through an open handle that must match the examined
 * path before and after the reading. The caller feeds one file after another and calls the final
 * check last, which looks at the remembered paths again.
 */
import { createHash, type Hash } from "node:crypto";
import { type BigIntStats, constants } from "node:fs";
import { type FileHandle, lstat, open, readlink } from "node:fs/promises";
import { join } from "node:path";
import type { Reader } from "./bounded-reader.ts";
import { changed, tooLarge, unsupported } from "./failures.ts";

/**
 * The budget is shared by the file contents and link targets of one look, not granted per file.
 */
const MAX_BYTES = 268_435_456;
const CHUNK_BYTES = 65_536;

/** Reads the files and remembers the state of every path on the way, to check at the end that nothing has changed. */
export class WorkspaceLook {
  readonly #root: string;
  readonly #reader: Reader;
  readonly #seen = new Map<string, string>();
  readonly #folders = new Set<string>();
  /**
   * Shared by the reads of all files, so two calls of feedFile must not overlap.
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
      // A tracked file may be deleted, which is a state worth hashing. An untracked name comes
      // from a listing of existing files, so its absence means that it has just vanished.
      if (!tracked) throw changed();
      feed(digest, "deleted");
      return;
    }
    // Keeps the permission bits and drops the file type: mode 0o100644 becomes 0o644 and is fed as
    // "420".
    feed(digest, String(status.mode & 0o777n));
    if (status.isSymbolicLink()) {
      feed(digest, "symlink");
      const target = await readlink(path, { encoding: "buffer" });
      this.#count(target.length);
      feed(digest, target);
    } else if (status.isFile()) {
      // Refuses a file that is too large before it is opened; #count then checks the bytes that
      // really arrive.
      if (Number(status.size) > MAX_BYTES - this.#bytes) throw tooLarge();
      feed(digest, "file");
      feed(digest, await this.#content(path, status));
    } else throw unsupported();
    await this.#look(path);
  }

  async verify(): Promise<void> {
    for (const path of this.#seen.keys()) await this.#look(path);
  }

  /** The state of a path; throws if it has changed since it was last read. */
  async #look(path: string): Promise<BigIntStats | undefined> {
    this.#reader.check();
    const status = await lstat(path, { bigint: true }).catch((error: NodeJS.ErrnoException) => {
      if (error.code === "ENOENT") return undefined;
      throw error;
    });
    const identity = identityOf(status);
    if ((this.#seen.get(path) ?? identity) !== identity) throw changed();
    this.#seen.set(path, identity);
    return status;
  }

  /**
   * Throws if a link or another repository lies between the root and the file. The check at the end finds one that is
   * added later.
   */
  async #checkFolders(name: string): Promise<void> {
    let folder = this.#root;
    // For "src/a/b.ts" the parts are "", "src" and "a", so the root, src and src/a are checked,
    // but not the file itself.
    for (const part of ["", ...name.split("/").slice(0, -1)]) {
      folder = join(folder, part);
      if (this.#folders.has(folder)) continue;
      this.#folders.add(folder);
      const status = await this.#look(folder);
      if (!status) continue;
      if (!status.isDirectory()) throw unsupported();
      // A missing .git is remembered as "absent", which is how verify notices one that appears
      // later. The root is exempt because it has its own.
      if (folder !== this.#root && (await this.#look(join(folder, ".git")))) throw unsupported();
    }
  }

  async #content(path: string, expected: BigIntStats): Promise<Buffer> {
    // O_NOFOLLOW makes the opening fail if a link has replaced the file since lstat, and
    // O_NONBLOCK keeps it from waiting on a pipe. A platform without these flags contributes 0.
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
      // A file that grew or shrank during the loop gives another byte count than lstat reported.
      if (size !== Number(expected.size)) throw changed();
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
 * Device and inode reveal a replaced file, size and nanosecond times an edited one. A missing path
 * has an identity too, so its creation counts as a change.
 */
const identityOf = (status: BigIntStats | undefined) =>
  status
    ? [status.dev, status.ino, status.mode, status.size, status.mtimeNs, status.ctimeNs].join(" ")
    : "absent";

/** Adds a field with its length before it, so that two different sequences of fields can't give the same hash. */
export function feed(digest: Hash, field: string | Buffer): void {
  // The length counts bytes, not characters. "ab", "c" becomes "2:ab1:c", while "a", "bc" becomes
  // "1:a2:bc".
  const bytes = typeof field === "string" ? Buffer.from(field) : field;
  digest.update(`${bytes.length}:`).update(bytes);
}
