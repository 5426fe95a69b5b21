import { accessSync, constants, lstatSync } from "node:fs";
import { mkdir, readdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { shellWord } from "../../../shared/text/shell-word.ts";
import { COMMITTED_FILE, folderElsewhere } from "./leftovers.ts";
import { staleMessage } from "./selection-git.ts";

const HOOK_NAME = /^[a-z][a-z-]*$/;
/** These hooks may change what is committed after the person has reviewed it. */
const BEFORE_COMMIT = ["pre-commit", "prepare-commit-msg", "commit-msg"];

interface GuardedCommit {
  /** The folder for this commit's temporary files. */
  folder: string;
  branch: string;
  head: string | null;
  /** Computes the tree that the prepared index would commit. */
  tree(): Promise<string>;
}

/** The repository's own hooks. */
interface OwnHooks {
  folder: string;
  names: readonly string[];
  /** Whether git's settings name others, as they can since version 2.54. */
  hasOthers: boolean;
}

/**
 * Writes hooks that call the repository's own, and make sure that exactly the reviewed tree is committed to the
 * reviewed branch. Answers their folder.
 */
export async function guardedHooks(own: OwnHooks, commit: GuardedCommit): Promise<string> {
  const mayChange = own.hasOthers || own.names.some((name) => BEFORE_COMMIT.includes(name));
  const tree = mayChange ? await commit.tree() : null;
  const scripts = new Map([[TRANSACTION, transactionScript(own, commit, tree)]]);
  for (const name of own.names) {
    if (name === TRANSACTION || name === "post-commit") continue;
    const run = callHook(own.folder, name);
    scripts.set(name, tree && BEFORE_COMMIT.includes(name) ? checkedScript(run, tree) : run);
  }
  // Git passes over hooks that can't run, and a drive may let no program start, such as a memory stick.
  for (const wrappers of [join(commit.folder, "hooks"), folderElsewhere(commit.folder)]) {
    await mkdir(wrappers, { mode: 0o700 });
    await Promise.all(
      [...scripts].map(([name, script]) =>
        writeFile(join(wrappers, name), `#!/bin/sh\n${script}\n`, { mode: 0o700 }),
      ),
    );
    if (own.names.length === 0 || isRunnable(join(wrappers, TRANSACTION))) return wrappers;
  }
  throw new Error(
    t(
      "Os hooks deste repositório não podem ser executados aqui. Faça o commit pelo terminal.",
      "This repository's hooks can't run here. Commit from the terminal.",
    ),
  );
}

const TRANSACTION = "reference-transaction";

export async function ownHooks(folder: string, hasOthers: boolean): Promise<OwnHooks> {
  const names = await readdir(folder).catch((error: NodeJS.ErrnoException) => {
    if (error.code === "ENOENT" || error.code === "ENOTDIR") return [];
    throw error;
  });
  const runnable = names.filter((name) => HOOK_NAME.test(name) && isRunnable(join(folder, name)));
  return { folder, names: runnable, hasOthers };
}

function isRunnable(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    const status = lstatSync(path);
    return status.isFile() || status.isSymbolicLink();
  } catch {
    return false;
  }
}

/** A call of the repository's hook, with the same settings of git as in a manual commit. */
export const callHook = (hooks: string, name: string) =>
  `(unset GIT_CONFIG_PARAMETERS; exec ${shellWord(join(hooks, name))} "$@")`;

const checkedScript = (run: string, tree: string) => `${run} || exit
tree=$(git write-tree) || exit 1
[ "$tree" = ${tree} ] && exit
${complain(hookChanged())}`;

/** A hook that git runs before and after it moves the branch. */
function transactionScript(
  own: OwnHooks,
  { folder, branch, head }: GuardedCommit,
  tree: string | null,
): string {
  const ref = shellWord(`refs/heads/${branch}`);
  const checkTree = `
      tree=$(git rev-parse "$new^{tree}") || exit 1
      if [ "$tree" != ${tree} ]; then
        ${complain(hookChanged())}
      fi`;
  // Before the first commit, the old id consists of zeros.
  const isHead = head === null ? '[ -z "$(printf %s "$old" | tr -d 0)" ]' : `[ "$old" = ${head} ]`;
  const check = `ours= others=
while read -r old new name; do
  case "$1 $name" in
    "prepared "${ref})
      ours=1
      ${isHead} || exit 1${tree ? checkTree : ""} ;;
    "prepared HEAD" | "prepared refs/heads/"*) others=1 ;;
    "committed "${ref}) echo "$new" 1<>${shellWord(join(folder, COMMITTED_FILE))} ;;
  esac
done`;
  // HEAD has changed to another branch meanwhile.
  const refuse = `if [ "$others" ] && [ ! "$ours" ]; then
  ${complain(staleMessage())}
fi`;
  if (!own.names.includes(TRANSACTION)) return `${check}\n${refuse}`;
  return `updates=$(mktemp ${shellWord(join(folder, "reference.XXXXXX"))}) || exit 1
trap 'rm -f "$updates"' EXIT
cat >"$updates" || exit 1
${check} <"$updates"
${refuse}
${callHook(own.folder, TRANSACTION)} <"$updates"`;
}

const complain = (message: string) => `printf '%s\\n' ${shellWord(message)} >&2; exit 1`;

const hookChanged = () =>
  t(
    "Um hook alterou o conteúdo selecionado. Revise os arquivos e tente novamente.",
    "A hook changed the selected content. Review the files and try again.",
  );
