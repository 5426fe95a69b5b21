import { t } from "../../../shared/language/ui-language.ts";
import { settledTerminalText } from "../../../shared/terminal-output/terminal-text.ts";
import type { GitResult } from "../command/git-result.ts";
import { type GitRunOptions, runGit } from "../command/run-git.ts";

const COMMIT_TIMEOUT_MS = 120_000;
const HOOK_GRACE_MS = 15_000;

/** A working tree that one operation has to itself. */
export interface Worktree {
  /** Its real path. */
  root: string;
  gitDir: string;
  /** Keeps git from starting the repository's own filters. */
  quiet: Readonly<Record<string, string>>;
}

/** Where one run of git differs from the others. */
interface GitCall extends Pick<GitRunOptions, "input" | "chosen" | "started"> {
  /** In place of the repository's own index. */
  index?: string;
  /** It is given no paths, and its hooks may look for some by a pattern. */
  runsHooks?: boolean;
}

/**
 * Runs git for a selection of files: every path is taken as it is written, never as a pattern. What the repository names
 * takes part only in what the person has chosen.
 */
export async function git(worktree: Worktree, args: readonly string[], call: GitCall = {}): Promise<string> {
  const result = await tryGit(worktree, args, call);
  if (!result.ok) throw gitError(result);
  return result.stdout;
}

export function tryGit(
  { root, quiet }: Worktree,
  args: readonly string[],
  { index, runsHooks, ...options }: GitCall & Pick<GitRunOptions, "truncateStdout" | "stdoutLimit"> = {},
): Promise<GitResult> {
  return runGit(
    runsHooks ? args : ["--literal-pathspecs", ...args],
    root,
    COMMIT_TIMEOUT_MS,
    {
      ...(!options.chosen && quiet),
      ...(index !== undefined && { GIT_INDEX_FILE: index }),
    },
    { ...options, killProcessGroup: true, ...(runsHooks && { graceMs: HOOK_GRACE_MS }) },
  );
}

export function gitError({ timedOut, overflowed, stderr, stdout, spawnError }: GitResult): Error {
  if (/^(?:Author|Committer) identity unknown$/m.test(stderr)) return new Error(identityMessage());
  const reason = timedOut
    ? t("O comando Git excedeu o tempo limite.", "The Git command timed out.")
    : overflowed
      ? t("A saída do Git excedeu o limite permitido.", "Git output exceeded the allowed limit.")
      : t("O comando Git falhou.", "The Git command failed.");
  // Hooks colour what they say, and write over their progress.
  const said = [stderr, stdout].map((output) => settledTerminalText(output).trim());
  return new Error([reason, ...said, spawnError].filter(Boolean).join("\n"));
}

/** Everybody's first commit on a new machine. */
const identityMessage = () =>
  t(
    `O Git ainda não sabe seu nome e e-mail, que são gravados em cada commit. Rode no terminal e tente novamente:
git config --global user.name "Seu nome"
git config --global user.email "voce@exemplo.com"`,
    `Git doesn't know your name and email yet, which are recorded in every commit. Run this in the terminal and try again:
git config --global user.name "Your name"
git config --global user.email "you@example.com"`,
  );

export const staleMessage = () =>
  t(
    "Os arquivos ou o índice mudaram. Atualize e revise a seleção novamente.",
    "Files or the index changed. Refresh and review the selection again.",
  );
