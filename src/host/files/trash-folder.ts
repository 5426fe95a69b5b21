import { existsSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { rename } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, dirname, join, relative } from "node:path";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { entryAt } from "./entry-at.ts";
import { isByOthers } from "./others-files.ts";

/**
 * One folder in the system's trash for all that is taken from a project at once, with the paths as they are there. On
 * Linux the files go straight into the trash, so a host that ends in the middle leaves nothing lying about. Elsewhere
 * only the system knows its trash: until `close`, the folder lies beside the project.
 */
export class TrashFolder {
  readonly #project: string;
  readonly #platform: NodeJS.Platform;
  #folder: string | undefined;
  #isThere: boolean | undefined;

  constructor(project: string, platform = process.platform) {
    this.#project = project;
    this.#platform = platform;
  }

  /**
   * Where a file of the project can be kept, in a folder that exists. Undefined when the project has no trash. Throws
   * when nothing can be put there now.
   */
  placeFor(path: string): string | undefined {
    this.#isThere ??= hasTrash(this.#project, this.#platform);
    if (!this.#isThere) return undefined;
    this.#folder ??= this.#make();
    const place = join(this.#folder, path);
    mkdirSync(dirname(place), { recursive: true });
    return place;
  }

  async close(): Promise<void> {
    const folder = this.#folder;
    if (!folder || this.#platform === "linux") return;
    const tell = (error: unknown) => log("trash", errorMessage(error));
    try {
      const { default: trash } = await import("trash");
      await trash([folder], { glob: false });
    } catch (error) {
      tell(error);
      // A remote host has no packages.
      if (this.#platform === "darwin")
        await rename(folder, join(homedir(), ".Trash", basename(folder))).catch(tell);
    }
  }

  #make(): string {
    const trash = trashFor(this.#project, this.#platform);
    const now = new Date();
    const local = new Date(now.getTime() - now.getTimezoneOffset() * 60_000).toISOString().slice(0, 19);
    const moment = local.replace("T", " ").replaceAll(":", "-");
    // Systems limit how long a name may be.
    const project = [...basename(this.#project)].slice(0, 50).join("");
    const title = `${project}, ${t("desfeito", "undone")} ${moment}`;
    const files = this.#platform === "linux" ? join(trash, "files") : trash;
    const isTaken = (name: string) => existsSync(join(files, name));
    let name = title;
    for (let number = 2; isTaken(name); number++) name = `${title} (${number})`;
    if (this.#platform === "linux") {
      // "Restore" brings the folder back beside the project. In a drive's own trash, paths begin at the drive.
      const origin = join(dirname(this.#project), name);
      const path = basename(trash) === "Trash" ? origin : relative(dirname(trash), origin);
      const escaped = path.split("/").map(encodeURIComponent).join("/");
      const info = join(trash, "info");
      mkdirSync(info, { recursive: true, mode: 0o700 });
      writeFileSync(
        join(info, `${name}.trashinfo`),
        `[Trash Info]\nPath=${escaped}\nDeletionDate=${local}\n`,
      );
    }
    mkdirSync(join(files, name), { recursive: true, mode: 0o700 });
    return join(files, name);
  }
}

/** Whether what is taken from the project goes to the trash. */
export function hasTrash(project: string, platform = process.platform): boolean {
  const trash = trashFor(project, platform);
  return isWritable(platform === "linux" ? join(trash, "files") : trash);
}

/**
 * The folder that is the trash for the project's drive, or from which the system takes things there. If none can be made
 * on that drive, the person's own: files are copied there.
 */
function trashFor(project: string, platform: NodeJS.Platform): string {
  const driveOf = (place: string) => statSync(standing(place), { throwIfNoEntry: false })?.dev;
  const drive = driveOf(project);
  const above = dirname(project);
  if (platform !== "linux") {
    const isBeside = above !== project && driveOf(above) === drive && isWritable(above);
    return isBeside ? above : homedir();
  }
  const own = join(process.env.XDG_DATA_HOME || join(homedir(), ".local/share"), "Trash");
  // In a drive's topmost folder, it must not become a part of the project.
  if (driveOf(own) === drive || above === project || driveOf(above) !== drive) return own;
  let top = above;
  while (dirname(top) !== top && driveOf(dirname(top)) === drive) top = dirname(top);
  const ofDrive = join(top, `.Trash-${process.getuid?.()}`);
  // Whoever had the drive before may have left a link there that leads anywhere. Where several people share the drive,
  // one of them may have made the folder to get at what others throw away.
  const there = entryAt(ofDrive);
  const isOurs = !there || (!there.isSymbolicLink() && !isByOthers(ofDrive, project));
  return isOurs && isWritable(ofDrive) ? ofDrive : own;
}

/** Whether something can be put into the folder, or the folder be made. Trying it tells: rights alone don't. */
function isWritable(folder: string): boolean {
  try {
    const tried = mkdtempSync(join(standing(folder), ".vorq-"));
    // On Windows, another program may look into it at once.
    rmSync(tried, { recursive: true, maxRetries: 3 });
    return true;
  } catch {
    return false;
  }
}

/** The path, or the first above it at which something stands, perhaps a link into nowhere. */
const standing = (path: string): string => (entryAt(path) ? path : standing(dirname(path)));
