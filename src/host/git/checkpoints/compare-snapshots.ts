import { t } from "../../../shared/language/ui-language.ts";
import { log } from "../../diagnostics/log.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { runGit } from "../command/run-git.ts";
import { repositoryFolders } from "../repository.ts";
import { heldPaths, names } from "./git-paths.ts";
import { looseTree } from "./loose-objects.ts";
import { CAPTURE_TIMEOUT_MS, commitWorkingTree, type WorkingTree } from "./working-tree.ts";

/** Stores the present working tree, for an undo. */
export async function presentTree(repoRoot: string): Promise<WorkingTree | null> {
  const repository = await repositoryFolders(repoRoot);
  return repository && commitWorkingTree(repository, "vorq checkpoint", "undo");
}

/** Two commits or trees. */
export type Pair = readonly [before: string | undefined, after: string | undefined];

/**
 * The paths that differ within each pair; a moved file counts at both places. Undefined for a pair of which git does
 * not know both. Throws when git can't compare them.
 */
export async function changedBetween(
  repoRoot: string,
  pairs: readonly Pair[],
): Promise<(string[] | undefined)[]> {
  const trees = await treesOf(repoRoot, new Set(pairs.flat().filter((name) => name !== undefined)));
  const lines = pairs.map((pair) => pair.map((name = "") => trees.get(name)));
  const known = lines.filter(([before, after]) => before && after && before !== after);
  const input = [...new Set(known.map((line) => `${line.join(" ")}\n`))].join("");
  const options = ["--stdin", "-r", "--name-only", "--no-renames", "-z"];
  const output = input === "" ? "" : await compared(repoRoot, ["diff-tree", ...options], input);
  const changes = new Map<string, string[]>();
  const [, ...pieces] = output.split(/(?:^|(?<=\0))([0-9a-f]{40,64} [0-9a-f]{40,64})\n/);
  for (let place = 0; place < pieces.length; place += 2) {
    changes.set(pieces[place] ?? "", names(pieces[place + 1] ?? ""));
  }
  return lines.map((line) => (line.includes(undefined) ? undefined : (changes.get(line.join(" ")) ?? [])));
}

/** Whether git still has the snapshot. */
export const isKnown = async (repoRoot: string, commit: string): Promise<boolean> =>
  (await treesOf(repoRoot, new Set([commit])).catch(() => new Map())).size > 0;

/** The trees of commits and trees, as far as git knows them. */
export async function treesOf(repoRoot: string, asked: ReadonlySet<string>): Promise<Map<string, string>> {
  const trees = new Map<string, string>();
  for (const name of asked) {
    const tree = await looseTree(repoRoot, name);
    if (tree) trees.set(name, tree);
  }
  const others = [...asked].filter((name) => !trees.has(name));
  if (others.length === 0) return trees;
  const input = others.map((name) => `${name}^{tree}\n`).join("");
  const answers = await compared(repoRoot, ["cat-file", "--batch-check=%(objectname)"], input);
  for (const [index, answer] of answers.split("\n").entries()) {
    const name = others[index];
    if (name && /^[0-9a-f]+$/.test(answer)) trees.set(name, answer);
  }
  return trees;
}

async function compared(repoRoot: string, args: readonly string[], input: string): Promise<string> {
  const { ok, stdout, stderr, spawnError } = await runGit(args, repoRoot, {
    timeoutMs: CAPTURE_TIMEOUT_MS,
    input,
  });
  if (ok) return stdout;
  log("checkpoint", "não foi possível comparar os snapshots do turno:", stderr || spawnError);
  throw new Error(comparisonFailed());
}

const comparisonFailed = () =>
  t(
    "As alterações desde este pedido são grandes demais para comparar.",
    "The changes since this request are too large to compare.",
  );

/** How the present tree differs from a snapshot at a path. */
export interface Difference {
  /** What the snapshot has there. */
  before?: Stored;
  /** What the present tree has there. */
  now?: Stored;
}

interface Stored {
  /** Git's id of the content. Undefined when the present files could not be stored or compared. */
  id?: string;
  /** A repository inside this one: git only knows its name. */
  isRepository?: boolean;
}

const REPOSITORY_MODE = "160000";
const NOTHING_MODE = "000000";

/**
 * All differences between the snapshot and the present. The snapshot is compared with a stored tree of the present and
 * not with the working files: the index does not know files that were never added, so git would report them as deleted.
 */
export async function differencesFrom(
  root: string,
  commit: string,
  present: WorkingTree | null,
  /** What is told of these when nothing can be compared: that they may differ. */
  paths: readonly string[],
): Promise<Map<string, Difference>> {
  const compare = ["diff", "--raw", "--no-abbrev", "--no-renames", "-z", commit, present?.tree ?? ""];
  const diff = present ? await runGit(compare, root) : null;
  if (!diff?.ok) {
    const held = await heldPaths(root, commit, paths);
    return new Map(paths.map((path) => [path, { now: {}, ...(held.has(path) && { before: {} }) }]));
  }
  const differences = new Map<string, Difference>();
  const repositories = new Set<string>();
  const pieces = names(diff.stdout).values();
  for (const piece of pieces) {
    const path = pieces.next().value;
    const [before = "", after = "", idBefore = "", idAfter = ""] = piece.slice(1).split(" ");
    if (path === undefined) break;
    const stored = (mode: string, id: string) => ({ id, isRepository: mode === REPOSITORY_MODE });
    if (before === REPOSITORY_MODE) repositories.add(path);
    differences.set(path, {
      ...(before !== NOTHING_MODE && { before: stored(before, idBefore) }),
      ...(after !== NOTHING_MODE && { now: stored(after, idAfter) }),
    });
  }
  if (repositories.size === 0) return differences;
  // Whether files in what was a repository are new, nobody can tell.
  return new Map(
    [...differences].filter(([path]) => !foldersAbove(path).some((parent) => repositories.has(parent))),
  );
}
