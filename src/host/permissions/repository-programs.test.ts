import { execFileSync } from "node:child_process";
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { mayStartPrograms } from "./repository-programs.ts";

let folder: string;
beforeEach(() => {
  folder = join(temporaryFolder(), "shop");
  mkdirSync(folder);
  git("init", "--quiet");
  git("remote", "add", "origin", "git@example.test:ana/shop.git");
});

const git = (...words: string[]) => execFileSync("git", words, { cwd: folder, stdio: "ignore" });
const set = (name: string, value: string) => git("config", name, value);
const place = (file: string) => {
  mkdirSync(dirname(join(folder, file)), { recursive: true });
  writeFileSync(join(folder, file), "");
};
/** Creates a repository inside this one, which git records with or without a list of submodules. */
const inside = (name: string) => {
  execFileSync("git", ["init", "--quiet", name], { cwd: folder });
  const head = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
  git("update-index", "--add", "--cacheinfo", `160000,${head},${name}`);
};

test.each<[string, () => void, { reading: boolean; writing: boolean }]>([
  ["nothing but its address", () => {}, { reading: false, writing: false }],
  ["a program in its settings", () => set("gpg.program", "./run"), { reading: true, writing: true }],
  ["a program for tidying up", () => set("gc.recentObjectsHook", "./run"), { reading: true, writing: true }],
  [
    "what people and tools set",
    () => {
      set("gc.auto", "0");
      set("advice.detachedHead", "false");
      set("branch.main.editor-merge-base", "origin/main");
    },
    { reading: false, writing: false },
  ],
  [
    "more that they set",
    () => {
      set("remote.origin.gh-resolved", "base");
      set("http.postBuffer", "524288000");
      set("lfs.https://example.test/ana/shop.git/info/lfs.locksverify", "true");
      set("blame.ignoreRevsFile", ".git-blame-ignore-revs");
      set("merge.ff", "only");
      set("filter.lfs.clean", "git-lfs clean -- %f");
      set("filter.lfs.process", "git-lfs filter-process");
      git("sparse-checkout", "set", "src");
    },
    { reading: false, writing: false },
  ],
  [
    "another program under a known name",
    () => set("filter.lfs.clean", "./git-lfs clean -- %f"),
    { reading: true, writing: true },
  ],
  ["hooks of a tool", () => set("gitflow.path.hooks", "hooks"), { reading: true, writing: true }],
  [
    "files that git fetches when it needs them",
    () => set("remote.origin.promisor", "true"),
    { reading: false, writing: false },
  ],
  [
    "such files, and a hook that a fetch calls",
    () => {
      set("remote.origin.promisor", "true");
      place(".git/hooks/pre-auto-gc");
    },
    { reading: true, writing: true },
  ],
  [
    "such files in a folder beside its own",
    () => set("remote.copy.git.promisor", "true"),
    { reading: true, writing: true },
  ],
  [
    "a hook that git calls as it reads",
    () => place(".git/hooks/post-index-change"),
    { reading: true, writing: true },
  ],
  ["another hook", () => place(".git/hooks/pre-commit"), { reading: false, writing: true }],
  [
    "hooks among its files",
    () => {
      set("core.hooksPath", ".husky");
      place(".husky/pre-push");
    },
    { reading: false, writing: true },
  ],
  [
    "a remote beside its files",
    () => set("remote.origin.url", "copy.git"),
    { reading: false, writing: true },
  ],
  [
    "a remote with an address beside its files",
    () => set("remote.origin.url", "file:///home/ana/shop/copy.git"),
    { reading: false, writing: true },
  ],
  [
    "a branch that goes there",
    () => set("branch.main.remote", "copy.git"),
    { reading: false, writing: true },
  ],
  ["another folder to look at", () => set("core.worktree", "../.."), { reading: true, writing: true }],
  ["a repository inside", () => inside("lib"), { reading: false, writing: false }],
  [
    "one inside that names a program",
    () => {
      inside("lib");
      execFileSync("git", ["config", "core.fsmonitor", "./run"], { cwd: join(folder, "lib") });
    },
    { reading: true, writing: true },
  ],
  [
    "one inside that git can't read",
    () => {
      inside("lib");
      writeFileSync(join(folder, "lib/.git/HEAD"), "");
    },
    { reading: true, writing: true },
  ],
])("a repository with %s", async (_, prepare, { reading, writing }) => {
  prepare();
  const looking = ["git status", "git --no-pager log", "git  add a.c", "gh pr list"];
  const changing = ["git push", "git checkout src/a.c", "gh pr create"];
  const mayStart = await Promise.all(
    [...looking, ...changing].map(async (command) => [command, await mayStartPrograms(command, folder)]),
  );
  expect(mayStart).toEqual([
    ...looking.map((command) => [command, reading]),
    ...changing.map((command) => [command, writing]),
  ]);
});

test("what only looks like git's own folder is no project, whatever it names", async () => {
  git("config", "core.bare", "true");
  expect(await mayStartPrograms("git log", join(folder, ".git"))).toBe(true);
});

test("without a repository git runs nothing", async () => {
  expect(await mayStartPrograms("git status", temporaryFolder())).toBe(false);
});
