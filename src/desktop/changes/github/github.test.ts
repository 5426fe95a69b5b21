/*
 * Checks the path from the window's requests down to the client's printed output, at three depths.
 * One test drives the request handlers against a practice GitHub with real git repositories. Two
 * replace the client with a `run` function that picks its JSON by the arguments, which makes forks
 * and older clients testable. The others call the search for the program and the readers directly.
 * Stubbed environment variables are restored after each test.
 */
import { writeFileSync } from "node:fs";
import { delimiter, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { PracticeGitHub } from "../../../../stand-ins/github/practice-github.ts";
import { NOOP_ANALYTICS } from "../../../host/analytics/events.ts";
import { temporaryFolder } from "../../../host/files/temporary-folder.fixture.ts";
import { git, temporaryRepository } from "../../../host/git/git.fixture.ts";
import { Worktrees } from "../../../host/git/selective-commit/worktrees.ts";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { readChecks, readCreatedPullRequestUrl, readReviewComments, trimFailedLog } from "./gh-output.ts";
import { githubExecutable, type RunGh } from "./github-client.ts";
import { githubRequests } from "./github-requests.ts";
import { pullRequestContext, pullRequestForBranch } from "./pull-requests.ts";

setLanguage("en");
afterEach(() => vi.unstubAllEnvs());

test("only what an absolute folder of the search path holds is started", () => {
  // Replaces the look at the disk: exactly one path counts as executable, so the result depends on
  // the search alone.
  const find = (PATH: string, platform: NodeJS.Platform, there: string) =>
    githubExecutable({ PATH }, platform, (path) => path === there);
  expect(find("bin:.:/usr/bin", "linux", "/usr/bin/gh")).toBe("/usr/bin/gh");
  // "bin:" splits into "bin" and an empty text. Neither is absolute, so the program is not found
  // although "bin/gh" would count as executable.
  expect(find("bin:", "linux", "bin/gh")).toBeUndefined();
  expect(find("/usr/bin", "darwin", "/opt/homebrew/bin/gh")).toBe("/opt/homebrew/bin/gh");
});

test("a branch is pushed, gets its pull request, and its checks and comments are read", async () => {
  const github = new PracticeGitHub(temporaryFolder());
  // The handlers take no `run` argument and use the real `runGh`, so the practice server is
  // reached through the environment, which is read at each run.
  for (const [name, value] of Object.entries(github.environment)) vi.stubEnv(name, value);
  const captured: unknown[] = [];
  // Keeps each event's arguments as a list, with the properties at index 1. `snapshot` below
  // returns the same recorder, so its events land here too.
  const analytics = { ...NOOP_ANALYTICS, capture: (...event: unknown[]) => void captured.push(event) };
  const requests = githubRequests({
    analytics: { ...analytics, snapshot: () => analytics },
    worktrees: new Worktrees(),
  });
  const dir = temporaryRepository({ a: "1" });
  git(dir, "remote", "add", "origin", github.remote);
  git(dir, "checkout", "--quiet", "-b", "prices");
  const branch = { dir, branch: "prices" };
  // There is no pull request yet, so the comments are an empty list; null would mean that they
  // could not be read. The head has no owner in front because the remote is the repository itself.
  expect(await requests["app/github/pullRequest"](branch)).toEqual({
    available: true,
    owner: "praca",
    repository: "loja",
    defaultBranch: "main",
    repositoryUrl: "https://github.test/praca/loja",
    headRef: "prices",
    reviewComments: [],
  });
  // `draft` is set as well, to show that `pushOnly` wins: the branch arrives on the server, but no
  // pull request does.
  expect(
    await requests["app/github/createPullRequest"]({ ...branch, pushOnly: true, draft: true }),
  ).toMatchObject({ ok: true, headRef: "prices" });
  expect(git(github.bare, "rev-parse", "prices")).toBe(git(dir, "rev-parse", "HEAD"));
  expect(github.state.pullRequests).toEqual([]);
  const url = "https://github.test/praca/loja/pull/1";
  expect(await requests["app/github/createPullRequest"]({ ...branch, draft: true })).toEqual({
    ok: true,
    url,
  });
  // One event for each of the two creation requests; the reading request before them captured
  // nothing.
  expect(captured.map((event) => (event as [string, object])[1])).toEqual([
    { execution: "local", creation_mode: "manual" },
    { execution: "local", creation_mode: "draft" },
  ]);
  // The link holds two numbers: 42 is the run, which must come out as `runId`, and 7 is the job.
  // The log has a blank line that must vanish.
  github.change({
    checks: [
      { name: "tests", bucket: "fail", link: `${url}/actions/runs/42/job/7` },
      { name: "style", bucket: "pass" },
    ],
    comments: [{ id: 1, body: "Why?", path: "a", line: 1, user: { login: "rui" } }],
    logs: { 42: "expected 1\n\ngot 2\n" },
  });
  expect(await requests["app/github/pullRequest"](branch)).toMatchObject({
    pullRequest: { number: 1, url, draft: true, baseBranch: "main" },
    checks: { passed: 1, failed: 1, total: 2, failures: [{ name: "tests", runId: 42 }] },
    reviewComments: [{ id: 1, author: "rui", body: "Why?", path: "a", line: 1 }],
  });
  // 0 and the text "7" are dropped and the repeated 42 is fetched once, so there is a single
  // section.
  expect(await requests["app/github/checkLogs"]({ dir, runIds: [42, 42, 0, "7"] })).toEqual({
    log: "--- run 42 ---\nexpected 1\ngot 2",
  });
});

test("a fork's branch is told from others of the same name", async () => {
  const dir = temporaryRepository({ a: "1" });
  git(dir, "remote", "add", "origin", "git@github.test:alice/proj.git");
  // Only the third fits: the first has another owner, the second is closed. Its "Alice" and "Proj"
  // differ from the remote in capital letters, which must not matter.
  const list = [
    { number: 1, state: "OPEN", headRepositoryOwner: { login: "bob" }, headRepository: { name: "proj" } },
    { number: 2, state: "CLOSED", headRepositoryOwner: { login: "Alice" }, headRepository: { name: "proj" } },
    { number: 3, state: "OPEN", headRepositoryOwner: { login: "Alice" }, headRepository: { name: "Proj" } },
  ];
  // Gives what the client would print for these arguments. `pr view` has to be tested before the
  // plain "view", which then means `repo view`. That one is asked first without an address, which
  // gives "org", then with the head's address, which gives "alice".
  const answer = (args: readonly string[]) => {
    const isHead = args[2]?.startsWith("https://github.test/alice/");
    if (args[0] === "pr" && args[1] === "view") return list[Number(args[2]) - 1];
    if (args[1] === "view")
      return { nameWithOwner: "org/proj", url: `https://github.test/${isHead ? "alice" : "org"}/proj` };
    return args[1] === "list" ? list : [];
  };
  // Calls to `api` fail, so the review comments are expected as null below.
  const run: RunGh = async (args) => ({
    stdout: JSON.stringify(answer(args)),
    stderr: "",
    ok: args[0] !== "api",
  });
  expect(await pullRequestContext(dir, "x", run)).toMatchObject({ headRef: "alice:x", headOwner: "alice" });
  // The closed second one stands earlier in the list, but an open one is preferred.
  expect(await pullRequestForBranch(dir, "x", run)).toMatchObject({
    pullRequest: { number: 3 },
    reviewComments: null,
  });
  // So GitHub's program checks out a pull request from somebody's "main".
  git(dir, "remote", "set-url", "origin", "git@github.test:org/proj.git");
  // The branch has its own remote, so `origin`, now the main repository, must not decide where it
  // goes.
  for (const key of ["remote", "pushRemote"])
    git(dir, "config", `branch.alice/main.${key}`, "https://github.test/alice/proj.git");
  git(dir, "config", "branch.alice/main.merge", "refs/heads/main");
  // The local name "alice/main" is not the name on the server: the head is "main" in alice's fork.
  expect(await pullRequestContext(dir, "alice/main", run)).toMatchObject({ headRef: "alice:main" });
  // And so one to which only its author may push.
  git(dir, "config", "branch.y.merge", "refs/pull/1/head");
  // A followed pull request is fetched by its number without comparing owners. This one is bob's,
  // whom no remote here names.
  expect(await pullRequestForBranch(dir, "y", run)).toMatchObject({ pullRequest: { number: 1 } });
  git(dir, "remote", "set-url", "origin", "git@elsewhere.test:alice/proj.git");
  // Another host than the repository's is no destination. Only `available` is compared, since a
  // machine without the client also gets `clientMissing`.
  expect(await pullRequestForBranch(dir, "x", run)).toMatchObject({ available: false });

  // The settings of ssh may give the server another name for each account.
  const programs = temporaryFolder();
  // Stands in for `ssh -G -- Work`, where the name is the third argument. It answers only to the
  // capital W, so a name turned to small letters would fail the test.
  const ssh = '#!/bin/sh\n[ "$3" = Work ] && echo user git && echo hostname github.test\n';
  writeFileSync(join(programs, "ssh"), ssh, { mode: 0o755 });
  // The folder goes in front so that this program is found before the real ssh, while git stays
  // reachable.
  vi.stubEnv("PATH", [programs, process.env.PATH].join(delimiter));
  git(dir, "remote", "set-url", "origin", "git@Work:alice/proj.git");
  expect(await pullRequestContext(dir, "x", run)).toMatchObject({ headRef: "alice:x" });
});

test("an older client tells the checks with the pull request", async () => {
  const dir = temporaryRepository({ a: "1" });
  git(dir, "remote", "add", "origin", "git@github.test:org/proj.git");
  const [owner, name] = ["org", "proj"];
  const test = { name: "tests", workflowName: "CI", status: "COMPLETED" };
  // Five entries make four checks: "tests" ran twice and the failure at 11:00 replaces the success
  // at 10:00. "NEUTRAL" counts as skipped, the empty conclusion as pending, and "coverage", which
  // has a context and a state instead of a name and a conclusion, as passed.
  const statusCheckRollup = [
    { ...test, conclusion: "SUCCESS", startedAt: "2026-01-01T10:00:00Z" },
    {
      ...test,
      conclusion: "FAILURE",
      startedAt: "2026-01-01T11:00:00Z",
      detailsUrl: "x/actions/runs/7/job/8",
    },
    { name: "lint", workflowName: "CI", status: "COMPLETED", conclusion: "NEUTRAL" },
    { name: "build", workflowName: "CI", status: "QUEUED", conclusion: "" },
    { context: "coverage", state: "SUCCESS", targetUrl: "https://coverage.test" },
  ];
  // Keyed by the first two arguments. "pr checks" has no entry, so it fails as an older client
  // would.
  const answers: Record<string, unknown> = {
    "repo view": { nameWithOwner: "org/proj", url: "https://github.test/org/proj" },
    "pr list": [
      { number: 3, state: "OPEN", headRepositoryOwner: { login: owner }, headRepository: { name } },
    ],
    "pr view": { statusCheckRollup },
  };
  const run: RunGh = async (args) => {
    const answer = answers[args.slice(0, 2).join(" ")];
    // The words "unknown flag: --json" are what makes the code ask for the checks through `pr
    // view`.
    const stderr = answer ? "" : "unknown flag: --json\n\nUsage:  gh pr checks";
    return { stdout: answer ? JSON.stringify(answer) : "", stderr, ok: answer !== undefined };
  };
  expect(await pullRequestForBranch(dir, "x", run)).toMatchObject({
    checks: {
      ...{ passed: 1, failed: 1, pending: 1, skipped: 1, canceled: 0, total: 4 },
      failures: [{ name: "tests", runId: 7 }],
    },
  });
});

test("what the client prints is read within limits", () => {
  // One more failure than the list may hold, each with a line break in its name.
  const failing = Array.from({ length: 11 }, (_, index) => ({ name: `c\n${index}`, state: "FAILURE" }));
  const checks = readChecks(JSON.stringify([...failing, { bucket: "" }, { bucket: "SUCCESS" }]));
  // 11 failed and 1 passed; the check with the empty bucket counts only in the total of 13.
  expect(checks).toMatchObject({ failed: 11, passed: 1, total: 13 });
  expect(checks?.failures).toHaveLength(10);
  // The names stand in a request to the agent.
  expect(checks?.failures[0]).toEqual({ name: "c 0" });
  expect(readChecks("[]")).toBeUndefined();
  const comments = Array.from({ length: 45 }, (_, index) => ({ id: 45 - index, body: "x" }));
  // The reply is first, as the newest, and must not take one of the 40 places.
  const read = readReviewComments(JSON.stringify([{ id: 99, body: "x", in_reply_to_id: 1 }, ...comments]));
  // Of the ids 45 to 1 the newest 40 remain, from 6 up to 45.
  expect(read?.map(({ id }) => id)).toEqual(Array.from({ length: 40 }, (_, index) => index + 6));
  const urls = "https://x.test/o/r/pull/1\nhttps://x.test/o/r/pull/22\nhttps://x.test/o/r/pull/3/files";
  expect(readCreatedPullRequestUrl(urls)).toBe("https://x.test/o/r/pull/22");
  // Between the lines stand others with only a space, which must not count: 259 lines in all, 130
  // with text. That leaves 120 and the note, so 121.
  const log = trimFailedLog(Array.from({ length: 130 }, (_, index) => `line ${index}`).join("\n \n"));
  expect(log.split("\n")).toHaveLength(121);
  expect(log).toMatch(/^… 10 earlier lines omitted\nline 10\n/);
  // 2000 characters, the ellipsis, a line break and the four letters of "last" make 2006.
  expect(trimFailedLog(`${"x".repeat(3_000_000)}\nlast`)).toHaveLength(2006);
});
