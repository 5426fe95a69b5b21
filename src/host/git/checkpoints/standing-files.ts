import { randomUUID } from "node:crypto";
import { linkSync, lstatSync, mkdirSync, renameSync, rmSync, type Stats } from "node:fs";
import { cp, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { entryAt } from "../../files/entry-at.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import type { TrashFolder } from "../../files/trash-folder.ts";
import { inTurns } from "../../waiting/in-turns.ts";

/**
 * The files that an undo may replace or remove. Each is looked at again in the moment in which that happens: what
 * somebody has saved since the undo was planned is in no snapshot, so it stays. What is replaced or removed goes to the
 * trash.
 */
export class StandingFiles {
  readonly #root: string;
  readonly #trash: TrashFolder;
  readonly #known = new Map<string, string | undefined>();
  /** What somebody has saved since. */
  readonly #saved: Set<string>;
  /** The files that have been put in place, by their numbers on the drive. */
  readonly #placed = new Set<bigint | undefined>();

  constructor(root: string, trash: TrashFolder, saved: readonly string[] = []) {
    this.#root = root;
    this.#trash = trash;
    this.#saved = new Set(saved);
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

  /** Moves a file to its place, in one step. What stands there goes to the trash. */
  async replace(path: string, by: string): Promise<void> {
    // A file or link may have taken the place of a folder.
    const isInTheWay = (parent: string) => entryAt(join(this.#root, parent))?.isDirectory() === false;
    const inTheWay = foldersAbove(path).find(isInTheWay);
    if (inTheWay !== undefined) await this.remove(inTheWay);
    const file = join(this.#root, path);
    await this.#throughTrash(path, async () => {
      try {
        this.#put(path, by);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code !== "EXDEV") throw error;
        // The new file is on another drive.
        const beside = `${file}.${randomUUID()}`;
        try {
          await cp(by, beside, { verbatimSymlinks: true });
          this.#put(path, beside);
        } finally {
          await rm(beside, { force: true });
        }
      }
    });
  }

  async remove(path: string): Promise<void> {
    const file = join(this.#root, path);
    // Where names ignore case, a file that has its old name again still answers to the new one.
    if (this.#placed.has(numberOf(file))) return;
    await this.#throughTrash(path, () => {
      this.#check(path);
      rmSync(file, { force: true });
    });
  }

  /** Does something that takes away what stands at the path, once that is in the trash. */
  async #throughTrash(path: string, change: () => Promise<void> | void): Promise<void> {
    this.#check(path);
    let kept = standingAt(this.#root, path) && this.#trash.placeFor(path);
    // If the trash is on a drive that ignores case, another file may be there.
    while (kept && entryAt(kept)) kept += "~";
    try {
      if (kept) await keep(join(this.#root, path), kept);
      await change();
    } catch (error) {
      // It is still in its place.
      if (kept) await rm(kept, { force: true });
      throw error;
    }
  }

  #put(path: string, by: string): void {
    this.#check(path);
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

/** Gives the file a second name, or copies it where the drive has no links. */
async function keep(file: string, kept: string): Promise<void> {
  try {
    // Some systems would link to the file behind a link.
    if (lstatSync(file).isFile()) return linkSync(file, kept);
  } catch {
    // It is copied.
  }
  await cp(file, kept, {
    errorOnExist: true,
    force: false,
    preserveTimestamps: true,
    verbatimSymlinks: true,
  });
}

/** The file or link that stands at the path itself, not in a folder to which a link leads. */
export function standingAt(root: string, path: string): Stats | undefined {
  const entry = liesBehindLink(root, path) ? undefined : entryAt(join(root, path));
  return entry && !entry.isDirectory() ? entry : undefined;
}

/** Whether a folder stands at the path itself; what a link leads to does not count. */
export function isFolderAt(root: string, path: string): boolean {
  return !liesBehindLink(root, path) && entryAt(join(root, path))?.isDirectory() === true;
}

/** The number by which the drive knows a file. On Windows, neighbours differ only in digits that a `number` drops. */
function numberOf(file: string): bigint | undefined {
  try {
    return lstatSync(file, { bigint: true }).ino;
  } catch {
    return undefined;
  }
}

export function liesBehindLink(root: string, path: string): boolean {
  return foldersAbove(path).some((parent) => entryAt(join(root, parent))?.isSymbolicLink() ?? false);
}
