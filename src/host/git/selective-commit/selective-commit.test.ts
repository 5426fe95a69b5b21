/*
 * Checks committing a chosen set of files with a real git in throwaway repositories, down to
 * hooks, locks and killed processes. Nearly each test follows one path: it reads the commit scope,
 * hands that snapshot and a selection to the preview or the commit, then compares the new commit,
 * the status and what remains in the .git folder. The snapshot ties the steps together, because a
 * commit is refused once the files no longer match it. Tests about interrupted commits start a
 * second process, or forge the folder and lock that one would leave behind. Stubs of variables and
 * built-in modules apply to the whole process, so they are undone when a test ends.
 */
import { type ChildProcess, execFileSync, spawn, spawnSync } from "node:child_process";
import { once } from "node:events";
import fs, {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import os from "node:os";
import { delimiter, dirname, join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { build } from "esbuild";
import { expect, onTestFinished, test, vi } from "vitest";
import type { CommitSelectionItem } from "../../../shared/git/commit-selection.ts";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { captureCheckpoint } from "../checkpoints/checkpoint-capture.ts";
import { commitAll, git, temporaryRepository, writeFiles } from "../git.fixture.ts";
import { repoFileAt } from "../review-queries.ts";
import { commitSelected, previewCommitSelection, readCommitScope } from "./commit.ts";
import { commitRequests } from "./commit-requests.ts";
import { commitsEnded, fileIdentity, settleLeftovers } from "./leftovers.ts";
import { Worktrees } from "./worktrees.ts";

// Messages exist in two languages, and the assertions below match the English texts.
setLanguage("en");
/**
 * Shared by nearly all tests, which stay apart by having a repository each. Where a second party
 * is needed, a test makes another instance or starts another process.
 */
const worktrees = new Worktrees();

/**
 * A path can have two uncommitted versions at once, one in the index and one on the disk; the
 * source says which of them is meant.
 */
const staged = (path: string): CommitSelectionItem => ({ path, source: "staged" });
const onDisk = (path: string): CommitSelectionItem => ({ path, source: "workingTree" });

/**
 * Takes the snapshot right before committing, so a refusal comes from something other than an
 * outdated look. Tests about outdated looks call commitSelected with a snapshot they have kept.
 */
async function commit(root: string, ...selection: CommitSelectionItem[]) {
  const { snapshot } = await readCommitScope(worktrees, root);
  return commitSelected(worktrees, root, snapshot, selection, "chosen");
}

/** Every file of the commit with its text. */
function committedFiles(root: string): Record<string, string> {
  // With -z git prints names unquoted and ends each with a NUL, so "new/ü [x].txt" arrives intact.
  // The split leaves an empty piece after the last NUL, which the filter drops.
  const paths = git(root, "ls-tree", "-r", "-z", "--name-only", "HEAD").split("\0").filter(Boolean);
  return Object.fromEntries(paths.map((path) => [path, git(root, "show", `HEAD:${path}`)]));
}

/**
 * Without rename detection a staged rename shows as a deletion and an addition, whatever the
 * settings of the machine say.
 */
const status = (root: string) => git(root, "-c", "status.renames=false", "status", "--short");

/** Checks that nothing is left of an operation. */
function expectClean(root: string): void {
  // Looks only at the top level of .git: "commit-selection-12-x" and "index.lock" would both be
  // caught, a lock deeper down, as under refs, would not.
  expect(readdirSync(join(root, ".git")).filter((name) => /^commit-|\.lock$/.test(name))).toEqual([]);
}

/**
 * Replaces an earlier hook of the same name, which lets a test change the behaviour between two
 * commits.
 */
function hook(root: string, name: string, script: string): void {
  const folder = join(root, ".git/hooks");
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, name), `#!/bin/sh\n${script}\n`);
  // Git passes over a hook file that isn't executable, and the test would then prove nothing.
  chmodSync(join(folder, name), 0o755);
}

test("exactly the chosen versions are committed, and the rest stays as it was", async () => {
  const root = temporaryRepository({
    "a.txt": "a",
    "b.txt": "b",
    "both.txt": "1",
    "gone.txt": "g",
    "old name.txt": "n",
  });
  // After these steps both.txt has three versions: "1" in the last commit, "2 staged" in the index
  // and "3 on disk". Only the middle one is picked below.
  writeFiles(root, { "a.txt": "a staged", "both.txt": "2 staged", "new/ü [x].txt": "new" });
  git(root, "mv", "old name.txt", "new name.txt");
  git(root, "add", "a.txt", "both.txt");
  writeFiles(root, { "b.txt": "b on disk", "both.txt": "3 on disk" });
  rmSync(join(root, "gone.txt"));
  const picked = [staged("both.txt"), onDisk("gone.txt"), onDisk("new/ü [x].txt"), staged("new name.txt")];

  const { snapshot } = await readCommitScope(worktrees, root);
  const preview = await previewCommitSelection(worktrees, root, snapshot, picked);
  expect(preview.patch).toMatch(/\+2 staged/);
  // Only the new name was picked, yet the old name's deletion belongs to the rename. The committed
  // files below therefore lack "old name.txt".
  expect(preview.patch).toContain("rename from old name.txt");
  expect(preview.patch).not.toMatch(/a staged|on disk/);

  expect(await commit(root, ...picked)).toEqual({
    committed: true,
    branch: "main",
    sha: git(root, "rev-parse", "HEAD"),
  });
  expect(committedFiles(root)).toEqual({
    "a.txt": "a",
    "b.txt": "b",
    "both.txt": "2 staged",
    "new/ü [x].txt": "new",
    "new name.txt": "n",
  });
  // What wasn't picked keeps its place: a.txt is still staged and b.txt still only on the disk.
  // both.txt now differs from its committed "2 staged" by the third version.
  expect(status(root)).toBe("M  a.txt\n M b.txt\n M both.txt");
  expect(git(root, "show", ":a.txt")).toBe("a staged");
  expectClean(root);
});

test.each<
  [name: string, change: (root: string) => void, item: CommitSelectionItem, left: string | undefined]
>([
  [
    "the deletion under a new file of the same name",
    (root) => {
      // Takes x out of the index but leaves it on the disk, so git reports the same path twice, as
      // a staged deletion and as an untracked file. Picking the staged side has to remove x from
      // the commit, hence undefined.
      git(root, "rm", "--quiet", "--cached", "x");
    },
    staged("x"),
    undefined,
  ],
  [
    "the new file over its deletion",
    (root) => {
      // The same double state as above, but now the disk side is picked, so the deletion in the
      // index must not win.
      git(root, "rm", "--quiet", "--cached", "x");
      writeFiles(root, { x: "again" });
    },
    onDisk("x"),
    "again",
  ],
  [
    "a file that git was told to take although it is ignored",
    (root) => {
      // Ignore rules count only for files that git doesn't track. x is already committed, so its
      // change remains one that can be picked.
      writeFiles(root, { ".git/info/exclude": "x", x: "ignored" });
    },
    onDisk("x"),
    "ignored",
  ],
  [
    "a change of the same length in the moment of the staging",
    (root) => {
      // "new" and "bad" are both three bytes long and are written almost at the same time. A
      // comparison by size and time alone could take the staged "new" for what is on the disk.
      writeFiles(root, { x: "new" });
      git(root, "add", "x");
      writeFiles(root, { x: "bad" });
    },
    onDisk("x"),
    "bad",
  ],
])("%s", async (_, change, item, left) => {
  const root = temporaryRepository({ x: "old", y: "y" });
  change(root);
  expect(await commit(root, item)).toMatchObject({ committed: true });
  expect(committedFiles(root).x).toBe(left);
});

test("after a commit git packs what has gathered in the repository", async () => {
  const root = temporaryRepository({ "a.txt": "a" });
  // Each turn packs only the objects that are still loose, so two turns leave two packs.
  for (const text of ["b", "c"]) {
    writeFiles(root, { "a.txt": text });
    commitAll(root, text);
    git(root, "repack", "-q");
  }
  // The tests' own settings switch this off.
  git(root, "config", "maintenance.auto", "true");
  // Two packs exceed a limit of one, which makes git's automatic maintenance join them after the
  // next commit.
  git(root, "config", "gc.autoPackLimit", "1");
  const packs = () => Number(/^packs: (\d+)/m.exec(git(root, "count-objects", "-v"))?.[1]);
  expect(packs()).toBe(2);
  writeFiles(root, { "a.txt": "d" });
  expect(await commit(root, onDisk("a.txt"))).toMatchObject({ committed: true });
  // Git goes on in the background.
  await vi.waitUntil(() => packs() === 1 && !existsSync(join(root, ".git/gc.pid")), 10_000);
});

test("a folder inside a worktree beside the repository commits to the worktree's own branch", async () => {
  const root = temporaryRepository({ "src/a": "1" });
  git(root, "worktree", "add", "--quiet", "../beside", "-b", "beside");
  const worktree = join(root, "../beside");
  writeFiles(worktree, { "src/a": "2" });
  // The call starts in the subfolder src, while the selected path still counts from the root of
  // the worktree.
  expect(await commit(join(worktree, "src"), onDisk("src/a"))).toMatchObject({
    committed: true,
    branch: "beside",
  });
  // Both worktrees share one repository, so this also shows that main did not move along with the
  // other branch.
  expect([committedFiles(worktree), committedFiles(root)]).toEqual([{ "src/a": "2" }, { "src/a": "1" }]);
  expect(status(worktree)).toBe("");
});

test("each file is shown in its own encoding, also where the text is cut", async () => {
  const root = temporaryRepository({ "old.txt": "", "new.txt": "", "1.js": "", "2.js": "" });
  // Writes one byte per character. Byte 0x80 is the euro sign in Windows-1252 but a control
  // character in strict Latin-1, so the line expected below tells the two readings apart.
  writeFileSync(join(root, "old.txt"), Buffer.from("Ol\xe1, Jo\xe3o: 5 \x80\n", "latin1"));
  // Each é takes two bytes in UTF-8. The leading x shifts all of them by one byte, so a cut at the
  // same byte offset falls between two letters in one file and inside a letter in the other.
  writeFiles(root, {
    "new.txt": "Olá, João: 5 €\n",
    "1.js": "é".repeat(200_000),
    "2.js": `x${"é".repeat(200_000)}`,
  });
  const { snapshot } = await readCommitScope(worktrees, root);
  const patchOf = async (...paths: string[]) =>
    (await previewCommitSelection(worktrees, root, snapshot, paths.map(onDisk))).patch;
  expect((await patchOf("old.txt", "new.txt")).match(/^\+Olá, João: 5 €$/gm)).toHaveLength(2);
  // One of them is cut within a letter.
  expect(await patchOf("1.js")).toMatch(/^\+é+.?$/m);
  // One more character may follow the last é, where the cut fell; a longer run of wrongly decoded
  // text would fail.
  expect(await patchOf("2.js")).toMatch(/^\+xé+.?$/m);
  commitAll(root, "second");
  expect(await repoFileAt(root, "HEAD", "old.txt")).toBe("Olá, João: 5 €\n");
});

test("what stands after a picture in a notebook is shown too", async () => {
  // Puts one line of 300,000 letters before the line of code, and the letter differs between the
  // versions. The patch therefore has two huge lines ahead of the change that matters.
  const notebook = (code: string, picture: string) =>
    ["{", picture.repeat(300_000), code, "}", ""].join("\n");
  const root = temporaryRepository({ "a.ipynb": notebook("x = 1", "A") });
  writeFiles(root, { "a.ipynb": notebook("x = 2", "B") });
  const { snapshot } = await readCommitScope(worktrees, root);
  const { patch, truncated } = await previewCommitSelection(worktrees, root, snapshot, [onDisk("a.ipynb")]);
  expect([patch.match(/^[+-]x = \d$/gm), truncated]).toEqual([["-x = 1", "+x = 2"], false]);
  // Long lines are shortened one by one: of the 300,000 letters 1,999 remain, followed by an
  // ellipsis. That leaves room for the code line, so the patch as a whole doesn't count as
  // truncated.
  expect(patch).toMatch(/^\+B{1999}…$/m);
});

test("a branch without a commit gets its first", async () => {
  const root = temporaryRepository();
  writeFiles(root, { a: "a", b: "b" });
  git(root, "add", "b");
  // Before the first commit there is no HEAD to compare with, which the scope reports as null
  // instead of failing.
  const { head, snapshot } = await readCommitScope(worktrees, root);
  expect(head).toBeNull();
  expect((await previewCommitSelection(worktrees, root, snapshot, [onDisk("a")])).patch).toContain("+a");
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true, branch: "main" });
  expect(committedFiles(root)).toEqual({ a: "a" });
  // b was staged but not picked, so it must still wait in the index after the branch has come into
  // being.
  expect(status(root)).toBe("A  b");
});

test("who has never told git their name reads how, and can commit after that", async () => {
  const root = temporaryRepository({ a: "1" });
  vi.stubEnv("GIT_CONFIG_GLOBAL", "/dev/null");
  onTestFinished(() => void vi.unstubAllEnvs());
  git(root, "config", "--remove-section", "user");
  // Keeps git from making up an identity from the login and host name. Without this the commit
  // could succeed on some machines.
  git(root, "config", "user.useConfigOnly", "true");
  writeFiles(root, { a: "2" });
  const refused = await commit(root, onDisk("a"));
  expect(refused).toMatchObject({
    committed: false,
    error: expect.stringMatching(/^Git doesn't know your name/),
  });
  git(root, "config", "user.name", "Ana");
  git(root, "config", "user.email", "ana@example.test");
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true });
});

test.each<[name: string, script: string, said: string]>([
  ["refuses", 'echo "too long" >&2; exit 3', "too long"],
  ["changes what is committed", "echo more >> a; git add a", "A hook changed the selected content."],
  [
    "leads to another branch",
    "git branch other; git symbolic-ref HEAD refs/heads/other",
    "review the selection",
  ],
  ["moves the branch", "git commit-tree HEAD^{tree} -p HEAD -m x | xargs git update-ref HEAD", ""],
])("a hook that %s costs the commit and nothing else", async (_, script, said) => {
  // b is staged but not selected, so the comparison of the index below also covers work that has
  // nothing to do with the commit.
  const root = temporaryRepository({ a: "1", b: "1" });
  writeFiles(root, { a: "2", b: "2" });
  git(root, "add", "b");
  hook(root, "pre-commit", script);
  // Compared byte for byte later on: even a hook that runs "git add" must leave the repository's
  // own index untouched when the commit is refused.
  const before = readFileSync(join(root, ".git/index"));
  const result = await commit(root, onDisk("a"));
  expect(result).toEqual({ committed: false, error: expect.stringContaining(said) });
  // Two of the hooks move HEAD or its branch themselves, but to commits with the same files, so
  // this holds in all four cases.
  expect(committedFiles(root)).toEqual({ a: "1", b: "1" });
  expect(readFileSync(join(root, ".git/index")).equals(before)).toBe(true);
  expectClean(root);
});

test("hooks run as in a commit by hand, from wherever they lie", async () => {
  vi.stubEnv("LC_ALL", "pt_BR.UTF-8");
  onTestFinished(() => void vi.unstubAllEnvs());
  const root = temporaryRepository({ a: "1" });
  const seen = join(temporaryFolder(), "seen");
  // The apostrophe and the blank break any shell command that doesn't quote the folder's name
  // properly.
  git(root, "config", "core.hooksPath", "it's hooks");
  for (const name of ["commit-msg", "reference-transaction", "post-commit"]) {
    // Records what a hook can see: the configured hooks folder, the files matching a pattern, and
    // the locale. '?' stands for any name of one character and finds "a"; if git handed its
    // literal-path setting down to the hook, it would find nothing.
    const found = `$(git -C "$PWD" config core.hooksPath) $(git ls-files '?') $LC_ALL$LC_CTYPE`;
    writeFiles(root, { [`it's hooks/${name}`]: `#!/bin/sh\necho "${name} ${found}" >> '${seen}'\n` });
    chmodSync(join(root, "it's hooks", name), 0o755);
  }
  // Isn't made executable, so git has to skip it. If it were run, its text would fail as a script.
  writeFiles(root, { "it's hooks/pre-commit": "not to be run" });
  commitAll(root, "hooks");
  // The commit by hand has just run the hooks. Removing their record starts a fresh one, and would
  // throw if they had written none.
  rmSync(seen);
  // Writes "done" only when the index already equals the new commit, so the index has to be up to
  // date before this hook starts. Its exit code can't undo the commit, which is why the result
  // below has both a commit and an error.
  writeFiles(root, {
    "it's hooks/post-commit": `#!/bin/sh
git diff --cached --quiet && echo $(git ls-files '?') $LC_ALL$LC_CTYPE > done
exit 1`,
  });
  writeFiles(root, { a: "2" });
  expect(await commit(root, onDisk("a"))).toMatchObject({
    committed: true,
    error: expect.stringContaining("post-commit hook failed"),
  });
  expect(readFileSync(join(root, "done"), "utf8")).toBe("a pt_BR.UTF-8\n");
  const calls = readFileSync(seen, "utf8").trim().split("\n");
  const found = "it's hooks a pt_BR.UTF-8";
  // Git calls the reference-transaction hook several times for one commit, so the calls are
  // compared as a set, without their number or order.
  expect(new Set(calls)).toEqual(new Set([`commit-msg ${found}`, `reference-transaction ${found}`]));
});

/** A folder on a drive of its own that lets no program start. Undefined for those who may not mount one. */
function driveWithoutPrograms(): string | undefined {
  const drive = temporaryFolder();
  // The status is also not 0 when there is no mount program at all, so such systems skip the test
  // as well.
  if (spawnSync("mount", ["-t", "tmpfs", "-o", "noexec", "none", drive]).status !== 0) return undefined;
  // A lazy unmount succeeds even if something still uses the drive at the end of the test.
  onTestFinished(() => void execFileSync("umount", ["--lazy", drive]));
  return drive;
}

test("hooks that lie elsewhere also run for a project on a drive that lets no program start", async ({
  skip,
}) => {
  const drive = driveWithoutPrograms() ?? skip("needs the right to mount a drive");
  const elsewhere = temporaryRepository();
  // Only the hook prints these words. Finding them in the error proves that it ran, although the
  // project's own drive refuses to start programs.
  hook(elsewhere, "pre-commit", "echo a secret >&2; exit 1");
  const root = join(drive, "app");
  git(drive, "init", "--quiet", root);
  git(root, "config", "core.hooksPath", join(elsewhere, ".git/hooks"));
  writeFiles(root, { a: "1" });
  expect(await commit(root, onDisk("a"))).toEqual({
    committed: false,
    error: expect.stringContaining("a secret"),
  });
  expectClean(root);
});

test("an older git runs the hooks too, and what they say is read without its colours", async () => {
  const programs = temporaryFolder();
  // Fails whenever the arguments contain the word "hook" or "--path-format", as a git that knows
  // neither would. The blanks around the arguments let the first and the last word match too.
  const unknown = `case " $* " in *" hook "* | *" --path-format"*) exit 1;; esac`;
  const git = join(programs, "git");
  // The original PATH has to return before the exec; otherwise "git" would lead back to this
  // script without end.
  writeFileSync(git, `#!/bin/sh\n${unknown}\nexport PATH='${process.env.PATH}'\nexec git "$@"\n`);
  chmodSync(git, 0o755);
  const root = temporaryRepository({ a: "1" });
  hook(root, "post-commit", "echo done > .git/seen");
  // Prints in red, and lets the commit pass only once .git/allowed exists. The same hook thus
  // serves the refused attempt and the successful one.
  hook(root, "commit-msg", "printf '\\033[31mno\\033[0m\\n'; [ -e .git/allowed ]");
  writeFiles(root, { a: "2" });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  expect((await commit(root, onDisk("a"))).error).toMatch(/\nno$/);
  writeFiles(root, { ".git/allowed": "" });
  expect(await commit(root, onDisk("a"))).toEqual({
    committed: true,
    branch: "main",
    sha: expect.any(String),
  });
  expect(readFileSync(join(root, ".git/seen"), "utf8")).toBe("done\n");
});

test("a file whose name is no text is not left out of a commit in silence", async () => {
  const root = temporaryRepository({ a: "1" });
  // This name really contains the replacement character U+FFFD. The next file has a byte that is
  // no UTF-8 and decodes to the same character, so the two must not be confused: the first can be
  // committed, the second can't.
  writeFiles(root, { a: "2", "own \uFFFD": "" });
  writeFileSync(Buffer.from(`${root}/caf\xe9`, "latin1"), "");
  const all = ["a", "own \uFFFD", "caf\uFFFD"].map(onDisk);
  expect(await commit(root, ...all)).toEqual({
    committed: false,
    error: expect.stringMatching(/not in UTF-8.*\ncaf/),
  });
  expect(await commit(root, ...all.slice(0, 2))).toMatchObject({ committed: true });
});

test("a file that the person may not read, as containers leave them, keeps no other from being committed", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2", "data/key": "" });
  chmodSync(join(root, "data/key"), 0);
  // Comes after the files are made and locked, because an administrator could read the file
  // despite its mode.
  becomeOrdinary(root);
  expect(await commit(root, onDisk("data/key"))).toEqual({
    committed: false,
    error: expect.stringContaining("data/key"),
  });
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true });
});

test("a file that another program has open on Windows keeps no other from being committed", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2", "prices.xlsx": "" });
  // Kept before the spy is set, so that the mock passes other files on to the real function and
  // not to itself.
  const { readFileSync: read } = fs;
  vi.spyOn(fs, "readFileSync").mockImplementation((file, ...options) => {
    if (String(file).endsWith(".xlsx")) throw Object.assign(new Error("locked"), { code: "EBUSY" });
    return read(file, ...options);
  });
  // Named imports of node:fs don't notice a changed property of the module until they are
  // synchronised. The same is needed again after the mock is removed.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true });
});

/** An administrator may read everything, and so may tests that one runs. */
function becomeOrdinary(root: string): void {
  // Windows has no getuid; the result is then undefined, and nothing changes there either.
  if (process.getuid?.() !== 0) return;
  vi.stubEnv("GIT_CONFIG_GLOBAL", "/dev/null");
  // Has to happen while the process still has its rights. The parent folder is included.
  execFileSync("chown", ["-R", "nobody", dirname(root)]);
  // Changes the effective user only. The real one stays the administrator, which is what allows
  // the way back to 0 afterwards.
  process.seteuid?.("nobody");
  onTestFinished(() => {
    process.seteuid?.(0);
    vi.unstubAllEnvs();
  });
}

test("a clone or a working copy inside the repository keeps nothing from being committed", async () => {
  const root = temporaryRepository({ a: "1" });
  git(root, "worktree", "add", "--quiet", "worktrees/b");
  git(root, "clone", "--quiet", ".", "clone");
  writeFiles(root, { a: "2" });
  // The array must match in length as well, so neither the worktree nor the clone may appear as a
  // change.
  expect((await readCommitScope(worktrees, root)).changes).toMatchObject([{ path: "a" }]);
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true });
});

test.each([
  ["a folder that became a file", { "docs/a.md": "a" }, { docs: "a file" }],
  ["a file that became a folder", { docs: "a file" }, { "docs/a.md": "a", "docs/b.md": "b" }],
])("%s is listed, and committed as such", async (_, before, after) => {
  const root = temporaryRepository({ ...before, other: "1" });
  rmSync(join(root, "docs"), { recursive: true });
  writeFiles(root, after);
  const { changes } = await readCommitScope(worktrees, root);
  const paths = changes.map(({ path }) => path);
  // The old and the new paths are both expected: for a folder that became a file these are
  // "docs/a.md" as a deletion and "docs" as an addition. They are committed together, since a tree
  // can't hold both.
  expect(paths.sort()).toEqual(Object.keys({ ...before, ...after }).sort());
  expect(await commit(root, ...paths.map(onDisk))).toMatchObject({ committed: true });
  expect(committedFiles(root)).toEqual({ ...after, other: "1" });
  expect(status(root)).toBe("");
});

test("a commit waits for its hooks; one that is stopped brings back what they have set aside", async () => {
  const root = temporaryRepository({ a: "1", b: "1" });
  writeFiles(root, { a: "2", b: "an hour of work" });
  // Moves b away and waits until it is interrupted; then it takes a second to bring b back.
  // Killing it at once would lose the work, so this needs the time that stopped hooks are given.
  hook(
    root,
    "pre-commit",
    "mv b aside; trap 'sleep 1; mv aside b; exit 1' INT; touch .git/begun; while :; do sleep 0.1; done",
  );
  const requests = commitRequests(worktrees, async () => "");
  const look = () => requests["app/git/inspect"]({ dir: root });
  const { snapshot, changes } = await look();
  const selected = { dir: root, snapshot, selection: [onDisk("a")], message: "m" };
  const asked = requests["app/git/commit"](selected);
  await vi.waitUntil(() => existsSync(join(root, ".git/begun")), { timeout: 10_000 });
  // b is missing from the disk at this moment, yet the answer still has the snapshot and changes
  // from before the commit.
  expect(await look()).toMatchObject({ isCommitting: true, snapshot, changes });
  const closing = new AbortController();
  // Waits for running commits until the signal is aborted, and only then stops them. The race
  // shows the waiting: after 100 ms the commit is still not interrupted.
  const finished = worktrees.finish(closing.signal);
  expect(await Promise.race([finished, pause(100, "waits")])).toBe("waits");
  closing.abort();
  expect(await asked).toEqual({ committed: false, error: expect.stringContaining("was stopped") });
  await finished;
  expect(readFileSync(join(root, "b"), "utf8")).toBe("an hour of work");
  expect(await look()).not.toHaveProperty("isCommitting");
  expectClean(root);

  // Has no trap, so the interrupt ends it at once. It leaves a new mark, because .git/begun still
  // exists from the first commit.
  hook(root, "pre-commit", "touch .git/again; sleep 60");
  const again = requests["app/git/commit"]({ ...selected, snapshot: (await look()).snapshot });
  await vi.waitUntil(() => existsSync(join(root, ".git/again")), { timeout: 10_000 });
  await requests["app/git/stop"]({ dir: root });
  expect(await again).toMatchObject({ committed: false });
});

test("the files that a request begins and ends with have what a commit's hooks had set aside", async () => {
  const root = temporaryRepository({ chosen: "old", other: "old" });
  // For about a second the disk shows "old" instead of "my words". The copies lie outside the
  // working tree, so they don't count as changes themselves.
  const setAside = "cp other ../mine; git checkout -- other; echo > ../aside";
  hook(root, "pre-commit", `${setAside}; sleep 1; cp ../mine other`);
  writeFiles(root, { chosen: "new", other: "my words" });
  const committed = commit(root, onDisk("chosen"));
  await expect.poll(() => existsSync(join(root, "../aside")), { timeout: 15_000 }).toBe(true);
  // Both are requested while the hook has the words set aside. They can only contain "my words" if
  // they wait until the hook has put them back.
  const snapshots = (["before work", "after work"] as const).map((moment) =>
    captureCheckpoint(root, "session", moment.slice(0, 5), moment),
  );
  for (const files of await Promise.all(snapshots)) {
    expect(git(root, "show", `${files?.commit}:other`)).toBe("my words");
  }
  expect(await committed).toMatchObject({ committed: true });
});

test("no request waits for the commit of a killed workbench whose process id this one has now", async () => {
  const root = temporaryRepository();
  // The process with this id is certainly alive, as it is the test itself. Whether the id exists
  // can therefore not decide alone if the commit is still under way.
  mkdirSync(join(root, `.git/commit-selection-${process.pid}-x`));
  const held = pause(5000, "held up");
  expect(await Promise.race([commitsEnded(join(root, ".git")), held])).toBe(true);
});

test("a commit under way that came with an unpacked project empties no other file, and holds nobody up", async () => {
  const root = temporaryRepository();
  // The parent process is alive and isn't this one, so the folder looks like the commit of another
  // workbench.
  const folder = join(root, `.git/commit-selection-${process.ppid}-x`);
  const words = join(temporaryFolder(), "words");
  writeFileSync(words, "mine");
  mkdirSync(folder);
  // Asking that commit to stop must not write through this link, or the file it points to would
  // lose its text.
  symlinkSync(words, join(folder, "stop"));
  await worktrees.stop(root).catch(() => {});
  expect(readFileSync(words, "utf8")).toBe("mine");
  // A time in the future must not make the folder count as a commit under way.
  utimesSync(folder, new Date(), new Date("2100-01-01"));
  expect(await Promise.race([commitsEnded(join(root, ".git")), pause(5000, "held up")])).toBe(true);
});

test("what a hook leaves running holds nobody up, and may go on talking", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2" });
  // The subshell keeps the hook's output open after the hook has ended. A commit that waited for
  // the end of that output would hang here, since .git/go is only written later. The mark
  // .git/alive follows the two echoes, so it appears only if writing to the output didn't end the
  // subshell.
  hook(root, "post-commit", "(until [ -e .git/go ]; do sleep 0.1; done; echo 1; echo 2; touch .git/alive) &");
  expect(await commit(root, onDisk("a"))).not.toHaveProperty("error");
  writeFiles(root, { ".git/go": "" });
  await vi.waitUntil(() => existsSync(join(root, ".git/alive")), { timeout: 10_000 });
});

test("a file that was written again is another one, whatever time it claims", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2" });
  const look = async () => (await readCommitScope(worktrees, root)).snapshot;
  const claim = () => utimesSync(join(root, "a"), 1e9, 1e9);
  claim();
  // A file's digest is only reused when its last change is not too recent.
  await pause(2600);
  const snapshot = await look();
  expect(await look()).toBe(snapshot);
  // Has the same length as before, and claim() restores the same modification time. What can't be
  // set back is the time of the inode's last change, so that still gives the new text away.
  writeFiles(root, { a: "3" });
  claim();
  expect(await look()).not.toBe(snapshot);
});

test("who has looked hears of a commit by hand", async () => {
  const moved = vi.fn();
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2" });
  const { repoRoot } = await readCommitScope(new Worktrees(moved), root);
  // Neither its own look nor that of another instance may count as a movement, which the pause
  // gives time to show.
  await readCommitScope(worktrees, root);
  await pause(700);
  expect(moved).not.toHaveBeenCalled();
  commitAll(root, "by hand");
  await vi.waitFor(() => expect(moved).toHaveBeenCalledWith(repoRoot), 10_000);
});

test("what changed since it was looked at is not committed", async () => {
  const root = temporaryRepository({ a: "1", b: "1" });
  writeFiles(root, { a: "2" });
  const { snapshot } = await readCommitScope(worktrees, root);
  const attempt = () => commitSelected(worktrees, root, snapshot, [onDisk("a")], "chosen");
  // b isn't part of the selection, yet its change makes the snapshot outdated and the commit is
  // refused.
  writeFiles(root, { b: "2" });
  expect(await attempt()).toEqual({
    committed: false,
    error: expect.stringContaining("review the selection"),
  });
  git(root, "checkout", "--quiet", "b");
  const lock = join(root, ".git/index.lock");
  // A lock that the commit hasn't taken itself leads to a refusal and has to survive it with its
  // content.
  writeFileSync(lock, "somebody else's");
  const { snapshot: now } = await readCommitScope(worktrees, root);
  expect(await commitSelected(worktrees, root, now, [onDisk("a")], "chosen")).toEqual({
    committed: false,
    error: expect.stringContaining("Another operation"),
  });
  expect(readFileSync(lock, "utf8")).toBe("somebody else's");
  expect(readdirSync(join(root, ".git")).filter((name) => name.startsWith("commit-"))).toEqual([]);
  // As when a terminal's prompt asks git for the state.
  setTimeout(() => rmSync(lock), 300);
  // The lock vanishes after 300 ms and the commit still succeeds, so it waits a while for the
  // index before giving up. The snapshot stays valid, since a lock changes no file.
  expect(await commitSelected(worktrees, root, now, [onDisk("a")], "chosen")).toMatchObject({
    committed: true,
  });
  expectClean(root);
});

test("why nothing can be committed, and what never can", async () => {
  const root = temporaryRepository({ a: "1" });
  git(root, "checkout", "--quiet", "--detach");
  expect(await readCommitScope(worktrees, root)).toMatchObject({
    branch: "",
    blockedReason: expect.stringMatching(/branch/),
  });
  git(root, "checkout", "--quiet", "-b", "other");
  writeFiles(root, { a: "2" });
  commitAll(root, "other");
  git(root, "checkout", "--quiet", "main");
  writeFiles(root, { a: "3" });
  commitAll(root, "main");
  // Both branches changed the same line of a, so the merge stops with a conflict and git reports
  // failure.
  expect(() => git(root, "merge", "other")).toThrow();
  const conflicted = await readCommitScope(worktrees, root);
  expect(conflicted.changes).toMatchObject([
    { path: "a", conflict: true, indexStatus: "U", worktreeStatus: "U" },
  ]);
  expect(conflicted.blockedReason).toMatch(/in progress/);
  expect(await commitSelected(worktrees, root, conflicted.snapshot, [onDisk("a")], "x")).toMatchObject({
    error: conflicted.blockedReason,
  });
  git(root, "merge", "--abort");
  writeFiles(root, { "kept/b": "b" });
  commitAll(root, "b");
  // kept/b can still be reached through the link, but its folder is no longer a real one. safePath
  // refuses that, and its error puts the path on a second line.
  renameSync(join(root, "kept"), join(root, "moved"));
  symlinkSync("moved", join(root, "kept"));
  await expect(readCommitScope(worktrees, root)).rejects.toThrow("crosses a symbolic link.\nkept/b");
  await expect(readCommitScope(worktrees, temporaryFolder())).rejects.toThrow("not a Git repository");
});

test("looking at changes runs nothing that the repository names", async () => {
  const root = temporaryRepository({ ".gitattributes": "* filter=mark", a: "1" });
  const mark = join(temporaryFolder(), "mark");
  // Git runs a clean filter when it reads a changed file into the repository. The mark shows
  // whether that happened: not while looking, but in the commit that was asked for.
  git(root, "config", "filter.mark.clean", `touch '${mark}'; cat`);
  writeFiles(root, { a: "2" });
  const { snapshot } = await readCommitScope(worktrees, root);
  await previewCommitSelection(worktrees, root, snapshot, [onDisk("a")]);
  expect(existsSync(mark)).toBe(false);
  expect(await commitSelected(worktrees, root, snapshot, [onDisk("a")], "chosen")).toMatchObject({
    committed: true,
  });
  expect(existsSync(mark)).toBe(true);
});

/** Commits "a" in a separate process, which runs `first` before. */
async function committingHost(root: string, first = ""): Promise<ChildProcess> {
  // Bundling makes a plain program that node can start outside the test runner. The snapshot is
  // taken here and written into it as text, so nothing may change in the repository before the
  // program commits.
  const program = join(temporaryFolder(), "program.mjs");
  const { snapshot } = await readCommitScope(worktrees, root);
  await build({
    stdin: {
      resolveDir: import.meta.dirname,
      contents: `import { commitSelected } from "./commit.ts";
import { Worktrees } from "./worktrees.ts";
${first}
await commitSelected(new Worktrees(), ${JSON.stringify(root)}, "${snapshot}", [{ path: "a", source: "workingTree" }], "chosen");`,
    },
    bundle: true,
    platform: "node",
    format: "esm",
    outfile: program,
  });
  return spawn(process.execPath, [program], { stdio: "inherit" });
}

test("a commit of a workbench that was closed is seen by the next one, which can stop it", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2" });
  hook(root, "pre-commit", "trap 'exit 1' INT; touch .git/begun; while :; do sleep 0.1; done");
  const host = await committingHost(root);
  await vi.waitUntil(() => existsSync(join(root, ".git/begun")), { timeout: 10_000 });
  expect(await readCommitScope(worktrees, root)).toMatchObject({ isCommitting: true });
  // This instance didn't start the commit, so it has to find and stop it by what the other process
  // left in the repository.
  await worktrees.stop(root);
  await once(host, "exit");
  expect(await readCommitScope(worktrees, root)).not.toHaveProperty("isCommitting");
  expect(committedFiles(root)).toEqual({ a: "1" });
  expectClean(root);
});

test.each([
  [
    "a killed host",
    `fs.writeFileSync = (file, ...rest) => {
  if (String(file).endsWith("/lock")) process.kill(process.pid, "SIGKILL");
  return writeFileSync(file, ...rest);
};`,
  ],
  [
    "a power failure, after which what was not flushed is empty,",
    `fs.writeFileSync = (file, text, options) => writeFileSync(file, options?.flush ? text : "", options);
fs.linkSync = (...files) => {
  linkSync(...files);
  process.kill(process.pid, "SIGKILL");
};`,
  ],
])("%s leaves no lock that was just taken", async (_name, strike) => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { a: "2" });
  // Keeps the real functions before replacing them, then synchronises the named imports, so that
  // the commit's own code meets the replaced ones.
  const host = await committingHost(
    root,
    `import fs from "node:fs";
import { syncBuiltinESMExports } from "node:module";
const { linkSync, writeFileSync } = fs;
${strike}
syncBuiltinESMExports();`,
  );
  // No exit code but a signal: the program was struck down on the way and didn't just finish or
  // fail earlier.
  expect(await once(host, "exit")).toEqual([null, "SIGKILL"]);
  expect(await commit(root, onDisk("a"))).toMatchObject({ committed: true });
  expectClean(root);
});

test.each([
  ["before", "pre-commit"],
  ["while", "reference-transaction"],
  ["after", "post-commit"],
])("a host that is killed %s the branch moves leaves a repository to go on with", async (moment, name) => {
  const root = temporaryRepository({ a: "1", b: "1" });
  writeFiles(root, { a: "2", b: "2" });
  git(root, "add", "b");
  const reached = join(temporaryFolder(), "reached");
  // Notes the id of the git process that started the hook, then becomes the sleep, so git hangs
  // exactly at this point of the commit.
  hook(root, name, `echo $PPID > '${reached}'; exec sleep 60`);
  const host = await committingHost(root);
  // The shell creates the file before it writes the id, so its existence alone isn't enough.
  await vi.waitUntil(() => existsSync(reached) && readFileSync(reached, "utf8") !== "", { timeout: 10_000 });
  // Git may get that far before the host has noted its number.
  const folder = readdirSync(join(root, ".git")).find((entry) => entry.startsWith("commit-selection-")) ?? "";
  await vi.waitUntil(() => readFileSync(join(root, ".git", folder, "git"), "utf8").trim() !== "");
  host.kill("SIGKILL");
  await once(host, "exit");
  // Git is still running its hook.
  if (moment === "before") {
    // The host is dead, but its git could still move the branch. Until that process has ended, no
    // other commit may start.
    expect(await commit(root, onDisk("a"))).toMatchObject({
      error: expect.stringContaining("Another operation"),
    });
  }
  // The minus sign before the id addresses the whole process group, so git and its sleeping hook
  // end together. ps pads the number with blanks, which tr removes.
  execFileSync("sh", ["-c", `kill -9 -$(ps -o pgid= $(cat '${reached}') | tr -d ' ')`]);
  // Reading the scope also settles what is left over; this is repeated until the lock of the index
  // is gone.
  await vi.waitUntil(async () => {
    await readCommitScope(worktrees, root);
    return !existsSync(join(root, ".git/index.lock"));
  });
  expect(committedFiles(root).a).toBe(moment === "after" ? "2" : "1");
  // The output arrives without outer blanks, so "M a" in the first line stands for " M a", an
  // unstaged change. After the move a is committed, and only b remains staged.
  expect(status(root)).toBe(moment === "after" ? "M  b" : "M a\nM  b");
  expectClean(root);
});

test.each([
  ["what a killed host left", () => spawnSync("true").pid],
  [
    "what a restart of the machine cut off, also when another process now has the host's id,",
    () => process.ppid,
  ],
])("%s is settled before anybody looks at the changes", async (_name, owner) => {
  const root = temporaryRepository({ a: "1" });
  const lock = join(root, ".git/index.lock");
  const folder = join(root, `.git/commit-selection-${owner()}-x`);
  writeFileSync(lock, "");
  mkdirSync(folder);
  // The folder notes the identity of the index lock. That is how the lock can be told from one
  // that belongs to another program and has to stay.
  writeFileSync(join(folder, "lock"), fileIdentity(lock) ?? "");
  utimesSync(folder, new Date(), new Date(Date.now() - 120_000));
  // With the folder two minutes old and the machine up for one, the commit must date from before
  // the restart. The parent's id belongs to a live process, so only this comparison settles the
  // second case.
  vi.spyOn(os, "uptime").mockReturnValue(60);
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  // The first folder is no repository and must not keep the second from being settled.
  await worktrees.settle([temporaryFolder(), root]);
  expectClean(root);
});

test("what a killed host left is settled also where branches are no files", async () => {
  const gitDir = temporaryFolder();
  mkdirSync(join(gitDir, `commit-selection-${spawnSync("true").pid}-x`));
  // With reftable storage HEAD is only a placeholder and refs/heads is a file, so code that
  // expects a folder of branches there would fail. The lock to be removed lies beside the list of
  // tables.
  const kept = { HEAD: "ref: refs/heads/.invalid\n", "refs/heads": "", "reftable/tables.list": "" };
  writeFiles(gitDir, { ...kept, "reftable/tables.list.lock": "" });
  await settleLeftovers(gitDir);
  expect(readdirSync(gitDir).sort()).toEqual(["HEAD", "refs", "reftable"]);
  expect(readdirSync(join(gitDir, "reftable"))).toEqual(["tables.list"]);
});

test("a branch that is only behind has nothing to push", async () => {
  const root = temporaryRepository({ a: "1" });
  git(root, "switch", "--quiet", "--create", "mine", "--track", "main");
  const isPublished = async () => (await readCommitScope(worktrees, root)).isPublished;
  // Puts a commit on top of main without checking it out, which leaves "mine" one behind the
  // branch it tracks.
  git(
    root,
    "branch",
    "--force",
    "main",
    git(root, "commit-tree", "HEAD^{tree}", "-p", "HEAD", "-m", "theirs"),
  );
  expect(await isPublished()).toBe(true);
  // Now each branch has a commit that the other lacks. One commit of its own is enough to make the
  // branch unpublished.
  git(root, "commit", "--quiet", "--allow-empty", "--message", "mine");
  expect(await isPublished()).toBe(false);
});

test("a commit is published only when nothing is wrong with it", async () => {
  const remote = temporaryFolder();
  git(remote, "init", "--quiet", "--bare", "--initial-branch=main");
  const root = temporaryRepository({ a: "1" });
  git(root, "remote", "add", "origin", remote);
  // Stands in for the model: its answer shows that the model's name and the patch of the selection
  // arrive. Only the text "2" gives "m: true".
  const requests = commitRequests(worktrees, async ({ patch }, model) => `${model}: ${patch.includes("+2")}`);
  const ask = async (text: string, push: boolean) => {
    writeFiles(root, { a: text });
    const { snapshot } = await requests["app/git/inspect"]({ dir: root });
    const selected = { dir: root, snapshot, selection: [onDisk("a")] };
    expect(await requests["app/git/generateMessage"]({ ...selected, model: "m" })).toEqual({
      message: `m: ${text === "2"}`,
    });
    return requests["app/git/commit"]({ ...selected, message: text, push });
  };
  const published = await ask("2", true);
  expect(published).toMatchObject({ committed: true, pushed: true });
  expect(git(remote, "rev-parse", "main")).toBe(published.sha);
  const kept = await ask("3", false);
  // The commit is made, but with an error from the hook. That is enough to hold back the push that
  // was asked for.
  hook(root, "post-commit", "exit 1");
  expect(await ask("4", true)).not.toHaveProperty("pushed");
  const push = (sha: unknown) => requests["app/git/push"]({ dir: root, branch: "main", sha });
  // HEAD has moved on to the commit with "4", so the sha of "3" no longer names what would be
  // pushed. The current sha is accepted next.
  expect(await push(kept.sha)).toMatchObject({ ok: false, error: expect.stringContaining("changed") });
  expect(await push(git(root, "rev-parse", "HEAD"))).toEqual({ ok: true });
  // Bad parameters throw at once instead of giving a rejected promise, hence the plain functions
  // around the calls.
  expect(() => push("ABC")).toThrow("Invalid commit parameters.");
  expect(() => requests["app/git/preview"]({ dir: "relative" })).toThrow("Invalid commit parameters.");
});
