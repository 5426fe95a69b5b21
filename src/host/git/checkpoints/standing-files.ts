import { randomUUID } from "node:crypto";
import { lstatSync, mkdirSync, renameSync, rmSync, type Stats } from "node:fs";
import { cp, link, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { foldersAbove } from "../../files/folders-above.ts";
import { inTurns } from "../../waiting/in-turns.ts";

/**
 * The files that an undo may replace or remove. Each is looked at again in the moment in which that happens: what
 * somebody has saved since the undo was planned is in no snapshot, so it stays.
 */
export class StandingFiles {
  readonly #root: string;
  readonly #known = new Map<string, string | undefined>();
  readonly #saved = new Set<string>();
  /** The files that have been put in place, by their numbers on the drive. */
  readonly #placed = new Set<bigint | undefined>();

  constructor(root: string) {
    this.#root = root;
  }

  /** Looks at the files before anything is replaced. */
  async look(paths: readonly string[], plannedAt: number): Promise<void> {
    const takeTurns = inTurns();
    for (const path of paths) {
      await takeTurns();
      this.#known.set(path, this.#stampOf(path));
      if ((standingAt(this.#root, path)?.ctimeMs ?? 0) > plannedAt) this.#saved.add(path);
    }
  }

  /** Moves a file to its place, in one step. */
  async replace(path: string, by: string): Promise<void> {
    try {
      this.#replace(path, by);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
      // The new file is on another drive.
      const beside = `${join(this.#root, path)}.${randomUUID()}`;
      try {
        await cp(by, beside, { verbatimSymlinks: true });
        this.#replace(path, beside);
      } finally {
        await rm(beside, { force: true });
      }
    }
  }

  /** Like `replace`, but the file that stood there stays beside it under another name. */
  async replaceKeeping(path: string, by: string, keptAs: string): Promise<void> {
    const [file, kept] = [join(this.#root, path), join(this.#root, keptAs)];
    // Some drives have no links.
    const asCopy = { errorOnExist: true, force: false, preserveTimestamps: true, verbatimSymlinks: true };
    await link(file, kept).catch(() => cp(file, kept, asCopy));
    try {
      await this.replace(path, by);
    } catch (error) {
      await rm(kept, { force: true });
      throw error;
    }
  }

  remove(path: string): void {
    const file = join(this.#root, path);
    // Where names ignore case, a file that has its old name again still answers to the new one.
    if (this.#placed.has(numberOf(file))) return;
    this.#check(path);
    rmSync(file, { force: true });
  }

  #replace(path: string, by: string): void {
    this.#check(path);
    // A file or link may have taken the place of a folder.
    const isInTheWay = (parent: string) => entryAt(join(this.#root, parent))?.isDirectory() === false;
    const inTheWay = foldersAbove(path).find(isInTheWay);
    if (inTheWay !== undefined) this.remove(inTheWay);
    const file = join(this.#root, path);
    mkdirSync(dirname(file), { recursive: true });
    renameSync(by, file);
    this.#placed.add(numberOf(file));
  }

  #check(path: string): void {
    const isSaved = this.#saved.has(path) || this.#stampOf(path) !== this.#known.get(path);
    if (isSaved) throw new Error("the file has been saved since");
  }

  /** Changes with what stands at the path. The time of the last change to its names doesn't count: we make some. */
  #stampOf(path: string): string | undefined {
    const file = standingAt(this.#root, path);
    return file && `${file.ino} ${file.size} ${file.mtimeMs}`;
  }
}

/** The file or link that stands at the path itself, not in a folder to which a link leads. */
export function standingAt(root: string, path: string): Stats | undefined {
  const entry = liesBehindLink(root, path) ? null : entryAt(join(root, path));
  return entry && !entry.isDirectory() ? entry : undefined;
}

/** The number by which the drive knows a file. On Windows, neighbours differ only in digits that a `number` drops. */
function numberOf(file: string): bigint | undefined {
  try {
    return lstatSync(file, { bigint: true }).ino;
  } catch {
    return undefined;
  }
}

export function entryAt(path: string): Stats | null {
  try {
    return lstatSync(path);
  } catch {
    return null;
  }
}

export function liesBehindLink(root: string, path: string): boolean {
  return foldersAbove(path).some((parent) => entryAt(join(root, parent))?.isSymbolicLink() ?? false);
}
