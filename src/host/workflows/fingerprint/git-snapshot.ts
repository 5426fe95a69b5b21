/*
 * Asks git for the commit, the branch, the index and the untracked files of a workspace, and turns
 * the two listings into a table of names. `takeSnapshot` gathers the raw output through the
 * `Reader`, `isSame` compares two such results byte by byte, and `fileTable` parses one and
 * rejects what it can't represent.
 */
import { isAbsolute, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { isWithin } from "../../files/path-containment.ts";
import type { Reader } from "./bounded-reader.ts";
import { changed, tooLarge, unsupported } from "./failures.ts";

const MAX_FILES = 20_000;
/** A file in conflict is listed up to three times. */
const MAX_RECORDS = 3 * MAX_FILES;
/**
 * Mode, hash and stage: plain files, executables and symbolic links, with 40 digits for SHA-1 up
 * to 64 for SHA-256. A submodule has mode 160000 and doesn't match.
 */
const TRACKED_FILE = /^(?:100644|100755|120000) [0-9a-f]{40,64} [0-3]$/;

/** The state of the working tree according to git. */
interface Snapshot {
  head: string;
  index: Buffer;
  untracked: Buffer;
}

export async function takeSnapshot(root: string, reader: Reader): Promise<Snapshot> {
  const branch = await reader.git(root, ["symbolic-ref", "--quiet", "HEAD"], true);
  const commit = await reader.git(root, ["rev-parse", "--verify", "--quiet", "HEAD^{commit}"], true);
  // A missing commit is fine only in a new repository; otherwise HEAD points to something that
  // can't be resolved.
  if (commit === "absent" && !(await isUnborn(root, branch, reader))) {
    throw new Error(t("O HEAD Git do espaço de trabalho é inválido.", "The workspace Git HEAD is invalid."));
  }
  const name = branch === "absent" ? "detached" : textOf(branch);
  // The zero byte can't occur in a branch name, so commit and name stay clearly apart.
  return {
    head: `${commit === "absent" ? "unborn" : textOf(commit)}\0${name}`,
    index: bytesOf(await reader.git(root, ["ls-files", "--stage", "-z"])),
    untracked: bytesOf(await reader.git(root, ["ls-files", "--others", "--exclude-standard", "-z"])),
  };
}

/** Whether the repository has no commit yet, which means that the branch doesn't exist either. */
async function isUnborn(root: string, branch: Buffer | "absent", reader: Reader): Promise<boolean> {
  // A detached HEAD names a commit directly, so without one it is invalid and not new.
  if (branch === "absent") return false;
  // `symbolic-ref` ends its output with a line break, which `show-ref` would take as part of the
  // name.
  const name = textOf(branch).replace(/\n$/, "");
  return (await reader.git(root, ["show-ref", "--verify", "--quiet", name], true)) === "absent";
}

export const isSame = (one: Snapshot, other: Snapshot) =>
  one.head === other.head && one.index.equals(other.index) && one.untracked.equals(other.untracked);

/** All files by name, with whether git tracks them. */
export function fileTable(root: string, { index, untracked }: Snapshot): Map<string, boolean> {
  const files = new Map<string, boolean>();
  const add = (path: Buffer, tracked: boolean) => {
    const name = textOf(path);
    if (!isPlainName(root, name)) throw unsupported();
    // The stages of a file in conflict share one name and count as one file. A tracked name stays
    // tracked even if it is also listed as untracked.
    files.set(name, tracked || files.get(name) === true);
    if (files.size > MAX_FILES) throw tooLarge();
  };
  for (const record of recordsIn(index)) {
    // Byte 9 is the tab between the details and the path, as in "100644 <hash> 0", tab,
    // "src/a.ts".
    const tab = record.indexOf(9);
    if (tab < 0) throw changed();
    // Any other kind of entry is a repository inside this one.
    if (!TRACKED_FILE.test(textOf(record.subarray(0, tab)))) throw unsupported();
    add(record.subarray(tab + 1), true);
  }
  for (const record of recordsIn(untracked)) add(record, false);
  return files;
}

function recordsIn(listing: Buffer): Buffer[] {
  const records: Buffer[] = [];
  let start = 0;
  for (let end = listing.indexOf(0); end >= 0; end = listing.indexOf(0, start)) {
    // The records are views into the listing and not copies.
    records.push(listing.subarray(start, end));
    if (records.length > MAX_RECORDS) throw tooLarge();
    start = end + 1;
  }
  // With `-z` a zero byte ends every record, so leftover bytes mean an incomplete listing.
  if (start < listing.length) throw changed();
  return records;
}

function isPlainName(root: string, name: string): boolean {
  const parts = name.split("/");
  // Rejects empty parts as in "a//b", steps such as "..", and ".git" in any case, since some file
  // systems ignore case.
  const isPlain = (part: string) => !["", ".", ".."].includes(part) && part.toLowerCase() !== ".git";
  // Windows reads a backslash or colon as path syntax and drops a final dot or space, so such a
  // name could reach a different file.
  const isReadable =
    process.platform !== "win32" || !(/[\\:]/.test(name) || parts.some((part) => /[. ]$/.test(part)));
  return !isAbsolute(name) && parts.every(isPlain) && isReadable && isWithin(root, resolve(root, name));
}

const bytesOf = (output: Buffer | "absent") => (output === "absent" ? Buffer.alloc(0) : output);

/** Decodes git's output; throws for bytes that aren't valid UTF-8. */
export function textOf(output: Buffer | "absent"): string {
  const bytes = bytesOf(output);
  const text = bytes.toString("utf8");
  // Invalid bytes decode to a replacement character, so encoding the text again gives different
  // bytes.
  if (Buffer.from(text).equals(bytes)) return text;
  throw new Error(
    t(
      "O fluxo de trabalho exige caminhos de arquivo UTF-8 válidos.",
      "The workflow requires valid UTF-8 file paths.",
    ),
  );
}
