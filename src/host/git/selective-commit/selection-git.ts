import { t } from "../../../shared/language/ui-language.ts";
import { settledTerminalText } from "../../../shared/terminal-output/terminal-text.ts";
import type { GitResult } from "../command/git-result.ts";
import { type GitRunOptions, runGit } from "../command/run-git.ts";

const TIMEOUT_MS = 120_000;
/** Gives stopped hooks time to restore what they have set aside. */
const HOOK_GRACE_MS = 30_000;

/** Digests of changed files by path, as they were last read. */
export type KnownContents = Map<string, { stamp: string; digest: string }>;

/** A working tree, reserved for one operation. */
export interface Worktree {
  /** The real path. */
  root: string;
  gitDir: string;
  /** Variables that keep git from starting the repository's own filters. */
  quiet: Readonly<Record<string, string>>;
  contents: KnownContents;
}

/** Options for a single run of git. */
interface GitCall extends Pick<GitRunOptions, "input" | "chosen" | "started" | "runsHooks" | "stop"> {
  /** An index to use instead of the repository's own. */
  index?: string;
}

/**
 * Runs git for a selection of files: all paths are literal, not patterns. Programs named by the repository only run
 * for actions that the person has chosen.
 */
export async function git(worktree: Worktree, args: readonly string[], call: GitCall = {}): Promise<string> {
  const result = await tryGit(worktree, args, call);
  if (!result.ok) throw gitError(result);
  return result.stdout;
}

export function tryGit(
  { root, quiet }: Worktree,
  args: readonly string[],
  { index, ...options }: GitCall & Pick<GitRunOptions, "truncateStdout" | "printsFiles"> = {},
): Promise<GitResult> {
  // A run with hooks has no paths as arguments, and the hooks may need patterns.
  return runGit(options.runsHooks ? args : ["--literal-pathspecs", ...args], root, {
    ...{ ...options, timeoutMs: TIMEOUT_MS, killProcessGroup: true },
    ...(options.runsHooks && { graceMs: HOOK_GRACE_MS }),
    environment: {
      ...(!options.chosen && quiet),
      ...(index !== undefined && { GIT_INDEX_FILE: index }),
    },
  });
}

export function gitError({ stopped, timedOut, overflowed, stderr, stdout, spawnError }: GitResult): Error {
  if (/^(?:Author|Committer) identity unknown$/m.test(stderr)) return new Error(identityMessage());
  const reason = stopped
    ? t("O comando Git foi interrompido.", "The Git command was stopped.")
    : timedOut
      ? t("O comando Git excedeu o tempo limite.", "The Git command timed out.")
      : overflowed
        ? t("A saída do Git excedeu o limite permitido.", "Git output exceeded the allowed limit.")
        : t("O comando Git falhou.", "The Git command failed.");
  // Hooks often print colours, and overwrite lines to show their progress.
  const said = [stderr, stdout].map((output) => settledTerminalText(output).trim());
  const advice = /failed to sign the data|decrypt private key/.test(stderr) && signingMessage();
  return new Error([reason, ...said, spawnError, advice].filter(Boolean).join("\n"));
}

/** Without a terminal, git can't ask for the passphrase of a key, unless the system has a window for that. */
const signingMessage = () =>
  t(
    "Não foi possível assinar o commit. Se a chave tem senha, desbloqueie-a no terminal, com “ssh-add” ou “GPG_TTY=$(tty) gpg --clearsign < /dev/null”, e tente novamente.",
    "The commit could not be signed. If the key has a passphrase, unlock it in the terminal, with “ssh-add” or “GPG_TTY=$(tty) gpg --clearsign < /dev/null”, and try again.",
  );

/** The message for the first commit on a new machine. */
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
