import type { CommitChange } from "../../../shared/git/commit-selection.ts";
import { t } from "../../../shared/language/ui-language.ts";

/** A version of a file in an index or tree. */
interface IndexEntry {
  mode: string;
  id: string;
}

export interface StatusEntry extends CommitChange {
  /** The version in the last commit; for a renamed file, that of its source. */
  committed?: IndexEntry;
  /** The object in the index; zeros when there is none. */
  indexedId: string;
  /** Before or after the change, this is a repository inside this one. */
  submodule: boolean;
}

interface Status {
  /** "" when no branch is checked out. */
  branch: string;
  /** null on a branch without a commit. */
  head: string | null;
  /** The upstream branch has all commits of this one. */
  isPublished: boolean;
  entries: StatusEntry[];
}

export const STATUS = [
  "status",
  "--porcelain=v2",
  "--branch",
  "-z",
  "--untracked-files=all",
  // Changes inside a submodule can't be committed from here, and looking for them would run programs that it names.
  "--ignore-submodules=dirty",
];

const SUBMODULE_MODE = "160000";
const NO_MODE = "000000";
/** The number of fields before the path, by the record's type. */
const FIELDS: Record<string, number> = { "1": 8, "2": 9, u: 10, "?": 1 };

export function parseStatus(output: string): Status {
  const status: Status = { branch: "", head: null, isPublished: false, entries: [] };
  const known = new Map<string, StatusEntry>();
  const pieces = output.split("\0").filter(Boolean).values();
  for (const piece of pieces) {
    if (piece.startsWith("# ")) {
      readHeader(piece, status);
      continue;
    }
    // Another repository or worktree inside this one, which can't be committed from here.
    if (piece.startsWith("? ") && piece.endsWith("/")) continue;
    const entry = readEntry(piece, () => pieces.next().value);
    const earlier = known.get(entry.path);
    if (!earlier) {
      known.set(entry.path, entry);
      status.entries.push(entry);
    } else if (entry.untracked && earlier.indexStatus === "D") {
      // The file's deletion is staged, and there is a new file with the same name.
      Object.assign(earlier, { worktreeStatus: "?", unstaged: true, untracked: true });
    } else throw unreadable();
  }
  return status;
}

function readHeader(line: string, status: Status): void {
  const [, name, value = ""] = line.split(" ");
  if (name === "branch.oid") status.head = value === "(initial)" ? null : value;
  if (name === "branch.ab") status.isPublished = value === "+0";
  if (name === "branch.head") status.branch = value === "(detached)" ? "" : value;
}

function readEntry(record: string, next: () => string | undefined): StatusEntry {
  const kind = record[0] ?? "";
  const count = FIELDS[kind];
  const fields = record.split(" ");
  const path = count === undefined ? "" : fields.slice(count).join(" ");
  if (path === "") throw unreadable();
  const [, letters = ""] = fields;
  const sides = kind === "?" ? "??" : letters.replaceAll(".", " ");
  const [indexStatus = " ", worktreeStatus = " "] = sides;
  const untracked = kind === "?";
  const [headMode = NO_MODE, indexMode = NO_MODE, diskMode = NO_MODE, headId = "", indexedId = ""] =
    fields.slice(3);
  const tracked = kind === "1" || kind === "2";
  const from = kind === "2" ? next() : undefined;
  if (kind === "2" && !from) throw unreadable();
  return {
    path,
    ...(from && { from }),
    indexStatus,
    worktreeStatus,
    staged: !untracked && indexStatus !== " ",
    unstaged: !untracked && worktreeStatus !== " ",
    untracked,
    conflict: kind === "u",
    ...(tracked && headMode !== NO_MODE && { committed: { mode: headMode, id: headId } }),
    indexedId,
    submodule: tracked && [headMode, indexMode, diskMode].includes(SUBMODULE_MODE),
  };
}

const unreadable = () => new Error(t("O status do Git não pôde ser lido.", "Git status could not be read."));
