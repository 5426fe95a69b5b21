import { existsSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import type { RepoInfo } from "../../shared/git/repo-info.ts";
import { t } from "../../shared/language/ui-language.ts";
import { errorMessage } from "../../shared/text/error-message.ts";
import { log } from "../diagnostics/log.ts";
import { projectText } from "../files/bounded-read.ts";
import { isDirectory } from "../files/is-directory.ts";
import { canonicalPath, isWithin } from "../files/path-containment.ts";
import { onAnsweringDrives } from "../files/silent-drives.ts";
import { failure, timedOutWhy } from "./command/git-failure.ts";
import { quietGit, runGit } from "./command/run-git.ts";
import { gitSettings, systemName, wholeAnswer } from "./command/whole-answer.ts";
import { readGitHubRemoteUrl } from "./remote-url.ts";

/**
 * The data that pages show about a folder's repository, or null when it is in none. With `isBrief` nobody wants to know
 * whether there are changes: git would compare every file.
 */
export async function repoInfo(dir: string, isBrief = false): Promise<RepoInfo | null> {
  const folders = await repositoryFolders(dir);
  if (!folders) return null;
  const { filtersOff, origin } = await configurationOf(folders);
  const changes = ["status", "--porcelain", "--ignore-submodules=dirty"];
  const status = isBrief
    ? undefined
    : await runGit(changes, dir, { environment: environmentWith(filtersOff) });
  const checkedOut = await checkedOutBranch(dir, folders);
  const remote = origin ? readGitHubRemoteUrl(origin) : null;
  return {
    repoRoot: folders.root,
    currentBranch: checkedOut || (await detachedHead(dir)),
    isDetached: checkedOut === "",
    isDirty: (status?.stdout ?? "").trim() !== "",
    isWorktree: canonicalPath(folders.gitDir) !== canonicalPath(folders.commonGitDir),
    ...(remote ? { remote } : {}),
  };
}

/**
 * Why git does not open an existing repository: git is missing, or refuses it because it belongs to another user or
 * its worktree was moved. Undefined when there is no repository.
 */
export async function repositoryRefusal(dir: string): Promise<string | undefined> {
  if (!isDirectory(dir) || !liesInRepository(dir)) return undefined;
  const asked = await runGit(["rev-parse", "--git-dir"], dir);
  // A message with a path, as in "not a git repository: /gone", means that a worktree's main checkout is missing.
  if (asked.ok || asked.stderr.startsWith("fatal: not a git repository (")) return undefined;
  const what = t(
    "O Git não abriu o repositório desta pasta: as alterações não poderão ser desfeitas.",
    "Git couldn't open this folder's repository: changes can't be undone.",
  );
  const missing = t("O Git não foi encontrado neste computador.", "Git was not found on this computer.");
  return failure(what, timedOutWhy(asked, asked.spawnError && missing), "", asked.stderr).message;
}

function liesInRepository(dir: string): boolean {
  if (existsSync(join(dir, ".git"))) return true;
  return dirname(dir) !== dir && liesInRepository(dirname(dir));
}

/**
 * The branch; "" when none is checked out, null outside a repository. For a folder that was asked before, no process
 * is started.
 */
export async function currentBranch(dir: string): Promise<string | null> {
  const folders = await repositoryFolders(dir);
  return folders && checkedOutBranch(dir, folders);
}

async function checkedOutBranch(dir: string, { gitDir }: RepositoryFolders): Promise<string> {
  const head = projectText(join(gitDir, "HEAD"));
  // Git would wait for a pipe too.
  if (head === undefined) return "";
  const [, branch] = /^ref: refs\/heads\/(.+)\n$/.exec(head) ?? [];
  if (branch && branch !== ".invalid") return branch;
  if (/^[0-9a-f]{40,64}\n$/.test(head)) return "";
  // Some repositories don't store refs as files.
  return (await runGit(["branch", "--show-current"], dir)).stdout.trim();
}

/**
 * Settings that keep git from starting the repository's own filters, which it would do just to see whether a file has
 * changed. Throws when they can't all be named.
 */
export async function ownFiltersOff(folders: RepositoryFolders): Promise<string[]> {
  const settings = writtenSettings(folders);
  // Few repositories name filters, and reading the files needs no git.
  if (settings !== undefined && !/filter|lfs/i.test(settings)) return [];
  return (await configurationOf(folders)).filtersOff;
}

/** The same as an environment. */
export const withoutOwnFilters = async (folders: RepositoryFolders) =>
  environmentWith(await ownFiltersOff(folders));

/** Whether git notes here which files are programs. */
export async function keepsModes(folders: RepositoryFolders): Promise<boolean> {
  const [line, ...others] = writtenSettings(folders)?.match(/^.*filemode.*$/gim) ?? [];
  const [, written] = /^\s*filemode = (true|false)$/.exec(line ?? "") ?? [];
  if (written && others.length === 0) return written === "true";
  const asked = await runGit(["config", "--type=bool", "core.fileMode"], folders.root);
  return asked.stdout.trim() !== "false";
}

/** The repository's own settings as they are written. Undefined when other files may belong to them. */
function writtenSettings({ gitDir, commonGitDir }: RepositoryFolders): string | undefined {
  const texts = [join(commonGitDir, "config"), join(gitDir, "config.worktree")].map(projectText);
  const areAll = texts.every((text) => text !== undefined && !/include/i.test(text));
  return areAll ? texts.join("\n") : undefined;
}

interface Configuration {
  filtersOff: string[];
  origin: string | undefined;
  /** Whether the person's own filters count too, which they may change elsewhere. */
  extendsFilters: boolean;
}

/** What git said of written settings, since pages ask after every turn, and each snapshot does. */
const knownConfigurations = new WeakMap<RepositoryFolders, Configuration & { settings: string }>();

async function configurationOf(folders: RepositoryFolders): Promise<Configuration> {
  const settings = writtenSettings(folders);
  const known = knownConfigurations.get(folders);
  if (known && known.settings === settings) return known;
  const configuration = await ownConfiguration(folders.root);
  // They may have changed while git read them.
  const isLasting = settings === writtenSettings(folders) && !configuration.extendsFilters;
  if (isLasting && settings !== undefined) knownConfigurations.set(folders, { ...configuration, settings });
  return configuration;
}

async function ownConfiguration(dir: string): Promise<Configuration> {
  try {
    const settings = await gitSettings(dir);
    // The person's own filter for large files starts programs that a repository names as its extensions.
    const extendsFilters = settings.some(({ name, isOwn }) => isOwn && name.startsWith("lfs.extension."));
    const filters = settings.filter(
      ({ name, value, isOwn }) =>
        (name.startsWith("filter.") && (extendsFilters || (isOwn && !LARGE_FILES.test(value)))) ||
        // These would fetch large files at an undo. Without them, the filter only gives what has been fetched before.
        (isOwn && name.startsWith("lfs.customtransfer.")),
    );
    const filtersOff = filters.map(({ name }) => replacement(name));
    const origin = settings.findLast(({ name }) => name === "remote.origin.url");
    return { filtersOff, origin: origin?.value.trim(), extendsFilters };
  } catch (error) {
    log("repo", errorMessage(error));
    throw failure(
      t("O Git não foi usado nesta pasta.", "Git wasn't used in this folder."),
      t(
        "As configurações do repositório não puderam ser lidas por inteiro e poderiam iniciar programas.",
        "The repository's settings couldn't be fully read and might start programs.",
      ),
      t("Verifique o arquivo “config” na pasta .git.", "Check the “config” file in the .git folder."),
    );
  }
}

/** The filter for large files, which some people install for a single repository. */
const LARGE_FILES = /^git-lfs (?:clean -- %f|smudge (?:--skip )?-- %f|filter-process(?: --skip)?)$/;

/** What replaces a filter's setting. Git has no way to name one with a "=". */
function replacement(name: string): string {
  if (name.includes("=")) throw new Error(`Git can't be told to leave out the setting ${name}.`);
  return `${systemName(name)}=${name.endsWith(".required") ? "false" : ""}`;
}

/** In the form that every version of git reads. */
const environmentWith = (settings: readonly string[]) => ({
  GIT_CONFIG_PARAMETERS: settings.map((setting) => `'${setting.replaceAll("'", "'\\''")}'`).join(" "),
});

export interface RepositoryFolders {
  /** The root folder of the working tree. */
  root: string;
  /** For a linked worktree, its own git folder. */
  gitDir: string;
  commonGitDir: string;
}

/** Git's answers for each folder, since every turn asks for the same ones several times. */
const knownFolders = new Map<string, RepositoryFolders>();
const MAX_KNOWN_FOLDERS = 64;

/** The repository's folders as absolute paths. Much faster than `repoInfo`. */
export async function repositoryFolders(dir: string, timeoutMs?: number): Promise<RepositoryFolders | null> {
  // A network drive may have disappeared since the session began.
  if ((await onAnsweringDrives([dir])).length === 0 || !isDirectory(dir)) return null;
  const known = knownFolders.get(dir);
  if (known && isStillTheOne(dir, known)) return known;
  knownFolders.delete(dir);
  const found = await askForFolders(dir, timeoutMs);
  if (!found) return null;
  knownFolders.set(dir, found);
  const [oldest = dir] = knownFolders.keys();
  if (knownFolders.size > MAX_KNOWN_FOLDERS) knownFolders.delete(oldest);
  return found;
}

/** The same for a session's folder, which the session's own work may have moved or deleted. */
export const repositoryOfSession = async (cwd: string): Promise<RepositoryFolders | null> =>
  (await repositoryFolders(cwd)) ?? repositoryFolders(knownFolders.get(cwd)?.root ?? cwd);

/** The repository in which a folder lies, or lay until it was deleted. */
export async function repositoryAround(dir: string): Promise<RepositoryFolders | null> {
  const isGone = async (folder: string) =>
    (await onAnsweringDrives([folder])).length > 0 && !isDirectory(folder) && folder !== dirname(folder);
  let folder = dir;
  while (await isGone(folder)) folder = dirname(folder);
  return repositoryFolders(folder);
}

/** The last known repository of a folder, even if the folder is gone. */
export const lastKnownFolders = (dir: string) => knownFolders.get(dir);

/** Whether the folder still belongs to this repository; false also when another one was created in between. */
function isStillTheOne(dir: string, { root, gitDir }: RepositoryFolders): boolean {
  if (!existsSync(join(gitDir, "HEAD")) || !existsSync(join(root, ".git"))) return false;
  const top = canonicalPath(root);
  for (let folder = canonicalPath(dir); folder !== top; folder = dirname(folder)) {
    if (folder === dirname(folder) || existsSync(join(folder, ".git"))) return false;
  }
  return true;
}

async function askForFolders(dir: string, timeoutMs?: number): Promise<RepositoryFolders | null> {
  const questions = ["--is-inside-work-tree", "--show-toplevel", "--git-dir", "--git-common-dir"];
  const ask = async (...asked: string[]) => {
    const [answer = ""] = await wholeAnswer(quietGit(["rev-parse", ...asked]), dir, timeoutMs);
    return systemName(answer).slice(0, -1);
  };
  let answers: string[];
  try {
    answers = (await ask(...questions)).split("\n");
    // A path contains a line break, so each question has to be asked separately.
    if (answers.length > questions.length) answers = await Promise.all(questions.map((one) => ask(one)));
  } catch {
    return null;
  }
  const [isInside, root, gitDir, commonGitDir] = answers;
  // A repository's settings may claim any other folder, whose files an undo would change.
  if (isInside !== "true" || !root || !gitDir || !commonGitDir) return null;
  // Git answers relative to the folder's real path, which may differ because of links.
  const here = canonicalPath(dir);
  const folders = { root, gitDir: resolve(here, gitDir), commonGitDir: resolve(here, commonGitDir) };
  // Git before version 2.38 has no option to reject a folder that only looks like a repository.
  if (isWithin(folders.gitDir, here)) return null;
  if (canonicalPath(root) === here || isStillTheOne(dir, folders)) return folders;
  // All else is done from the root, so git has to find the same repository there: the settings may name a folder above,
  // which belongs to another one or to none.
  const there = await askForFolders(root, timeoutMs);
  return there && canonicalPath(there.gitDir) === canonicalPath(folders.gitDir) ? folders : null;
}

/**
 * The remote to which the person publishes this branch, and the branch's name there: those who work with a fork tell git
 * which one it is.
 */
export async function pushTarget(dir: string, branch: string): Promise<{ remote: string; name: string }> {
  const setting = async (name: string) => (await runGit(["config", "--get", name], dir)).stdout.trim();
  const followed = await setting(`branch.${branch}.remote`);
  for (const key of [`branch.${branch}.pushRemote`, "remote.pushDefault"]) {
    const remote = await setting(key);
    if (readGitHubRemoteUrl(remote)) {
      // Another's pull request: only its own branch is open to the person. Their "main" has another name here.
      const [, name] = /^refs\/heads\/(.+)$/.exec(await setting(`branch.${branch}.merge`)) ?? [];
      if (name && (name === branch || remote === followed)) return { remote, name };
    }
    // Said for all projects, it may name one that this project doesn't have.
    else if (remote && (await pushUrl(dir, remote))) return { remote, name: branch };
  }
  // Another's pull request too, if GitHub's program knows "origin" as the main repository: it follows the contributor's.
  const isTheirs =
    (await setting("remote.origin.gh-resolved")) === "base" &&
    (await setting(`branch.${branch}.merge`)) === `refs/heads/${branch}` &&
    (await pushUrl(dir, followed)) !== null;
  if (isTheirs) return { remote: followed, name: branch };
  // Published elsewhere by hand. Of a branch that only follows another repository's, git has noted no push.
  const options = ["--walk-reflogs", "--format=%gs", "--no-show-signature"];
  const noted = await runGit(["log", ...options, `refs/remotes/${followed}/${branch}`, "--"], dir);
  return { remote: noted.stdout.includes("update by push") ? followed : "origin", name: branch };
}

/**
 * The number of the pull request that this branch follows in place of a branch. So git programs check out those to which
 * the person may not push.
 */
export async function followedPullRequest(dir: string, branch: string): Promise<string | undefined> {
  const { stdout } = await runGit(["config", "--get", `branch.${branch}.merge`], dir);
  return /^refs\/(?:pull|merge-requests)\/(\d+)\/head$/.exec(stdout.trim())?.[1];
}

/** The address to which the remote is pushed. Branches of others' pull requests follow an address instead of a name. */
export async function pushUrl(dir: string, remote: string): Promise<string | null> {
  if (readGitHubRemoteUrl(remote)) return remote;
  const result = await runGit(["remote", "get-url", "--push", remote], dir);
  return result.ok ? result.stdout.trim() || null : null;
}

async function detachedHead(dir: string): Promise<string> {
  const commit = await runGit(["rev-parse", "--short", "HEAD"], dir);
  return commit.stdout.trim() || "HEAD";
}
