import { t } from "../../../shared/language/ui-language.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { log } from "../../diagnostics/log.ts";
import { foldersAbove } from "../../files/folders-above.ts";
import { quietGit } from "../command/run-git.ts";
import { wholeAnswer } from "../command/whole-answer.ts";
import { repositoryFolders } from "../repository.ts";
import { heldPaths } from "./git-paths.ts";
import { looseTree } from "./loose-objects.ts";
import { CAPTURE_TIMEOUT_MS, commitWorkingTree, type WorkingTree } from "./working-tree.ts";

/** Stores the present working tree, for an undo. */
export async function presentTree(repoRoot: string): Promise<WorkingTree | null> {
  const repository = await repositoryFolders(repoRoot);
  return repository && commitWorkingTree(repository, "vorq checkpoint", "undo");
}

/** Two commits or trees. */
export type Pair = readonly [before: string | undefined, after: string | undefined];

/** How the second of two trees differs from the first, by path. A moved file counts at both places. */
type Differences = ReadonlyMap<string, Difference>;

export interface Difference {
  before?: Stored;
  now?: Stored;
}

interface Stored {
  /** Git's id of the content. Undefined when the present files could not be stored or compared. */
  id?: string;
  /** Git's number for the kind of file. */
  mode?: string;
}

const REPOSITORY_MODE = "160000";
const NOTHING_MODE = "000000";

/** Of a repository inside this one, git only knows the name. */
export const isRepository = (stored: Stored | undefined) => stored?.mode === REPOSITORY_MODE;

/** Trees never change, and an undo compares the same ones again and again: what it shows, then what it does. */
const lastCompared = new Map<string, Differences>();
const MAX_REMEMBERED = 50;
const MAX_REMEMBERED_FILES = 1000;

/** The differences within each pair. Undefined where git doesn't know both. Throws when it can't compare them. */
export async function differencesBetween(
  repoRoot: string,
  pairs: readonly Pair[],
): Promise<(Differences | undefined)[]> {
  const trees = await treesOf(repoRoot, new Set(pairs.flat().filter((name) => name !== undefined)));
  const steps = pairs.map((pair) => {
    const [before, after] = pair.map((name = "") => trees.get(name));
    if (!before || !after) return undefined;
    return before === after ? "" : `${before} ${after}`;
  });
  const known = new Map(lastCompared);
  const unknown = [...new Set(steps)].flatMap((step) => (step && !known.has(step) ? step : []));
  for (const [step, differences] of await compareTrees(repoRoot, unknown)) {
    known.set(step, differences);
    remember(step, differences);
  }
  return steps.map((step) => (step === undefined ? undefined : (known.get(step) ?? new Map())));
}

/** Git starts once for all of them: each start takes long on some systems, and there may be one for each request. */
async function compareTrees(repoRoot: string, steps: readonly string[]): Promise<Map<string, Differences>> {
  const compared = new Map<string, Differences>();
  if (steps.length === 0) return compared;
  const compare = ["diff-tree", "--stdin", "-r", "--no-renames", "-z"];
  const pieces = (await answered(repoRoot, compare, steps.map((step) => `${step}\n`).join(""))).values();
  let differences = new Map<string, Difference>();
  for (const piece of pieces) {
    const path = pieces.next().value;
    if (path === undefined) break;
    // Git repeats a step's line before its first file.
    const [change = "", step] = piece.split("\n").reverse();
    if (step) {
      differences = new Map();
      compared.set(step, differences);
    }
    const [before = "", after = "", idBefore, idAfter] = change.slice(1).split(" ");
    // A name that is not valid text can't be passed to git, and everyone here knows it by this character.
    differences.set(path.replace(/\p{Surrogate}/gu, "\uFFFD"), {
      ...(before !== NOTHING_MODE && idBefore && { before: { id: idBefore, mode: before } }),
      ...(after !== NOTHING_MODE && idAfter && { now: { id: idAfter, mode: after } }),
    });
  }
  return compared;
}

function remember(step: string, differences: Differences): void {
  if (differences.size > MAX_REMEMBERED_FILES) return;
  lastCompared.set(step, differences);
  const [oldest = ""] = lastCompared.keys();
  if (lastCompared.size > MAX_REMEMBERED) lastCompared.delete(oldest);
}

/** The paths that differ within each pair. */
export const changedBetween = async (repoRoot: string, pairs: readonly Pair[]) =>
  (await differencesBetween(repoRoot, pairs)).map((found) => found && [...found.keys()]);

/** Whether git still has the snapshot. */
export const isKnown = async (repoRoot: string, commit: string): Promise<boolean> =>
  (await treesOf(repoRoot, new Set([commit])).catch(() => new Map())).size > 0;

/** The trees of commits and trees, as far as git knows them. */
async function treesOf(repoRoot: string, asked: ReadonlySet<string>): Promise<Map<string, string>> {
  const trees = new Map<string, string>();
  for (const name of asked) {
    const tree = await looseTree(repoRoot, name);
    if (tree) trees.set(name, tree);
  }
  const others = [...asked].filter((name) => !trees.has(name));
  if (others.length === 0) return trees;
  const input = others.map((name) => `${name}^{tree}\n`).join("");
  const [answers = ""] = await answered(repoRoot, ["cat-file", "--batch-check=%(objectname)"], input);
  for (const [index, answer] of answers.split("\n").entries()) {
    const name = others[index];
    if (name && /^[0-9a-f]+$/.test(answer)) trees.set(name, answer);
  }
  return trees;
}

async function answered(repoRoot: string, args: readonly string[], input: string): Promise<string[]> {
  try {
    return await wholeAnswer(quietGit(args), repoRoot, CAPTURE_TIMEOUT_MS, input);
  } catch (error) {
    log("checkpoint", "não foi possível comparar os snapshots do turno:", errorMessage(error));
    throw new Error(comparisonFailed());
  }
}

const comparisonFailed = () =>
  t(
    "As alterações desde este pedido são grandes demais para comparar.",
    "The changes since this request are too large to compare.",
  );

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
  const [differences] = present
    ? await differencesBetween(root, [[commit, present.tree]]).catch(() => [])
    : [];
  if (!differences) {
    const held = await heldPaths(root, commit, paths);
    return new Map(paths.map((path) => [path, { now: {}, ...(held.has(path) && { before: {} }) }]));
  }
  const repositories = new Set(
    [...differences].flatMap(([path, { before }]) => (isRepository(before) ? path : [])),
  );
  // Whether files in what was a repository are new, nobody can tell.
  const isUnclear = (path: string) => foldersAbove(path).some((parent) => repositories.has(parent));
  return new Map([...differences].filter(([path]) => repositories.size === 0 || !isUnclear(path)));
}
