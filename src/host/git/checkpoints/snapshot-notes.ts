import { existsSync } from "node:fs";
import { join } from "node:path";
import { asArray, asRecord, asString, parseJson } from "../../../shared/text/json-values.ts";
import { readBoundedFile } from "../../files/bounded-read.ts";
import { runGit } from "../command/run-git.ts";
import type { RepositoryFolders } from "../repository.ts";
import { looseObject } from "./loose-objects.ts";

// What git does not store about a snapshot's files, so that the message of its commit tells it.

const MAX_EXCLUDE_BYTES = 64 * 1024;
/** If more files than this seem private, the drive gives every file the same mode, so none is noted. */
const MAX_PRIVATE_FILES = 1000;
/** With more staged files than this, as after a large merge, an undo leaves git's index alone. */
const MAX_STAGED_FILES = 1000;

/** By the setting of a project that was copied from Windows, git would write links as small texts. */
export const KEEPS_LINKS = "core.symlinks=true";

/** What one has to know to bring a snapshot's files back byte for byte. */
export interface StoringRules {
  /** Files that it holds as they are, not as git would commit them: no rule may be applied to them. */
  ownBytes: string[];
  /** Git's settings with which the files were stored. None are known of a snapshot of an earlier version. */
  storedWith: string[];
  /** The lines of the git folder's own list of what git ignores. */
  excluded: string[];
}

interface SnapshotNotes extends StoringRules {
  /** Untracked files that only their owner may read. */
  ownersOnly: string[];
  /** Files that are not in it. A "/" ends the name of a whole folder. */
  leftOut: string[];
  /** The files with staged changes, each after the mode and id that it has in git's index. Missing when not known. */
  staged?: string[] | undefined;
}

/** The message of a snapshot's commit. */
export function withNotes(message: string, { ownersOnly, staged, ...lists }: SnapshotNotes): string {
  const isNoted = ownersOnly.length > 0 && ownersOnly.length <= MAX_PRIVATE_FILES;
  const filled = Object.fromEntries(Object.entries(lists).filter(([, list]) => list.length > 0));
  const isStagedNoted = staged && staged.length <= MAX_STAGED_FILES;
  const notes = [{ ...filled, ...(isStagedNoted && { staged }) }, ...(isNoted ? [ownersOnly] : [])];
  return [message, ...notes.map((note) => `\n${JSON.stringify(note)}`), ""].join("\n");
}

export async function notedFiles(root: string, commit: string): Promise<SnapshotNotes> {
  const text =
    (await looseObject(root, commit)) ?? (await runGit(["cat-file", "commit", commit], root)).stdout;
  const notes = text.trimEnd().split("\n").map(parseJson);
  const all = (name: string) => notes.flatMap((note) => texts(asRecord(note)?.[name]));
  return {
    ...(notes.some((note) => asRecord(note)?.staged) && { staged: all("staged") }),
    ...{ ownersOnly: texts(notes.at(-1)), ownBytes: all("ownBytes"), leftOut: all("leftOut") },
    storedWith: all("storedWith").filter((setting) => STORING_SETTING.test(setting)),
    excluded: all("excluded"),
  };
}

const STORING_SETTING = /^(?:core\.(?:autocrlf|eol)=\w+|filter\.[^=]+=(?:false)?)$/;

/** The texts in a list that was stored. */
export const texts = (value: unknown) => (asArray(value) ?? []).flatMap((text) => asString(text) ?? []);

/** The lines by which the git folder itself says what git ignores. No tree of files has them. */
export function excludedNow({ commonGitDir }: RepositoryFolders): string[] {
  const file = join(commonGitDir, "info/exclude");
  const text = existsSync(file) && readBoundedFile(file, ({ size }) => size <= MAX_EXCLUDE_BYTES);
  return text ? (text.toString("utf8").match(/^[^#\s].*/gm) ?? []) : [];
}
