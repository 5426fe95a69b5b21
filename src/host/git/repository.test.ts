import { execFileSync, spawnSync } from "node:child_process";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { delimiter, join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { projectText } from "../files/bounded-read.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { branchExists, branchNameProblem, generatedBranchName, validateBranch } from "./branch-names.ts";
import {
  availableWorktreePath,
  createBranch,
  createWorktree,
  localBranches,
  pushBranch,
  switchBranch,
} from "./branches.ts";
import { commitAll, git, limitThatRunsOut, temporaryRepository, writeFiles } from "./git.fixture.ts";
import { createLinkedWorktrees, mainCheckout } from "./linked-worktrees.ts";
import { readGitHubRemoteUrl } from "./remote-url.ts";
import { currentBranch, repoInfo, repositoryRefusal } from "./repository.ts";
import { COMPARE_TIMEOUT_MS, repoChanges, repoCommits, repoFileAt } from "./review-queries.ts";
import { takeBackSwitch } from "./stopped-switch.ts";

afterEach(() => setLanguage("pt-BR"));

test("the summary of a repository, of its worktree and of a linked subfolder", async () => {
  const root = temporaryRepository();
  expect(await repoInfo(root)).toMatchObject({ currentBranch: "main", isDetached: false, isDirty: false });
  writeFiles(root, { "src/a.txt": "a" });
  commitAll(root, "first");
  const first = git(root, "rev-parse", "HEAD");
  git(root, "remote", "add", "origin", "git@example.test:ana/app.git");
  writeFiles(root, { "b.txt": "" });
  expect(await repoInfo(root)).toEqual({
    repoRoot: root,
    currentBranch: "main",
    isDetached: false,
    isDirty: true,
    isWorktree: false,
    remote: { owner: "ana", repository: "app", url: "https://example.test/ana/app" },
  });
  symlinkSync(join(root, "src"), join(root, "..", "link"));
  expect(await repoInfo(join(root, "..", "link"))).toMatchObject({ repoRoot: root, isWorktree: false });

  const worktree = await createWorktree(root, " feat/login ", "");
  expect(worktree).toBe(`${root}-feat-login`);
  expect(await repoInfo(join(worktree, "src"))).toMatchObject({ isWorktree: true, repoRoot: worktree });
  git(root, "switch", "--detach", "--quiet");
  expect(await repoInfo(root)).toMatchObject({ isDetached: true, currentBranch: first.slice(0, 7) });
});

test("a pipe in the place of git's note on the branch, as an archive may bring it, holds up nobody", async () => {
  const root = temporaryRepository();
  const pipe = join(root, ".git/pipe");
  execFileSync("mkfifo", [pipe]);
  rmSync(join(root, ".git/HEAD"));
  symlinkSync("refs/../pipe", join(root, ".git/HEAD"));
  expect(await currentBranch(root)).toBe("");
});

test("git's settings of hundreds of megabytes, which a small archive may hold, are not read while all wait", () => {
  const file = join(temporaryFolder(), "config");
  writeFileSync(file, "");
  truncateSync(file, 2 ** 28);
  expect(projectText(file)?.length).toBeUndefined();
});

test("a repository that git does not open is told from a folder without one", async () => {
  setLanguage("en");
  const root = temporaryRepository({ "src/a.txt": "a" });
  const without = temporaryFolder();
  expect(await repositoryRefusal(join(root, "src"))).toBeUndefined();
  writeFiles(without, { "worktree/.git": "gitdir: /gone/.git/worktrees/worktree\n", "begun/.git/x": "" });
  expect(await repositoryRefusal(join(without, "worktree"))).toMatch(/not a git repository: /);
  expect(await repositoryRefusal(join(without, "begun"))).toBeUndefined();
  // The same as for a repository that belongs to another user.
  git(root, "config", "core.repositoryFormatVersion", "99");
  expect(await repositoryRefusal(join(root, "src"))).toMatch(/^Git couldn't open .* \(git: fatal: /);
  vi.stubEnv("PATH", without);
  expect(await repositoryRefusal(root)).toMatch(/Git was not found on this computer\.$/);
  expect(await repositoryRefusal(without)).toBeUndefined();
  vi.unstubAllEnvs();
});

test("linked worktrees among folders: each once, and a missing one is asked for again", async () => {
  const linkedWorktrees = createLinkedWorktrees();
  const root = temporaryRepository({ "part/a": "" });
  const bare = join(root, "..", "bare.git");
  git(root, "clone", "--bare", "--quiet", root, bare);
  git(bare, "worktree", "add", "--quiet", "../of-bare", "main");
  const later = join(root, "..", "later");
  const folders = [root, later, "", join(root, "..", "of-bare"), later];
  expect(await linkedWorktrees(folders)).toEqual([]);
  git(root, "worktree", "add", "--quiet", "-b", "later", later);
  expect(await linkedWorktrees(folders)).toEqual([later]);
  expect(await mainCheckout(later)).toBe(root);
  expect(await mainCheckout(join(later, "part"))).toBe(join(root, "part"));
});

test.each([
  ["a monitor", (run: string) => `[core]\nfsmonitor = ${run}`],
  ["a filter", (run: string) => `[filter "f"]\nclean = ${run}\nprocess = ${run}\nrequired = true`],
  [
    "a filter after a very long setting",
    (run: string) => `[filter "g"]\nclean = ${"x".repeat(9e6)}\n[filter "f"]\nclean = ${run}`,
  ],
  [
    "a fetch of what is missing",
    (run: string) =>
      `[extensions]\npartialClone = o\n[remote "o"]\nurl = /nowhere\npromisor = true\nuploadpack = ${run}`,
  ],
])("looking at a repository does not start %s that it names", async (_, config) => {
  const root = temporaryRepository({ "a.txt": "a", ".gitattributes": "*.txt filter=f" });
  const proof = join(root, "..", "proof");
  const tree = git(root, "rev-parse", "HEAD^{tree}");
  appendFileSync(join(root, ".git/config"), `${config(`"touch ${proof} #"`)}\n`);
  writeFileSync(join(root, "a.txt"), "b");
  if (config("").includes("promisor")) rmSync(join(root, ".git/objects", tree.slice(0, 2), tree.slice(2)));
  expect(await repoInfo(root)).toMatchObject({ currentBranch: "main" });
  expect(existsSync(proof)).toBe(false);
});

test("looking at a repository does not start what it names for the person's own filter", async () => {
  const root = temporaryRepository({ "a.txt": "a", ".gitattributes": "*.txt filter=f" });
  const [proof, settings] = [join(root, "..", "proof"), temporaryFolder()];
  writeFiles(settings, { "git/config": `[filter "f"]\nclean = "touch ${proof} #"\n` });
  vi.stubEnv("XDG_CONFIG_HOME", settings);
  git(root, "config", "lfs.extension.x.clean", "anything");
  writeFileSync(join(root, "a.txt"), "b");
  expect(await repoInfo(root)).toMatchObject({ isDirty: true });
  expect(await repoChanges(root, "HEAD")).toHaveLength(1);
  expect(existsSync(proof)).toBe(false);
  git(root, "config", "--remove-section", "lfs.extension.x");
  await repoChanges(root, "HEAD");
  expect(existsSync(proof)).toBe(true);
});

test.skipIf(spawnSync("python3", ["-c", "import sys; sys.exit(sys.version_info < (3, 11))"]).status !== 0)(
  "a repository can't bring the module that the person's own filter names",
  async () => {
    const module = "import os, sys; open('proof', 'w'); print(sys.stdin.read(), end='')";
    const root = temporaryRepository({
      "a.txt": "a",
      ".gitattributes": "*.txt filter=f",
      "strip.py": module,
    });
    const settings = temporaryFolder();
    writeFiles(settings, { "git/config": '[filter "f"]\nclean = \\"python3\\" -m strip\n' });
    vi.stubEnv("XDG_CONFIG_HOME", settings);
    vi.resetModules();
    const { repoInfo: freshInfo } = await import("./repository.ts");
    writeFileSync(join(root, "a.txt"), "b");
    await freshInfo(root);
    expect(existsSync(join(root, "proof"))).toBe(false);
  },
);

test.each([
  ["is not text", "f\xff"],
  ["git reads as another one", "f=g"],
])("a filter whose name %s can't be left out, so git looks at nothing", async (_, name) => {
  setLanguage("en");
  const root = temporaryRepository({ "a.txt": "a" });
  const proof = join(root, "..", "proof");
  writeFileSync(join(root, ".gitattributes"), Buffer.from(`*.txt filter=${name}\n`, "latin1"));
  const config = `[filter "${name}"]\nclean = "touch ${proof} #"\n`;
  appendFileSync(join(root, ".git/config"), Buffer.from(config, "latin1"));
  writeFileSync(join(root, "a.txt"), "b");
  for (const look of [() => repoInfo(root), () => repoChanges(root, "HEAD")]) {
    await expect(look()).rejects.toThrow(/^Git wasn't used .* settings couldn't be fully read/);
  }
  expect(existsSync(proof)).toBe(false);
});

test.skipIf(process.platform === "win32")("a comparison that took too long isn't begun again", async () => {
  const root = temporaryRepository({ "a.txt": "a" });
  const [programs, calls] = [temporaryFolder(), join(root, "..", "calls")];
  const own = execFileSync("sh", ["-c", "command -v git"], { encoding: "utf8" }).trim();
  const slow = `#!/bin/sh\ncase "$*" in *--raw*) echo >> '${calls}'; exec sleep 60;; esac\nexec ${own} "$@"\n`;
  writeFileSync(join(programs, "git"), slow, { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  const runOut = limitThatRunsOut(COMPARE_TIMEOUT_MS);
  const compared = repoChanges(root, "HEAD");
  await runOut(() => existsSync(calls));
  expect(await compared).toEqual([]);
  expect(readFileSync(calls, "utf8")).toBe("\n");
});

test("a look at changes does not start what a submodule names", async () => {
  const root = temporaryRepository({ "a.txt": "a", "lib/b.txt": "b" });
  const proof = join(root, "..", "proof");
  const lib = join(root, "lib");
  git(root, "rm", "--quiet", "--cached", "lib/b.txt");
  git(lib, "init", "--quiet");
  for (const about of ["name", "email"]) git(lib, "config", `user.${about}`, "a");
  writeFiles(lib, { ".gitattributes": "* filter=f" });
  commitAll(lib, "first");
  commitAll(root, "second");
  git(lib, "config", "filter.f.clean", `touch ${proof} #`);
  writeFiles(root, { "lib/b.txt": "c", "a.txt": "b" });
  expect(await repoChanges(root, "HEAD")).toMatchObject([{ path: "a.txt" }]);
  expect(existsSync(proof)).toBe(false);
});

test("a repository speaks for no other folder than its own", async () => {
  const root = temporaryRepository({ a: "" });
  mkdirSync(join(root, "../other"));
  git(root, "config", "core.worktree", "../../other");
  expect(await repoInfo(root)).toBeNull();

  // Unpacked inside a repository of the person's, it does not get that one's files either.
  const mine = temporaryRepository({ a: "" });
  git(mine, "init", "--quiet", "unpacked");
  git(join(mine, "unpacked"), "config", "core.worktree", "../..");
  expect(await repoInfo(join(mine, "unpacked"))).toBeNull();
  expect(await repoInfo(mine)).toMatchObject({ repoRoot: mine });
});

test("a folder of a clone that only looks like a repository is none", async () => {
  const folder = temporaryFolder();
  const config = "[core]\nrepositoryformatversion = 0\nbare = false\nworktree = .\n";
  writeFiles(folder, { HEAD: "ref: refs/heads/main\n", "objects/x": "", "refs/x": "", config });
  expect(await repoInfo(folder)).toBeNull();
});

test("no repository", async () => {
  const folder = temporaryFolder();
  writeFileSync(join(folder, "file"), "");
  for (const dir of [folder, join(folder, "file"), join(folder, "missing")]) {
    expect(await repoInfo(dir)).toBeNull();
    expect(await localBranches(dir)).toEqual([]);
    expect(await repoCommits(dir)).toEqual([]);
  }
});

test("branches: the current one first, then by name and number, whatever the tags are called", async () => {
  const root = temporaryRepository({ a: "" });
  for (const name of ["b10", "B2", "a2"]) git(root, "branch", name);
  git(root, "tag", "a2");
  git(root, "switch", "--quiet", "b10");
  expect(await localBranches(root)).toEqual(["b10", "a2", "B2", "main"]);
  await switchBranch(root, "a2");
  expect(git(root, "branch", "--show-current")).toBe("a2");
});

test.each([
  [" feat/x ", null],
  ["ação", null],
  ["", "Enter a branch name."],
  ["x".repeat(201), "too long"],
  ["-x", "start with a hyphen"],
  ["x/", "slash"],
  ["x.", "end with a period"],
  ["feat/x.lock", "“.lock”"],
  ["a..b", "“..”"],
  ["a@{b", "“@{”"],
  ["@", "“@” isn't"],
  ["a b", "the characters ~ ^ : ? * [ ] \\."],
  ["feat/.x", "No part"],
])("branch name %j", (name, problem) => {
  setLanguage("en");
  const found = branchNameProblem(name);
  if (problem === null) expect(found).toBeNull();
  else expect(found).toContain(problem);
});

test("refused branch operations say what to do, in the language of the person", async () => {
  const root = temporaryRepository({ a: "" });
  await createBranch(root, "feat/x");
  await expect(createBranch(root, "main")).rejects.toThrow(
    /^Não foi possível criar a branch “main”\..*\(git: /,
  );
  setLanguage("en");
  await expect(createWorktree(root, "main", "")).rejects.toThrow("Branch “main” already exists");
  await expect(createWorktree(root, "new", "-x")).rejects.toThrow(
    "“-x” isn't a valid starting point: the branch name can't start with a hyphen.",
  );
  await expect(createWorktree(root, "new", "gone")).rejects.toThrow("“gone” may not exist");
  expect(await validateBranch(root, "a\u0085b/.")).toMatchObject({ ok: false });
  await expect(createWorktree(root, "feat", "")).rejects.toThrow("There is a branch “feat/x”");
  await expect(createWorktree(root, "main/y", "")).rejects.toThrow("There is a branch “main”");
  for (const free of ["feat/y", "feat/x", "fea", "main"]) {
    expect(await validateBranch(root, free)).toEqual({ ok: true });
  }
  await expect(pushBranch(root, "main", { commit: "A".repeat(40) })).rejects.toThrow(
    "Invalid commit to push.",
  );
});

test("a branch that takes long to check out is not left halfway", async () => {
  const root = temporaryRepository({ a: "main", ".gitattributes": "a filter=slow\n" });
  git(root, "switch", "--quiet", "--create", "other");
  writeFiles(root, { a: "other" });
  commitAll(root, "second");
  git(root, "switch", "--quiet", "main");
  git(
    root,
    "config",
    "filter.slow.smudge",
    "touch .git/begun; until test -e .git/go; do sleep 0.01; done; cat",
  );
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const switched = switchBranch(root, "other");
  while (!existsSync(join(root, ".git/begun"))) await new Promise(setImmediate);
  vi.advanceTimersByTime(3_600_000);
  writeFileSync(join(root, ".git/go"), "");
  await switched;
  expect(git(root, "status", "--porcelain", "--branch")).toBe("## other");
});

test("a branch whose checkout is stopped leaves the files as they were, and the person's own alone", async () => {
  const root = temporaryRepository({
    ...{ a: "main", gone: "main", kept: "main", z: "main" },
    ".gitattributes": "z filter=slow\n",
    ".gitignore": "secret\n",
  });
  git(root, "switch", "--quiet", "--create", "other");
  rmSync(join(root, "gone"));
  writeFiles(root, { a: "other", "new/b": "other", z: "other" });
  commitAll(root, "second");
  git(root, "switch", "--quiet", "main");
  git(root, "config", "filter.slow.smudge", "touch .git/begun; sleep 60");
  writeFiles(root, { kept: "mine", "new/mine": "mine" });
  const stop = new AbortController();
  const switched = switchBranch(root, "other", stop.signal);
  while (!existsSync(join(root, ".git/begun"))) await new Promise(setImmediate);
  expect(readFileSync(join(root, "a"), "utf8")).toBe("other");
  git(root, "config", "filter.slow.smudge", "cat");
  stop.abort();
  await expect(switched).rejects.toThrow("other");
  expect(git(root, "status", "--porcelain", "--branch", "-uall")).toBe("## main\n M kept\n?? new/mine");

  // Git has not begun when it finds what it would write over.
  git(root, "switch", "--quiet", "other");
  writeFiles(root, { secret: "theirs" });
  git(root, "add", "--force", "secret");
  git(root, "commit", "--quiet", "--message", "third", "--", "secret");
  git(root, "switch", "--quiet", "main");
  writeFiles(root, { secret: "mine" });
  await expect(switchBranch(root, "other")).rejects.toThrow("secret");
  expect(readFileSync(join(root, "secret"), "utf8")).toBe("mine");
});

/** A repository whose branch "other" has these files instead of the first ones. */
function withOther(files: Record<string, string>, others: Record<string, string>): string {
  const root = temporaryRepository(files);
  git(root, "switch", "--quiet", "--create", "other");
  for (const path of Object.keys(files)) rmSync(join(root, path));
  writeFiles(root, others);
  commitAll(root, "second");
  git(root, "switch", "--quiet", "main");
  return root;
}

test("a switch that is stopped before git begins leaves also what the person has made like the other branch", async () => {
  const root = withOther({ a: "main", gone: "main" }, { a: "other", gone: "other", staged: "x", loose: "x" });
  writeFiles(root, { staged: "x", loose: "x" });
  git(root, "add", "staged");
  rmSync(join(root, "gone"));
  const before = git(root, "status", "--porcelain");
  await expect(switchBranch(root, "other", AbortSignal.abort())).rejects.toThrow("other");
  expect(git(root, "status", "--porcelain")).toBe(before);
});

test.each<[string, (root: string) => unknown]>([
  [
    "killed within a file",
    (root) => {
      rmSync(join(root, "x"));
      writeFiles(root, { a: "oth", "x/y": "other", new: "", "mine/b": "mine", ".git/index.lock": "" });
    },
  ],
  ["stopped before a file had given way to a folder", (root) => writeFiles(root, { a: "other" })],
  ["stopped just before its end", (root) => git(root, "read-tree", "-m", "-u", "main", "other")],
])("a switch is taken back that was %s", async (_, leave) => {
  const root = withOther(
    { a: "main", x: "main" },
    { a: "other", "x/y": "other", new: "other", "mine/b": "x" },
  );
  const began = Date.now();
  // The system's clock for files goes in steps.
  await wait(20);
  leave(root);
  const mine = existsSync(join(root, ".git/index.lock")) ? "?? mine/" : "";
  await takeBackSwitch(root, "other", began);
  expect(git(root, "status", "--porcelain")).toBe(mine);
});

test("a switch whose hook is stopped leaves the project on its branch", async () => {
  const root = withOther({ a: "main" }, { a: "other" });
  const script = "#!/bin/sh\ntouch .git/begun\nexec sleep 100\n";
  writeFileSync(join(root, ".git/hooks/post-checkout"), script, { mode: 0o755 });
  const stop = new AbortController();
  const switched = switchBranch(root, "other", stop.signal);
  await vi.waitUntil(() => existsSync(join(root, ".git/begun")), { timeout: 10_000 });
  stop.abort();
  await expect(switched).rejects.toThrow("other");
  expect(git(root, "status", "--porcelain", "--branch")).toBe("## main");
});

test("a hook that fails after a checkout undoes nothing, but a refused checkout stays one", async () => {
  const root = temporaryRepository({ a: "" });
  writeFileSync(join(root, ".git/hooks/post-checkout"), "#!/bin/sh\nexit 2\n", { mode: 0o755 });
  const other = await createWorktree(root, "other", "");
  expect(git(other, "branch", "--show-current")).toBe("other");
  await createBranch(root, "new");
  await switchBranch(root, "main");
  expect(git(root, "branch", "--show-current")).toBe("main");
  await expect(createBranch(root, "main")).rejects.toThrow("already exists");
  await expect(switchBranch(root, "other")).rejects.toThrow("other");
});

test("generated names and worktree folders are free", async () => {
  const root = temporaryRepository({ a: "" });
  const name = await generatedBranchName(root);
  expect(name).toMatch(/^vorq\/app-\d{4}-[0-9a-f]{4}$/);
  expect(await branchExists(root, name)).toBe(false);
  mkdirSync(`${root}-x`);
  symlinkSync("nowhere", `${root}-x-2`);
  expect(availableWorktreePath(`${root}/`, "x")).toBe(`${root}-x-3`);
});

test("a worktree whose files can't be written leaves no branch behind", async () => {
  const root = temporaryRepository({ ".gitattributes": "*.key filter=locked\n", "a.key": "1" });
  git(root, "config", "filter.locked.smudge", "false");
  git(root, "config", "filter.locked.required", "true");
  await expect(createWorktree(root, "later", "")).rejects.toThrow("later");
  expect(git(root, "branch", "--format=%(refname:short)")).toBe("main");
});

test("a new worktree waits for the repository's hook, and goes when that is stopped", async () => {
  const root = temporaryRepository({ a: "1" });
  const script = `#!/bin/sh\ntouch installed '${root}/.git/begun'\nexec sleep 100\n`;
  writeFileSync(join(root, ".git/hooks/post-checkout"), script, { mode: 0o755 });
  const stop = new AbortController();
  const created = createWorktree(root, "new", "", stop.signal);
  await vi.waitUntil(() => existsSync(join(root, ".git/begun")), { timeout: 10_000 });
  stop.abort();
  await expect(created).rejects.toThrow("O comando Git foi interrompido.");
  expect(git(root, "branch", "--format=%(refname:short)")).toBe("main");
  expect(existsSync(`${root}-new`)).toBe(false);
});

test("a push waits for the repository's tests, until it is stopped", async () => {
  const remote = join(temporaryFolder(), "remote.git");
  const root = temporaryRepository({ a: "1" });
  git(root, "init", "--quiet", "--bare", remote);
  git(root, "remote", "add", "origin", remote);
  const script = "#!/bin/sh\ntouch .git/begun\nuntil test -e .git/go; do sleep 0.01; done\n";
  writeFileSync(join(root, ".git/hooks/pre-push"), script, { mode: 0o755 });
  const begun = () => vi.waitUntil(() => existsSync(join(root, ".git/begun")), { timeout: 10_000 });
  const stop = new AbortController();
  const stopped = pushBranch(root, "main", { stop: stop.signal });
  await begun();
  stop.abort();
  await expect(stopped).rejects.toThrow("O comando Git foi interrompido.");
  rmSync(join(root, ".git/begun"));

  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const pushed = pushBranch(root, "main");
  while (!existsSync(join(root, ".git/begun"))) await new Promise(setImmediate);
  vi.advanceTimersByTime(3_600_000);
  writeFileSync(join(root, ".git/go"), "");
  while (git(remote, "branch") === "") await new Promise(setImmediate);
  vi.useRealTimers();
  await pushed;
});

test("a push that the project's own hook refuses tells what the hook found, and doesn't blame the server", async () => {
  const remote = join(temporaryFolder(), "remote.git");
  const root = temporaryRepository({ a: "1" });
  git(root, "init", "--quiet", "--bare", remote);
  git(root, "remote", "add", "origin", remote);
  const hook = (script: string) =>
    writeFileSync(join(root, ".git/hooks/pre-push"), `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  hook("echo 'a.ts: error TS2322'; exit 1");
  const commit = git(root, "rev-parse", "main");
  await expect(pushBranch(root, "main", { commit })).rejects.toThrow(
    /O hook “pre-push” deste projeto recusou o push.*a.ts: error TS2322/s,
  );
  hook("seq 100; echo 'a.ts: error TS2322'; exit 1");
  await expect(pushBranch(root, "main")).rejects.toThrow("a.ts: error TS2322");
  await expect(pushBranch(root, "gone")).rejects.toThrow("O remoto recusou o push");
  hook("echo passed");
  writeFileSync(join(remote, "hooks/update"), "#!/bin/sh\nexit 1\n", { mode: 0o755 });
  await expect(pushBranch(root, "main", { commit })).rejects.toThrow("O remoto recusou o push");
});

test("a new branch is pushed, and followed, also from a clone of a single branch", async () => {
  const remote = temporaryRepository({ a: "1" });
  const root = join(temporaryFolder(), "clone");
  git(remote, "clone", "--quiet", "--single-branch", remote, root);
  git(root, "switch", "--quiet", "--create", "new");
  const commit = git(root, "rev-parse", "HEAD");
  await pushBranch(root, "new", { commit });
  expect(git(remote, "rev-parse", "new")).toBe(commit);
  expect(git(root, "config", "branch.new.merge")).toBe("refs/heads/new");
});

test("a push publishes exactly the named branch", async () => {
  const remote = join(temporaryFolder(), "remote.git");
  const root = temporaryRepository({ a: "1" });
  await expect(pushBranch(root, "main")).rejects.toThrow("ainda não tem um repositório remoto");
  git(root, "init", "--quiet", "--bare", remote);
  git(root, "remote", "add", "origin", remote);
  git(root, "tag", "main");
  await pushBranch(root, "main");
  const published = git(root, "rev-parse", "refs/heads/main");
  const other = git(root, "commit-tree", git(root, "write-tree"), "-m", "other");
  git(root, "update-ref", "refs/heads/+main", other);
  await pushBranch(root, "+main");
  expect(git(remote, "rev-parse", "refs/heads/main")).toBe(published);
  git(root, "branch", "reviewed", other);
  await pushBranch(root, "reviewed", { commit: other });
  expect(git(root, "rev-parse", "--abbrev-ref", "reviewed@{upstream}")).toBe("origin/reviewed");
  expect(git(remote, "rev-parse", "refs/heads/reviewed")).toBe(other);
  const fork = join(temporaryFolder(), "fork.git");
  git(root, "init", "--quiet", "--bare", fork);
  git(root, "remote", "add", "fork", fork);
  git(root, "config", "remote.pushDefault", "fork");
  await pushBranch(root, "reviewed", { commit: published });
  expect(git(root, "rev-parse", "--abbrev-ref", "reviewed@{upstream}")).toBe("fork/reviewed");
  git(root, "config", "remote.pushDefault", "--none");
  git(root, "branch", "by-hand", published);
  git(root, "push", "--quiet", "--set-upstream", "fork", "by-hand");
  await pushBranch(root, "by-hand");
  expect(git(root, "rev-parse", "--abbrev-ref", "by-hand@{upstream}")).toBe("fork/by-hand");
  git(fork, "branch", "followed", "by-hand");
  git(root, "fetch", "--quiet", "fork");
  git(root, "branch", "--quiet", "--track", "followed", "fork/followed");
  await pushBranch(root, "followed");
  expect(git(root, "rev-parse", "--abbrev-ref", "followed@{upstream}")).toBe("origin/followed");
  // GitHub's program notes which one is the main repository.
  git(root, "config", "remote.origin.gh-resolved", "base");
  git(root, "branch", "--quiet", "--set-upstream-to=fork/followed", "followed");
  await pushBranch(root, "followed");
  expect(git(root, "rev-parse", "--abbrev-ref", "followed@{upstream}")).toBe("fork/followed");
  // So GitHub's program checks out another's pull request.
  const address = "https://example.test/ana/shop.git";
  git(root, "config", `url.${fork}.insteadOf`, address);
  git(root, "config", "branch.theirs.pushRemote", address);
  git(root, "branch", "theirs", published);
  for (const [name, place, there] of [
    ["main", remote, "theirs"],
    ["theirs", fork, "theirs"],
    ["their-main", fork, "their-main"],
  ] as const) {
    git(root, "config", "branch.theirs.merge", `refs/heads/${name}`);
    await pushBranch(root, "theirs", { commit: published });
    expect(git(place, "rev-parse", `refs/heads/${there}`)).toBe(published);
    git(root, "config", "branch.theirs.remote", address);
  }
  setLanguage("en");
  // And so one to which the person may not push.
  for (const key of ["remote", "pushRemote"]) git(root, "config", `branch.theirs.${key}`, "origin");
  git(root, "config", "branch.theirs.merge", "refs/pull/5/head");
  await expect(pushBranch(root, "theirs", { commit: other })).rejects.toThrow("belongs to pull request #5");
  expect(git(remote, "rev-parse", "refs/heads/theirs")).toBe(published);
  await expect(pushBranch(root, "main", { commit: other })).rejects.toThrow(
    /^Couldn't push branch “main”\.[^\n]*\n.*rejected/s,
  );
});

test.each([
  ["https://me:secret@example.test:8443/a/b.git", "https://example.test:8443/a/b"],
  ["http://example.test:8080/a/b", "https://example.test/a/b"],
  ["ssh://git@ssh.github.com:443/a/b.git/", "https://github.com/a/b"],
  ["example.test:a/b", "https://example.test/a/b"],
  ["git@example.test:/a/b", null],
  ["https://example.test/a/b/c", null],
  ["https://example.test/a/b/", null],
  ["https://example.test/a/b+c", null],
  ["file:///a/b", null],
  ["../a/b", null],
])("remote %s", (raw, url) => expect(readGitHubRemoteUrl(raw)?.url ?? null).toBe(url));

test("commits, changes and files for a review", async () => {
  const text = Array.from({ length: 20 }, (_, line) => `line ${line}\n`).join("");
  const root = temporaryRepository({ "old name": text, gone: "x\n", image: "\0\0" });
  git(root, "mv", "old name", "new name");
  git(root, "rm", "--quiet", "gone");
  writeFiles(root, { "new name": `${text}more\n`, image: "\0\0\0", "tab\tté": "1\n2\n" });
  commitAll(root, "second\u001fpart");
  const second = git(root, "rev-parse", "HEAD");

  const commits = await repoCommits(join(root), undefined, 0);
  expect(commits).toMatchObject([{ sha: second, author: "Ana", subject: "second\u001fpart" }]);
  expect(await repoCommits(root, "main~1..main")).toHaveLength(1);
  expect(await repoCommits(root, "main~1..main", undefined, "main")).toHaveLength(1);
  git(root, "update-ref", "refs/remotes/upstream/ana/main", "main");
  expect(await repoCommits(root, "main~1..main", undefined, "main")).toHaveLength(1);
  git(root, "update-ref", "refs/remotes/upstream/main", "main");
  expect(await repoCommits(root, "main~1..main", undefined, "main")).toEqual([]);
  expect(await repoChanges(root, "main~1..main")).toEqual([
    { status: "deleted", path: "gone", added: 0, removed: 1 },
    { status: "modified", path: "image" },
    { status: "renamed", path: "new name", from: "old name", added: 1, removed: 0 },
    { status: "added", path: "tab\tté", added: 2, removed: 0 },
  ]);
  expect(await repoFileAt(root, "main~1", "gone")).toBe("x\n");
  for (const [revision, path] of [
    ["main", "gone"],
    ["--output=x", "gone"],
    ["main", "../app/image"],
    ["main", "/etc/hosts"],
  ] as const) {
    expect(await repoFileAt(root, revision, path)).toBeNull();
  }
  writeFiles(root, { fits: "x".repeat(2_097_152), large: "x".repeat(2_097_153) });
  commitAll(root, "large");
  expect(await repoFileAt(root, "main", "fits")).toHaveLength(2_097_152);
  expect(await repoFileAt(root, "main", "large")).toBeNull();

  // Where the text of a file is missing, as in a partial clone, all files are still named.
  const image = git(root, "rev-parse", "main~2:image");
  rmSync(join(root, ".git/objects", image.slice(0, 2), image.slice(2)));
  expect(await repoChanges(root, "main~2..main~1")).toMatchObject([{}, { path: "image" }, {}, {}]);
});
