/*
 * Checks, with real repositories, which commands `programStarters` reports as able to start a
 * program that the repository names. Each test gets a fresh repository whose one remote has an
 * address, changes its settings, hooks, index or links, and only then asks, because settings and
 * places are read when `programStarters` is called. The large table separates commands that read
 * from those that write. The later tests cover remotes given by name, options that make a reading
 * command do more, folders that lead to another repository, and the remembered list of inner
 * repositories.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { appendFileSync, mkdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { initRepository } from "../git/git.fixture.ts";
import { programStarters } from "./repository-programs.ts";

/**
 * Starts anew on each call, so it sees settings that changed since the last one.
 */
const mayStartPrograms = async (command: string, place: string) => (await programStarters(place))(command);

let folder: string;
beforeEach(() => {
  // The folder lies one level down, which leaves room beside it for `../copy`, `../unpacked` and
  // `../trace`.
  folder = join(temporaryFolder(), "shop");
  initRepository(folder);
  // A host followed by a path counts as `FAR_AWAY`, so this remote alone makes no push suspicious.
  configure('[remote "origin"]\n\turl = git@example.test:ana/shop.git\n');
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
  // `listedInside` looks only at the mode 160000 and the name, so any id will do.
  const head = "4b825dc642cb6eb9a060e54bf8d69288fbee4904";
  git("update-index", "--add", "--cacheinfo", `160000,${head},${name}`);
};

/** A name that is not text, in git's settings or on the disk. */
const bytes = (text: string) => Buffer.from(text, "latin1");
/**
 * Goes straight into the file, because Node would turn an argument of `git config` into UTF-8 and
 * lose the single byte.
 */
const configure = (text: string) => appendFileSync(join(folder, ".git/config"), bytes(text));

// Each row has a description, the preparation, and the answers expected for all reading and all
// writing commands. What is true for reading is true for writing as well, since a writing command
// is held to the stricter lists.
test.each<[string, () => void, { reading: boolean; writing: boolean }]>([
  ["nothing but its address", () => {}, { reading: false, writing: false }],
  ["a program in its settings", () => set("gpg.program", "./run"), { reading: true, writing: true }],
  ["a program for tidying up", () => set("gc.recentObjectsHook", "./run"), { reading: true, writing: true }],
  [
    "what people and tools set",
    () => {
      // Three ways to be harmless: `gc.auto` by its name, the advice by its name and value, and
      // the branch's note by the hyphen in its last part.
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
      // Here git itself writes settings such as `core.sparseCheckout`, which `HARMLESS` has to
      // know.
      git("sparse-checkout", "set", "src");
    },
    { reading: false, writing: false },
  ],
  [
    "what only matters when it commits or asks a server",
    () => {
      set("core.sshCommand", "ssh -i ~/.ssh/work");
      set("credential.helper", "store");
      set("url.git@example.test:.insteadOf", "https://example.test/");
      set("commit.gpgSign", "true");
      set("alias.last", "log -1");
      // Neither list of names has this one. For a reading command the plain value 0 is enough; for
      // a writing one the setting counts as unknown.
      set("core.compression", "0");
    },
    { reading: false, writing: true },
  ],
  [
    "such things, and files that git fetches when it needs them",
    () => {
      set("core.sshCommand", "./run");
      // Now even a reading command may fetch, so `oneHook` is false and `core.sshCommand` is
      // judged as for writing.
      set("remote.origin.promisor", "true");
    },
    { reading: true, writing: true },
  ],
  ["a program that merges", () => set("merge.notes.driver", "./run %A"), { reading: true, writing: true }],
  [
    "a program in a file that its settings include",
    () => {
      writeFileSync(join(folder, "more"), "[diff]\n\texternal = ./run\n");
      // Git resolves this from `.git/config`, so it means the file `more` in the project's root.
      set("include.path", "../more");
    },
    { reading: true, writing: true },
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
      // `THAT_HOOK` doesn't match this name. It counts for reading only because the promisor makes
      // `oneHook` false; the row above without the hook expects false.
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
      // The setting itself is on the harmless list, and what decides is the files in the folder.
      // As it is the repository's own setting, `arePersons` stays false and they are looked at.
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
  [
    "a remote in a file of git's first versions",
    () => place(".git/remotes/origin"),
    { reading: false, writing: true },
  ],
  ["another such file", () => place(".git/branches/origin"), { reading: false, writing: true }],
  ["another folder to look at", () => set("core.worktree", "../.."), { reading: true, writing: true }],
  ["a repository inside", () => inside("lib"), { reading: false, writing: false }],
  [
    "one inside that names a program",
    () => {
      inside("lib");
      // Runs in `lib`, since `set` would write to the outer repository. The outer settings stay
      // harmless, so only the step into `lib` can find the program.
      execFileSync("git", ["config", "core.fsmonitor", "./run"], { cwd: join(folder, "lib") });
    },
    { reading: true, writing: true },
  ],
  [
    "one inside whose name is not text",
    () => {
      // The index takes the raw byte from standard input. No such folder is made on the disk, so
      // the entry alone has to bring the answer.
      const entry = bytes("160000 4b825dc642cb6eb9a060e54bf8d69288fbee4904\tli\xff\n");
      execFileSync("git", ["update-index", "--index-info"], { cwd: folder, input: entry });
    },
    { reading: true, writing: true },
  ],
  [
    "a file whose name is not text, and an author's",
    () => {
      // `listedInside` drops entries of other modes before it decodes names, so the byte in this
      // one does no harm.
      const entry = bytes("100644 e69de29bb2d1d6434b8b29ae775ad8c2e48c5391\tpre\xe7o\n");
      execFileSync("git", ["update-index", "--index-info"], { cwd: folder, input: entry });
      configure("[user]\n\tname = Jos\xe9\n");
    },
    { reading: false, writing: false },
  ],
  [
    "hooks in a folder whose name has a line break",
    () => {
      // The break makes one path into two lines, so `placesOf` is left with three old remotes
      // instead of two and throws. That error has no code 128, so every command gets true.
      set("core.hooksPath", "ho\noks");
      place("ho\noks/post-index-change");
    },
    { reading: true, writing: true },
  ],
  [
    "hooks in a folder whose name is not text",
    () => configure("[core]\n\thooksPath = hook\xff\n"),
    { reading: true, writing: true },
  ],
  [
    "a branch that goes to a folder, and a remote whose name only looks the same",
    () =>
      configure(
        '[branch "main"]\n\tremote = \xef\xbf\xbd\n[remote "\xff"]\n\turl = https://example.test/a\n',
      ),
    { reading: false, writing: true },
  ],
  [
    "programs of submodules, which its diffs start",
    () => set("diff.submodule", "diff"),
    { reading: true, writing: true },
  ],
  [
    "a list of submodules' commits in its diffs",
    () => set("diff.submodule", "log"),
    { reading: false, writing: true },
  ],
  [
    "a submodule, with its own repository in git's folder",
    () => {
      inside("lib");
      mkdirSync(join(folder, ".git/modules/old"), { recursive: true });
      // Git moves the repository of `lib` there and leaves a file that names it. `holdsOnly` walks
      // through `old`, which is no repository, and finds `lib` among the known ones.
      execFileSync("git", ["init", "--quiet", "--separate-git-dir=.git/modules/old/lib", "lib"], {
        cwd: folder,
      });
    },
    { reading: false, writing: false },
  ],
  [
    "a submodule that is not checked out, from whose server git fetches too",
    () => place(".git/modules/lib/HEAD"),
    { reading: false, writing: true },
  ],
  [
    "itself inside, through many links",
    () => {
      // There are more links than the 64 of `MAX_REPOSITORIES`, but all have the same canonical
      // path, which `seen` holds from the start. So the limit isn't reached and the search ends.
      const names = Array.from({ length: 70 }, (_, at) => `link-${at}`);
      const entries = names.map((name) => `160000 4b825dc642cb6eb9a060e54bf8d69288fbee4904\t${name}\n`);
      execFileSync("git", ["update-index", "--index-info"], { cwd: folder, input: entries.join("") });
      for (const name of names) symlinkSync(".", join(folder, name));
    },
    { reading: false, writing: false },
  ],
  [
    "a link among the repositories of submodules",
    () => {
      mkdirSync(join(folder, ".git/modules"));
      // A link is no directory to `readdirSync` with file types, so `holdsOnly` gives false
      // wherever it leads.
      symlinkSync("../refs/tags", join(folder, ".git/modules/lib"));
    },
    { reading: false, writing: true },
  ],
  [
    "one inside that git can't read",
    () => {
      inside("lib");
      // With an empty HEAD git doesn't take `lib/.git` for a repository and searches the folders
      // above, so it may answer for the outer one.
      writeFileSync(join(folder, "lib/.git/HEAD"), "");
    },
    { reading: true, writing: true },
  ],
])("a repository with %s", async (_, prepare, { reading, writing }) => {
  prepare();
  // The double blank and the option before `log` must not hide that these commands only read.
  const looking = ["git status", "git --no-pager log", "git  add a.c", "gh pr list"];
  const changing = ["git push", "git checkout src/a.c", "gh pr create"];
  const mayStartOne = await programStarters(folder);
  const mayStart = await Promise.all(
    [...looking, ...changing].map(async (command) => [command, await mayStartOne(command)]),
  );
  // The command stands beside its answer, so a failure shows which one differs.
  expect(mayStart).toEqual([
    ...looking.map((command) => [command, reading]),
    ...changing.map((command) => [command, writing]),
  ]);
});

test("a remote without an address is a folder, whose hooks run", async () => {
  // In the last of these `copy` is a branch: the option carries its value after `=`, so only the
  // first word, `origin`, is taken for the remote.
  const known = [
    "push",
    "push -u origin main",
    "fetch --prune origin",
    "push --force-with-lease=main origin copy",
  ];
  // `-o` may take the next word as its value, so `origin` needn't be the remote and each word is
  // checked. `--repo` and `--multiple` have the same effect.
  const nearby = [
    ...["push copy", "push -u copy main", "push --repo=copy", "push --repo copy", "push -o origin copy main"],
    ...["fetch copy", "fetch --multiple origin copy", "remote update copy", "remote add -f copy copy"],
  ];
  // Returns just the commands that may start a program, in their order, so one comparison covers
  // both lists.
  const asked = async (commands: string[]) => {
    const mayStart = await programStarters(folder);
    const answers = commands.map(async (command) => [command, await mayStart(`git ${command}`)]);
    return (await Promise.all(answers)).flatMap(([command, mayStart]) => (mayStart ? [command] : []));
  };
  expect(await asked([...known, ...nearby])).toEqual(nearby);
  // With an address `copy` is a known remote, and the same command no longer counts.
  set("remote.copy.url", "git@example.test:ana/copy.git");
  expect(await asked(["push copy"])).toEqual([]);
});

test.each([
  "git add -e a.c",
  "git add a.c --patch",
  "git log --remerge-diff",
  "git log-all",
  "git log -p --submodule=diff",
])("%s starts more than other commands that read", async (command) => {
  // An editor is harmless only to commands that read, so this setting shows how a command is
  // classed. `--submodule=diff` gives true whatever the settings are.
  set("core.editor", "./run");
  expect(await mayStartPrograms(command, folder)).toBe(true);
  expect(await mayStartPrograms("git log", folder)).toBe(false);
});

test.each<[string, (theirs: string, git: string) => void]>([
  ["names it", (theirs, git) => writeFileSync(git, `gitdir: ${theirs}\n`)],
  ["is a link to it", (theirs, git) => symlinkSync(theirs, git)],
  [
    "shares its objects",
    (theirs, git) => {
      execFileSync("git", ["init", "-q", dirname(git)]);
      // `isOwnRepository` refuses a repository as soon as this file exists, although its `.git` is
      // a real folder of its own.
      writeFileSync(join(git, "objects/info/alternates"), `${theirs}/objects\n`);
    },
  ],
])("the agent asks before it reads another repository, where a folder's .git %s", async (_, lead) => {
  git("-c", "user.name=Ana", "-c", "user.email=ana@example.test", "commit", "--allow-empty", "-qm", "Begin");
  // The `.git` of a worktree leads elsewhere too, but the `gitdir` file there names the worktree
  // in turn, so the answer for it is false.
  git("worktree", "add", "-q", "../copy");
  const unpacked = join(folder, "../unpacked");
  mkdirSync(unpacked);
  lead(join(folder, ".git"), join(unpacked, ".git"));
  const asked = [join(folder, "../copy"), unpacked].map((place) => mayStartPrograms("git show", place));
  expect(await Promise.all(asked)).toEqual([false, true]);
});

test.each(["0", "1"])(
  "the agent asks where branches lie in another repository, if git accepts that (format %s)",
  async (format) => {
    configure(
      `[core]\n\trepositoryFormatVersion = ${format}\n[extensions]\n\trefStorage = files://${temporaryFolder()}\n`,
    );
    // The installed git sets the expectation. If it refuses the setting, it starts nothing; if it
    // accepts it, the address after `refStorage` isn't the plain word that `HARMLESS_VALUES`
    // allows.
    const { status } = spawnSync("git", ["status"], { cwd: folder });
    expect(await mayStartPrograms("git status", folder)).toBe(status === 0);
  },
);

test("what only looks like git's own folder is no project, whatever it names", async () => {
  // `core.bare` is on the harmless list, so the answer comes from the place and not from this
  // setting.
  git("config", "core.bare", "true");
  expect(await mayStartPrograms("git log", join(folder, ".git"))).toBe(true);
});

test("without a repository git runs nothing", async () => {
  // Git ends with status 128 here, the one failure that `programStarters` takes for a no.
  expect(await mayStartPrograms("git status", temporaryFolder())).toBe(false);
});

test("the files of a project are listed once, until git's index changes", async () => {
  inside("lib");
  const trace = join(folder, "../trace");
  // Each git process appends its trace to this file, which lets the test count the calls.
  vi.stubEnv("GIT_TRACE", trace);
  const asked = () => mayStartPrograms("git status", folder);
  // The second call has to wait for the first, or it would find no list in `listed` yet.
  expect([await asked(), await asked()]).toEqual([false, false]);
  // `lib` adds no call of its own, because nothing was added there and it has no index.
  expect(readFileSync(trace, "utf8").match(/built-in: git ls-files/g)).toHaveLength(1);
  // This rewrites the index and so changes its stamp. With the old list, `more` and its monitor
  // would go unnoticed.
  inside("more");
  execFileSync("git", ["config", "core.fsmonitor", "./run"], { cwd: join(folder, "more") });
  expect(await asked()).toBe(true);
});
