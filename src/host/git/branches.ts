import { lstatSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { t, uiLocale } from "../../shared/language/ui-language.ts";
import { settledTerminalText } from "../../shared/terminal-output/terminal-text.ts";
import { cutText } from "../../shared/text/cut-text.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { assertValid, assertValidBase, branchExists, branchNameProblem, sanitize } from "./branch-names.ts";
import { detailOf, failure, timedOutWhy } from "./command/git-failure.ts";
import type { GitResult } from "./command/git-result.ts";
import { runGit } from "./command/run-git.ts";
import { readGitHubRemoteUrl } from "./remote-url.ts";
import { currentBranch, followedPullRequest, pushTarget, pushUrl, repositoryFolders } from "./repository.ts";
import { takeBackSwitch } from "./stopped-switch.ts";

const LAST_WORKTREE_SUFFIX = 99;
/** The longest name that file systems allow, with room for a number. */
const MAX_FOLDER_BYTES = 240;
/** A new copy of a large repository takes a while to remove. */
const REMOVAL_TIMEOUT_MS = 120_000;
const FULL_COMMIT = /^[0-9a-f]{40,64}$/;

/** The local branches: the current one first, then the others by name. */
export async function localBranches(dir: string): Promise<string[]> {
  // Not `refname:short`, which is "heads/name" when a tag has the same name.
  const listed = await runGit(["for-each-ref", "--format=%(HEAD)%(refname:lstrip=2)", "refs/heads"], dir);
  if (!listed.ok) return [];
  const lines = listed.stdout.split("\n").filter((line) => line.slice(1).trim() !== "");
  const current = lines
    .find((line) => line.startsWith("*"))
    ?.slice(1)
    .trim();
  const order = new Intl.Collator(uiLocale(), { numeric: true, sensitivity: "base" });
  const others = lines.map((line) => line.slice(1).trim()).filter((name) => name !== current);
  others.sort(order.compare);
  return current === undefined ? others : [current, ...others];
}

interface CheckOut {
  branch: string;
  /** Where the branch is checked out, if not in the folder in which git runs. */
  folder?: string;
  stop: AbortSignal | undefined;
}

/**
 * Runs a git command that checks out a branch. Only `stop` ends it: large files are downloaded, the repository's hook
 * may install packages, and a checkout that was broken off leaves files of both branches. Git also reports an error when
 * only the hook failed, which runs after the checkout; that counts as done.
 */
async function checkOut(
  args: readonly string[],
  dir: string,
  { branch, folder = dir, stop }: CheckOut,
): Promise<GitResult> {
  const before = await currentBranch(folder);
  const result = await runGit(args, dir, { chosen: true, runsHooks: true, stop });
  if (result.ok || result.stopped || before === branch) return result;
  return { ...result, ok: (await currentBranch(folder)) === branch };
}

const takeBack = (dir: string, branch: string, began: number) =>
  takeBackSwitch(dir, branch, began).catch((error) => log("repo", errorMessage(error)));

/** Creates a branch at HEAD and checks it out. */
export async function createBranch(dir: string, raw: string, stop?: AbortSignal): Promise<void> {
  const began = Date.now();
  const branch = raw.trim();
  await assertValid(branch, dir);
  const result = await checkOut(["switch", "-c", branch], dir, { branch, stop });
  if (result.ok) return;
  if (result.stopped) await takeBack(dir, branch, began);
  throw failure(
    t(`Não foi possível criar a branch “${branch}”.`, `Couldn't create branch “${branch}”.`),
    timedOutWhy(
      result,
      t(
        "O git recusou a operação — o nome pode já existir ou o repositório está em um estado que impede a troca.",
        "Git rejected the operation — the branch name may already exist or the repository may be in a state that prevents switching.",
      ),
    ),
    t(
      "Escolha outro nome, resolva o estado do repositório e tente novamente.",
      "Choose another branch name, resolve the repository state, and try again.",
    ),
    detailOf(result),
  );
}

export async function switchBranch(dir: string, raw: string, stop?: AbortSignal): Promise<void> {
  const began = Date.now();
  const name = raw.trim();
  await assertValid(name, dir);
  // By default git overwrites files that are ignored here and belong to the other branch.
  const result = await checkOut(["switch", "--no-overwrite-ignore", name], dir, { branch: name, stop });
  if (result.ok) return;
  if (result.stopped) await takeBack(dir, name, began);
  throw failure(
    t(`Não foi possível mudar para a branch “${name}”.`, `Couldn't switch to branch “${name}”.`),
    timedOutWhy(
      result,
      t(
        "O git recusou a troca — pode haver alterações não commitadas ou a branch está em uso em outro worktree.",
        "Git rejected the switch — there may be uncommitted changes or the branch may be in use in another worktree.",
      ),
    ),
    t(
      "Commite ou guarde as alterações, ou marque “worktree” para trabalhar em paralelo.",
      "Commit or stash the changes, or turn on “worktree” to work in parallel.",
    ),
    detailOf(result),
  );
}

/** Checks out a new branch in a folder beside the repository; answers that folder. */
export async function createWorktree(
  dir: string,
  newBranch: string,
  rawBase: string,
  stop?: AbortSignal,
): Promise<string> {
  const action = t("Não foi possível criar o worktree.", "Couldn't create the worktree.");
  const name = newBranch.trim();
  const base = rawBase.trim();
  await assertValid(name, dir);
  assertValidBase(base, action);
  const repository = await repositoryFolders(dir);
  if (!repository) {
    throw failure(
      action,
      t(`A pasta “${dir}” não é um repositório git.`, `The folder “${dir}” isn't a Git repository.`),
      t(
        "Escolha uma pasta versionada ou desmarque “worktree”.",
        "Choose a version-controlled folder or turn off “worktree”.",
      ),
    );
  }
  if (await branchExists(dir, name)) {
    throw failure(
      action,
      t(
        `A branch “${name}” já existe neste repositório.`,
        `Branch “${name}” already exists in this repository.`,
      ),
      t(
        "Tente novamente — cada nome gerado traz um sufixo aleatório.",
        "Try again — each generated branch name includes a random suffix.",
      ),
    );
  }
  const path = availableWorktreePath(repository.root, name);
  const args = ["worktree", "add", path, "-b", name, ...(base ? [base] : [])];
  const result = await checkOut(args, dir, { branch: name, folder: path, stop });
  if (result.ok) return path;
  // When the checkout fails, git has already created the branch, and the folder too if only its hook was stopped.
  if (!result.stderr.includes("already exists")) {
    await runGit(["worktree", "remove", "--force", path], dir, { timeoutMs: REMOVAL_TIMEOUT_MS });
    await runGit(["branch", "-D", name], dir);
  }
  const start = base || "HEAD";
  throw failure(
    t(`Não foi possível criar o worktree em “${path}”.`, `Couldn't create the worktree at “${path}”.`),
    timedOutWhy(
      result,
      t(
        `O git recusou a operação — “${start}” pode não existir ou a pasta de destino não pôde ser criada.`,
        `Git rejected the operation — “${start}” may not exist or the destination folder couldn't be created.`,
      ),
    ),
    t("Escolha outra branch de origem e tente novamente.", "Choose another source branch and try again."),
    detailOf(result),
  );
}

/** A path beside the repository with the names of both. */
function suggestedWorktreePath(repoRoot: string, branch: string): string {
  const root = repoRoot.replace(/(?<=[^/])\/+$/, "");
  const ending = `-${sanitize(branch)}`;
  const isLong = Buffer.byteLength(basename(root) + ending) > MAX_FOLDER_BYTES;
  return isLong ? join(dirname(root), cutText(basename(root), 40) + ending) : root + ending;
}

/** The suggested path, or a similar one that is free. */
export function availableWorktreePath(repoRoot: string, branch: string): string {
  const suggested = suggestedWorktreePath(repoRoot, branch);
  if (isFree(suggested)) return suggested;
  for (let suffix = 2; suffix <= LAST_WORKTREE_SUFFIX; suffix++) {
    if (isFree(`${suggested}-${suffix}`)) return `${suggested}-${suffix}`;
  }
  return `${suggested}-${Math.floor(Date.now() / 1000)}`;
}

/**
 * Pushes the branch, or exactly the reviewed commit under its name, and sets it as upstream. The repository's hooks may
 * run tests before, so only `stop` ends it.
 */
export async function pushBranch(
  dir: string,
  branch: string,
  { commit, stop }: { commit?: string; stop?: AbortSignal } = {},
): Promise<void> {
  const name = branch.trim();
  const problem = branchNameProblem(name);
  if (problem !== null) {
    throw failure(
      t("Nome de branch inválido.", "Invalid branch name."),
      problem,
      t("Renomeie a branch antes de publicá-la.", "Rename the branch before publishing it."),
    );
  }
  if (commit !== undefined && !FULL_COMMIT.test(commit)) {
    throw new Error(t("Commit inválido para publicação.", "Invalid commit to push."));
  }
  const pullRequest = await followedPullRequest(dir, name);
  if (pullRequest !== undefined) {
    throw failure(
      t(`Não foi possível publicar a branch “${name}”.`, `Couldn't push branch “${name}”.`),
      t(
        `Ela é da pull request nº ${pullRequest}, que não aceita commits seus.`,
        `It belongs to pull request #${pullRequest}, which doesn't accept your commits.`,
      ),
      t(
        "Para publicar a sua versão, crie outra branch a partir dela.",
        "To publish your own version, create another branch from it.",
      ),
    );
  }
  // The full name, since a branch called "+main" would otherwise overwrite main by force.
  const ref = `refs/heads/${name}`;
  const target = await pushTarget(dir, name);
  const { remote } = target;
  const refs = `${commit ?? ref}:refs/heads/${target.name}`;
  const args = ["push", ...(commit === undefined ? ["--set-upstream"] : []), remote, refs];
  const pushed = await runGit(args, dir, { chosen: true, runsHooks: true, stop });
  if (!pushed.ok) {
    if ((await pushUrl(dir, remote)) === null) throw withoutRemote(name);
    const isByHook = refusedByHook(pushed);
    // Most tests and linters print what they find on their normal output.
    const detail = isByHook
      ? settledTerminalText(`${pushed.stdout}\n${pushed.stderr}`).trim()
      : detailOf(pushed);
    // On one line there would only be the beginning, and a hook says last why it refuses.
    const isBelow = isByHook || commit !== undefined;
    const [why, how] = whyRefused(pushed);
    const refused = failure(
      t(`Não foi possível publicar a branch “${name}”.`, `Couldn't push branch “${name}”.`),
      timedOutWhy(pushed, why),
      pushed.stopped ? "" : how,
      isBelow ? "" : detail,
    );
    throw isBelow && detail !== "" ? new Error(`${refused.message}\n${detail}`) : refused;
  }
  // Git notes nothing of what stands at a mere address.
  if (commit === undefined || readGitHubRemoteUrl(remote)) return;
  const followed = await runGit(["branch", `--set-upstream-to=${remote}/${name}`, name], dir);
  if (followed.ok) return;
  // Where only one branch was cloned, as with "--depth", git keeps no others to look this one up.
  const isNoted = [
    await runGit(["config", `branch.${name}.remote`, remote], dir),
    await runGit(["config", `branch.${name}.merge`, `refs/heads/${name}`], dir),
  ].every(({ ok }) => ok);
  if (isNoted) return;
  throw new Error(
    `${t(
      "O push foi concluído, mas não foi possível configurar a branch remota de acompanhamento.",
      "Push completed, but the upstream tracking branch could not be configured.",
    )}\n${detailOf(followed)}`,
  );
}

/**
 * Git then says only that it failed: a server's refusal stands beside the branch, and other failures are fatal, or name a
 * branch that is gone.
 */
const refusedByHook = ({ stderr }: GitResult) =>
  /^error: failed to push some refs/m.test(stderr) && !/^(?: ! \[|fatal: |error: src refspec )/m.test(stderr);

/** Told to push submodules too, git does so only for a branch that they also have, and not for a single commit. */
const UNPUSHED_SUBMODULE = /^fatal: process for submodule|^The following submodule paths contain changes/m;

function whyRefused(pushed: GitResult): [why: string, how: string] {
  if (refusedByHook(pushed))
    return [
      t(
        "O hook “pre-push” deste projeto recusou o push.",
        "This project's “pre-push” hook refused the push.",
      ),
      t("Corrija o que ele aponta e tente novamente.", "Fix what it reports and try again."),
    ];
  if (UNPUSHED_SUBMODULE.test(pushed.stderr))
    return [
      t(
        "Um submódulo tem commits que ainda não foram publicados.",
        "A submodule has commits that haven't been pushed yet.",
      ),
      t("Faça antes o push na pasta dele, pelo terminal.", "Push in its folder first, from the terminal."),
    ];
  return [
    t(
      "O remoto recusou o push — ele pode estar à frente, ou faltar permissão.",
      "The remote rejected the push — it may be ahead, or permission may be missing.",
    ),
    t(
      "Verifique o acesso ao repositório e se a branch está atrás do remoto.",
      "Check repository access, and whether the branch is behind the remote.",
    ),
  ];
}

const withoutRemote = (branch: string) =>
  failure(
    t(`Não foi possível publicar a branch “${branch}”.`, `Couldn't push branch “${branch}”.`),
    t(
      "Este projeto ainda não tem um repositório remoto chamado “origin”.",
      "This project has no remote repository called “origin” yet.",
    ),
    t(
      "Crie um no seu servidor git e ligue-o com “git remote add origin ENDEREÇO”.",
      "Create one on your git server and link it with “git remote add origin ADDRESS”.",
    ),
  );

function isFree(path: string): boolean {
  return lstatSync(path, { throwIfNoEntry: false }) === undefined;
}
