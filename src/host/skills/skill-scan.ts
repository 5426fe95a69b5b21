import { isUtf8 } from "node:buffer";
import { lstatSync, realpathSync } from "node:fs";
import { basename, sep } from "node:path";
import { readSmallFile } from "../files/bounded-read.ts";
import { isDirectory } from "../files/is-directory.ts";
import { isWithin } from "../files/path-containment.ts";
import type { SeenPaths } from "../files/seen-paths.ts";
import { characters, skillMetadataFor } from "./metadata/skill-metadata.ts";
import { ScanBudget } from "./scan-budget.ts";
import { type DiscoveredSkill, ownedName, SKILL_NAME, type SkillFamily } from "./skill.ts";
import { boundedSkillId } from "./skill-ids.ts";
import { isUnsafeIdentity, type SkillRoot } from "./skill-places.ts";

const MANIFEST = "SKILL.md";
const MAX_DEPTH = 6;
const MAX_CLAUDE_NAME = 64;
const MAX_MANIFEST_BYTES = 256 * 1024;
const MAX_SCANNED_BYTES = 32 * 1024 * 1024;
const MAX_RETAINED_BYTES = 8 * 1024 * 1024;

/** One search for skills, with its limits and the files that it has read. */
export class SkillScan {
  readonly seen: SeenPaths;
  readonly #budget = new ScanBudget();
  readonly #room = Buffer.allocUnsafe(MAX_MANIFEST_BYTES + 1);
  /** Real paths of skills found so far: a folder reached by two paths is one skill. */
  readonly #claimed = new Set<string>();
  #scannedBytes = 0;
  #retainedBytes = 0;

  constructor(seen: SeenPaths) {
    this.seen = seen;
  }

  /** The skills in one place, at most `remaining`. */
  async skillsIn(
    place: SkillRoot,
    remaining: number,
    accept: (skill: DiscoveredSkill) => boolean = () => true,
  ): Promise<DiscoveredSkill[]> {
    const skills: DiscoveredSkill[] = [];
    const visited = new Set<string>();
    const queue = [{ folder: place.root, path: "" }];
    for (let next = queue.shift(); next && skills.length < remaining; next = queue.shift()) {
      const { folder, path } = next;
      const real = this.seen.see(folder)?.isDirectory() ? realPath(folder) : null;
      if (this.#budget.isSpent) break;
      if (!real || visited.has(real)) continue;
      visited.add(real);
      for (const { name, isLink } of this.#budget.foldersIn(real)) {
        if (skills.length >= remaining) break;
        if (name.startsWith(".") || (place.skipSynced && name.toLowerCase() === "synced")) continue;
        const candidate = { folder: folder + sep + name, path: path === "" ? name : `${path}/${name}` };
        if (this.#budget.needsPause) await this.#budget.pause();
        // The link may later lead to another folder whose files are equally old, so the file is noted through the
        // link.
        if (isLink) this.seen.seeText(candidate.folder + sep + MANIFEST);
        const directory = isLink ? realFolder(candidate.folder) : real + sep + name;
        const skill = this.#read(place, candidate.folder, directory, candidate.path);
        if (skill === "taken") continue;
        if (skill) {
          const bytes = Buffer.byteLength(skill.manifest);
          if (this.#retainedBytes + bytes > MAX_RETAINED_BYTES || !accept(skill)) continue;
          this.#retainedBytes += bytes;
          skills.push(skill);
        } else if (place.recursive && candidate.path.split("/").length < MAX_DEPTH) queue.push(candidate);
      }
    }
    return skills;
  }

  /** Reserves room for a text; false when there is not enough. */
  retains(text: string): boolean {
    const bytes = Buffer.byteLength(text);
    if (this.#retainedBytes + bytes > MAX_RETAINED_BYTES) return false;
    this.#retainedBytes += bytes;
    return true;
  }

  /** The skill in a folder; null when there is none, "taken" when the folder has been read before. */
  #read(
    place: SkillRoot,
    folder: string,
    directory: string | null,
    path: string,
  ): DiscoveredSkill | "taken" | null {
    const name = path.slice(path.lastIndexOf("/") + 1);
    const { family, boundary } = place;
    const file = folder + sep + MANIFEST;
    const isOutside = directory !== null && boundary !== undefined && !isWithin(boundary, directory);
    const claim = `${family} ${directory}`;
    if (!directory || isOutside || this.#claimed.has(claim)) return "taken";
    const manifest = isEligible(family, name) ? this.#readManifest(file, boundary) : null;
    const metadata = manifest === null ? null : skillMetadataFor(family, manifest, name);
    if (manifest === null || !metadata) return null;
    this.#claimed.add(claim);
    const { provider, scope, source, locationLabel, presentationOrder, claudeOwner } = place;
    return {
      id: boundedSkillId(place.idPrefix, path.split("/")),
      name: ownedName(claudeOwner, metadata.name),
      baseName: metadata.name,
      displayName: metadata.displayName,
      description: metadata.description,
      source: typeof source === "function" ? source(name) : source,
      provider,
      family,
      scope,
      locationLabel,
      presentationOrder,
      directory,
      manifest,
      logicalPath: path,
      ...(claudeOwner !== undefined && { claudeOwner }),
    };
  }

  #readManifest(file: string, boundary: string | undefined): string | null {
    const bytes = this.#readBytes(file, boundary);
    if (!bytes || this.#scannedBytes + bytes.length > MAX_SCANNED_BYTES) {
      this.seen.seeText(file);
      return null;
    }
    this.seen.hasRead(file);
    this.#scannedBytes += bytes.length;
    const text = bytes.toString("utf8");
    // This character may be in the text, or stand for bytes that are not valid text.
    if (text.includes("\ufffd") && !isUtf8(bytes)) return null;
    return text.replace(/^\ufeff/, "");
  }

  #readBytes(file: string, boundary: string | undefined): Buffer | null {
    try {
      if (boundary !== undefined && lstatSync(file).isSymbolicLink()) {
        if (!isWithin(boundary, realpathSync.native(file))) return null;
      }
      return readSmallFile(file, this.#room, { followLinks: false });
    } catch (error) {
      return (error as NodeJS.ErrnoException).code === "ELOOP" ? this.#readShared(file) : null;
    }
  }

  /**
   * Reads a linked file only if the link's target is called SKILL.md too: a project could link any file on the
   * machine, and its content would be sent to the model.
   */
  #readShared(link: string): Buffer | null {
    try {
      const file = realpathSync.native(link);
      return basename(file) === MANIFEST ? readSmallFile(file, this.#room) : null;
    } catch {
      return null;
    }
  }
}

function isEligible(family: SkillFamily, name: string): boolean {
  if (family === "vorq") return SKILL_NAME.test(name);
  return !isUnsafeIdentity(name) && (family === "codex" || characters(name) <= MAX_CLAUDE_NAME);
}

function realPath(path: string): string | null {
  try {
    return realpathSync.native(path);
  } catch {
    return null;
  }
}

function realFolder(path: string): string | null {
  const real = realPath(path);
  return real && isDirectory(real) ? real : null;
}
