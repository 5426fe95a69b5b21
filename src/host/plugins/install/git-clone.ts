import { readdir, rm, stat } from "node:fs/promises";
import { isAbsolute, join, resolve } from "node:path";
import { t } from "../../../shared/language/ui-language.ts";
import { keepAsStored } from "../../git/as-stored.ts";
import { failure } from "../../git/command/git-failure.ts";
import type { GitResult } from "../../git/command/git-result.ts";
import { NETWORK_TIMEOUT_MS, runGit } from "../../git/command/run-git.ts";

// Fetches repositories that others have named: only over https or from this machine, and without running anything in
// them.

const QUERY_TIMEOUT_MS = 10_000;
export const MAX_SOURCE_LENGTH = 2048;
const MAX_CHECKOUT_MEGABYTES = 1024;
const GIT_REF = /^[A-Za-z0-9][A-Za-z0-9._/-]{0,127}$/;
const GIT_SHA = /^(?:[0-9a-f]{40}|[0-9a-f]{64})$/;
const REMOTE_HEAD = "refs/remotes/origin/";

export const validGitRef = (ref: string) => GIT_REF.test(ref) && !ref.includes("..") && !ref.endsWith("/");
export const validGitSha = (sha: string) => GIT_SHA.test(sha);

/** The address of a repository that may be fetched, or null. */
export function normalizeGitSource(source: string): string | null {
  const text = source.trim();
  if (text === "" || text.length > MAX_SOURCE_LENGTH || /^-|[\s\u0000-\u001f\u007f]/.test(text)) return null;
  if (/^https:\/\//i.test(text)) {
    if (!URL.canParse(text)) return null;
    const url = new URL(text);
    return url.protocol === "https:" && !url.username && !url.password && url.hostname ? url.href : null;
  }
  if (/^file:\/\//i.test(text)) {
    if (!URL.canParse(text)) return null;
    const url = new URL(text);
    return url.protocol === "file:" && !url.host ? url.href : null;
  }
  return isAbsolute(text) ? `file://${resolve(text)}` : null;
}

interface CloneOptions {
  /** A branch or tag; without one the repository's own choice. */
  ref?: string | undefined;
  /** The exact commit. */
  sha?: string | undefined;
  timeoutMs?: number;
}

/** Clones into a folder that does not exist yet and answers the commit. A failure may leave part of it behind. */
export async function gitClone(
  source: string,
  folder: string,
  { ref, sha, timeoutMs = NETWORK_TIMEOUT_MS }: CloneOptions = {},
): Promise<string> {
  const url = normalizeGitSource(source);
  if (!url) {
    throw new Error(
      t(
        "A origem do repositório precisa ser uma URL https ou um caminho local absoluto.",
        "The repository source must be an https URL or an absolute local path.",
      ),
    );
  }
  if (ref !== undefined && !validGitRef(ref)) {
    throw new Error(t("A referência do repositório é inválida.", "The repository ref is invalid."));
  }
  if (sha !== undefined && !validGitSha(sha)) {
    throw new Error(t("O commit do repositório é inválido.", "The repository commit is invalid."));
  }
  const target = resolve(folder);
  const branch = ref === undefined ? [] : ["--branch", ref];
  const options = ["--quiet", "--no-checkout", "--depth", "1", "--no-tags", ...branch];
  await succeed(["clone", ...options, "--", url, target], resolve(target, ".."), timeoutMs, cloneFailed);
  if (sha !== undefined && (await gitHeadSha(target)) !== sha) {
    await succeed(["fetch", "--quiet", "--depth", "1", "origin", sha], target, timeoutMs, () =>
      t("Não foi possível obter o commit pedido.", "Couldn't fetch the requested commit."),
    );
  }
  const commit = sha ?? (await gitHeadSha(target));
  if (!commit) {
    throw new Error(t("O repositório clonado não tem um commit.", "The cloned repository has no commit."));
  }
  await checkOut(commit, target, timeoutMs, () =>
    t(
      "Não foi possível posicionar o repositório no commit pedido.",
      "Couldn't check out the requested commit.",
    ),
  );
  return commit;
}

/** Updates a clone to the newest commit of its origin's default branch. */
export async function gitUpdate(folder: string, timeoutMs = NETWORK_TIMEOUT_MS): Promise<void> {
  const target = resolve(folder);
  const symbolic = await git(["symbolic-ref", "--quiet", `${REMOTE_HEAD}HEAD`], target, QUERY_TIMEOUT_MS);
  const head = symbolic.stdout.trim();
  const branch = head.startsWith(REMOTE_HEAD) ? head.slice(REMOTE_HEAD.length) : "";
  if (!symbolic.ok || !validGitRef(branch)) {
    throw new Error(
      t(
        "O clone não aponta para um ramo remoto conhecido.",
        "The clone does not point at a known remote branch.",
      ),
    );
  }
  await removeLeftovers(target, timeoutMs);
  const failed = () => t("Não foi possível atualizar o repositório.", "Couldn't update the repository.");
  await succeed(
    ["fetch", "--quiet", "--depth", "1", "--no-tags", "origin", branch],
    target,
    timeoutMs,
    failed,
  );
  await checkOut(`origin/${branch}`, target, timeoutMs, failed);
  if (await gitHeadSha(target)) return;
  throw new Error(t("O repositório atualizado não tem um commit.", "The updated repository has no commit."));
}

/** Writes a commit's files, unless they are too large: a small repository can name the same large file many times. */
async function checkOut(
  commit: string,
  clone: string,
  timeoutMs: number,
  failed: () => string,
): Promise<void> {
  const listed = await git(["ls-tree", "-rlz", commit], clone, timeoutMs);
  let bytes = 0;
  for (const [, size] of listed.stdout.matchAll(/(?:^|\0)\d+ \w+ \w+ +(\d+)\t/g)) bytes += Number(size);
  if (listed.overflowed || bytes > MAX_CHECKOUT_MEGABYTES * 1024 * 1024) {
    throw new Error(
      t(
        `O repositório contém arquivos demais ou mais de ${MAX_CHECKOUT_MEGABYTES} MB.`,
        `The repository contains too many files or more than ${MAX_CHECKOUT_MEGABYTES} MB.`,
      ),
    );
  }
  if (!listed.ok) throw gitFailure(failed(), listed, timeoutMs);
  // A rule of the repository's could make its files many times as large.
  await keepAsStored(join(clone, ".git"));
  await succeed(["reset", "--quiet", "--hard", commit, "--"], clone, timeoutMs, failed);
}

/** Locks, and what had arrived of an update. */
const LEFTOVER = /\.lock$|^objects[\\/].*tmp_/;

/**
 * Removes what a killed git has left. Only updates work in a clone, and none takes longer than its limit, so what is
 * older is not in use.
 */
async function removeLeftovers(clone: string, limitMs: number): Promise<void> {
  const folder = join(clone, ".git");
  for (const name of await readdir(folder, { recursive: true })) {
    if (!LEFTOVER.test(name)) continue;
    const left = join(folder, name);
    const status = await stat(left).catch(() => undefined);
    if (status && Date.now() - status.mtimeMs > limitMs) await rm(left, { force: true });
  }
}

const cloneFailed = () => t("Não foi possível clonar o repositório.", "Couldn't clone the repository.");

async function gitHeadSha(folder: string): Promise<string | null> {
  const { ok, stdout } = await git(["rev-parse", "HEAD"], folder, QUERY_TIMEOUT_MS);
  return ok && validGitSha(stdout.trim()) ? stdout.trim() : null;
}

function git(args: readonly string[], cwd: string, timeoutMs: number): Promise<GitResult> {
  // Git settings in the environment were meant for another command.
  const injected = Object.keys(process.env).filter((name) => name.startsWith("GIT_CONFIG"));
  const environment = {
    ...Object.fromEntries(injected.map((name) => [name, undefined])),
    GIT_ALLOW_PROTOCOL: "https:file",
    GIT_LFS_SKIP_SMUDGE: "1",
  };
  return runGit(args, cwd, { timeoutMs, environment, killProcessGroup: true });
}

async function succeed(
  args: readonly string[],
  cwd: string,
  timeoutMs: number,
  what: () => string,
): Promise<void> {
  const result = await git(args, cwd, timeoutMs);
  if (!result.ok) throw gitFailure(what(), result, timeoutMs);
}

function gitFailure(what: string, { timedOut, stderr, spawnError }: GitResult, timeoutMs: number): Error {
  const seconds = timeoutMs / 1000;
  const why = timedOut
    ? t(`O git não respondeu em ${seconds} segundos.`, `Git didn't respond within ${seconds} seconds.`)
    : transportRefusal(stderr);
  return failure(what, why, "", stderr.trim() || spawnError);
}

/** The person's git configuration may turn an https address into another kind, which is then refused. */
function transportRefusal(stderr: string): string {
  const protocol = /transport '(\w+)' not allowed/.exec(stderr)?.[1];
  if (!protocol) return "";
  return t(
    `A configuração do git reescreve o endereço para o protocolo "${protocol}" (url.<base>.insteadOf). Plugins e marketplaces são obtidos apenas por https; remova ou restrinja essa regra.`,
    `The git configuration rewrites the address to the "${protocol}" protocol (url.<base>.insteadOf). Plugins and marketplaces are fetched over https only; remove or narrow that rule.`,
  );
}
