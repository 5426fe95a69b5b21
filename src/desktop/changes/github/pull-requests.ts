import { execFile } from "node:child_process";
import { promisify } from "node:util";
import { readGitHubRemoteUrl } from "../../../host/git/remote-url.ts";
import { followedPullRequest, pushTarget, pushUrl } from "../../../host/git/repository.ts";
import type { BranchPullRequest, CheckSummary, ReviewComment } from "../../../shared/git/pull-request.ts";
import type { GitHubRemote } from "../../../shared/git/repo-info.ts";
import { t } from "../../../shared/language/ui-language.ts";
import {
  readCheckRollup,
  readChecks,
  readCreatedPullRequestUrl,
  readPullRequests,
  readRepositoryIdentity,
  readReviewComments,
  trimFailedLog,
} from "./gh-output.ts";
import { githubExecutable, type RunGh, runGh } from "./github-client.ts";

const PULL_REQUEST_FIELDS =
  "number,url,state,isDraft,headRefName,baseRefName,updatedAt,headRepository,headRepositoryOwner";
const CHECK_FIELDS = "name,state,bucket,link";
const LOG_RUN_LIMIT = 3;
const SSH_LIMIT_MS = 5000;

/** The repository and branch of a pull request. */
interface PullRequestContext {
  owner: string;
  repository: string;
  defaultBranch?: string;
  repositoryUrl: string;
  /** With the owner in front when the branch is in a fork. */
  headRef: string;
  headOwner: string;
  headRepository: string;
  /** The branch's name there. */
  headBranch: string;
}

export async function pullRequestContext(
  folder: string,
  branch: string,
  run: RunGh = runGh,
): Promise<PullRequestContext | undefined> {
  const [view, { address, name }] = await Promise.all([
    run(["repo", "view", "--json", "nameWithOwner,defaultBranchRef,url"], folder),
    pushTarget(folder, branch).then(async ({ remote, name }) => ({
      address: await pushUrl(folder, remote),
      name,
    })),
  ]);
  const identity = view.ok ? readRepositoryIdentity(view.stdout) : undefined;
  const base = readGitHubRemoteUrl(identity?.url ?? "");
  let head = readGitHubRemoteUrl(address ?? "");
  if (base && head && !isSameHost(base.url, head.url)) head = await behindSshName(head);
  if (!identity || !base || !head || !isSameHost(base.url, head.url)) return undefined;
  if (!isSame(base.url, head.url)) {
    // The remote is a fork, or the repository under an old name: ask the server.
    const canonical = await run(["repo", "view", head.url, "--json", "nameWithOwner,url"], folder);
    head = readGitHubRemoteUrl((canonical.ok && readRepositoryIdentity(canonical.stdout)?.url) || "");
    if (!head || !isSameHost(base.url, head.url)) return undefined;
  }
  const { defaultBranch } = identity;
  return {
    owner: identity.owner,
    repository: identity.repository,
    ...(defaultBranch && { defaultBranch }),
    repositoryUrl: base.url,
    headRef: isSame(base.url, head.url) ? name : `${head.owner}:${name}`,
    headOwner: head.owner,
    headRepository: head.repository,
    headBranch: name,
  };
}

/**
 * The remote on the server that ssh reaches under this name. Whoever has several accounts gives the server a name for
 * each in the settings of ssh.
 */
async function behindSshName({ owner, repository, url }: GitHubRemote): Promise<GitHubRemote | null> {
  const options = { timeout: SSH_LIMIT_MS, windowsHide: true };
  // As it is written: ssh tells small letters from capital ones here, and `URL` does not.
  const [, name = ""] = /^https:\/\/([^/:]+)/.exec(url) ?? [];
  const asked = promisify(execFile)("ssh", ["-G", "--", name], options);
  const { stdout } = await asked.catch(() => ({ stdout: "" }));
  const [, host = ""] = /^hostname (\S+)$/m.exec(stdout) ?? [];
  return readGitHubRemoteUrl(`ssh://${host}/${owner}/${repository}`);
}

/** The branch's open pull request, else its latest one. */
export async function pullRequestForBranch(
  folder: string,
  branch: string,
  run: RunGh = runGh,
): Promise<BranchPullRequest> {
  const context = await pullRequestContext(folder, branch, run);
  if (!context) return { available: false, ...(await whatIsMissing(folder, run)) };
  const { headOwner, headRepository, headBranch, ...place } = context;
  const { repositoryUrl } = place;
  const followed = await followedPullRequest(folder, branch);
  const listed = await run(
    [
      ...(followed ? ["pr", "view", followed] : ["pr", "list", "--head", headBranch]),
      ...(followed ? [] : ["--state", "all", "--limit", "100"]),
      ...["--repo", repositoryUrl, "--json", PULL_REQUEST_FIELDS],
    ],
    folder,
  );
  if (!listed.ok) return { available: false };
  const own = readPullRequests(followed ? `[${listed.stdout}]` : listed.stdout).filter(
    (candidate) =>
      followed ||
      (isSame(candidate.headOwner, headOwner) && isSame(candidate.headRepository, headRepository)),
  );
  const live = own.find(({ state = "" }) => ["", "open"].includes(state.trim().toLowerCase()));
  const pullRequest = live ?? own[0];
  const [checks, reviewComments] = live
    ? await Promise.all([
        checksForPullRequest(folder, live.number, repositoryUrl, run),
        reviewCommentsForPullRequest(folder, place, live.number, run),
      ])
    : [undefined, []];
  return {
    available: true,
    ...place,
    ...(pullRequest && { pullRequest }),
    ...(checks && { checks }),
    reviewComments: reviewComments ?? null,
  };
}

/** What the person has to do when the client does not recognise the repository. */
async function whatIsMissing(folder: string, run: RunGh) {
  if (!githubExecutable()) return { clientMissing: true as const };
  const { ok, stdout, stderr } = await run(["auth", "status"], folder);
  return ok || !`${stdout}${stderr}`.includes("gh auth login") ? {} : { signInMissing: true as const };
}

async function checksForPullRequest(
  folder: string,
  number: number,
  repositoryUrl: string,
  run: RunGh,
): Promise<CheckSummary | undefined> {
  // The exit status is the result of the checks, so it does not tell whether they could be read.
  const args = ["pr", "checks", String(number), "--json", CHECK_FIELDS, "--repo", repositoryUrl];
  const { stdout, stderr } = await run(args, folder);
  if (!stderr.includes("unknown flag: --json")) return readChecks(stdout);
  // Older clients, such as Debian 12's, only return the checks together with the pull request.
  const view = ["pr", "view", String(number), "--json", "statusCheckRollup", "--repo", repositoryUrl];
  return readCheckRollup((await run(view, folder)).stdout);
}

async function reviewCommentsForPullRequest(
  folder: string,
  { owner, repository, repositoryUrl }: Pick<PullRequestContext, "owner" | "repository" | "repositoryUrl">,
  number: number,
  run: RunGh,
): Promise<ReviewComment[] | undefined> {
  const path = `repos/${owner}/${repository}/pulls/${number}/comments?per_page=100&sort=created&direction=desc`;
  const host = new URL(repositoryUrl).hostname;
  const read = await run(["api", path, "--method", "GET", "--hostname", host], folder);
  return read.ok ? readReviewComments(read.stdout) : undefined;
}

/** Creates a pull request with title and text from the commits; answers its address. */
export async function createPullRequest(
  folder: string,
  { repositoryUrl, headRef }: PullRequestContext,
  { base = "", draft = false }: { base?: string; draft?: boolean } = {},
  run: RunGh = runGh,
): Promise<{ ok: true; url: string } | { ok: false; message: string }> {
  const { stdout, stderr } = await run(
    [
      ...["pr", "create", "--fill", "--repo", repositoryUrl, "--head", headRef],
      ...(draft ? ["--draft"] : []),
      ...(base ? ["--base", base] : []),
    ],
    folder,
  );
  const url = readCreatedPullRequestUrl(stdout);
  if (url) return { ok: true, url };
  const [said = ""] = (stderr.trim() || stdout.trim()).split("\n");
  return { ok: false, message: said.trim() || "gh pr create failed." };
}

export const noDestinationMessage = () =>
  t(
    "Não foi possível identificar o destino do push no GitHub.",
    "Could not identify the GitHub push destination.",
  );

/** The output of failed steps in workflow runs, for the agent. */
export async function failedCheckLogs(
  folder: string,
  runIds: readonly number[],
  run: RunGh = runGh,
): Promise<string> {
  const sections: string[] = [];
  for (const id of [...new Set(runIds)].slice(0, LOG_RUN_LIMIT)) {
    const { stdout } = await run(["run", "view", String(id), "--log-failed"], folder);
    const log = trimFailedLog(stdout);
    if (log !== "") sections.push(`--- run ${id} ---\n${log}`);
  }
  return sections.join("\n\n");
}

const isSame = (one: string | undefined, other: string) => one?.toLowerCase() === other.toLowerCase();
const isSameHost = (one: string, other: string) => new URL(one).host === new URL(other).host;
