/*
 * Exercises snapshots and undo against real git repositories in temporary folders. Typically a
 * repository is set up, `undo` runs a callback that stands for the work of a turn, and then the
 * plan, the outcome and the files on disk are compared with what was there before. Where a case
 * needs finer control, the capture, plan and restore steps are called directly, with a hand-made
 * state or made-up times of work between them. Failures of git come from shell scripts placed
 * first in PATH, which hand other calls to the real git. Environment, clock and module mocks are
 * shared by the process, so a test has to undo its own before the next one relies on them.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  chmodSync,
  chownSync,
  closeSync,
  existsSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import fs from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { basename, delimiter, dirname, join } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import { setLogSink } from "../../diagnostics/log.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { commitAll, git, limitThatRunsOut, temporaryRepository, writeFiles } from "../git.fixture.ts";
import { repositoryFolders } from "../repository.ts";
import { captureCheckpoint, dropCheckpoints, prepareCheckpoint } from "./checkpoint-capture.ts";
import { applyRestore } from "./checkpoint-restore.ts";
import { changedBetween, presentTree } from "./compare-snapshots.ts";
import { MAX_NEW_BYTES, SMALL_BYTES } from "./new-files.ts";
import { MAX_COPIED_BYTES } from "./own-bytes.ts";
import { planRestore } from "./restore-plan.ts";
import { read, undo } from "./undone-turn.fixture.ts";
import { CAPTURE_TIMEOUT_MS, commitWorkingTree, type Purpose } from "./working-tree.ts";

// The write of a loose object meets a folder that has just vanished, as when git removes empty
// object folders. The capture has to notice the failed write, make the folder again and repeat it.
test("a snapshot is stored even if git tidies up at that moment, and removes the empty folder for it", async () => {
  const root = temporaryRepository({ a: "1" });
  git(root, "gc", "--quiet");
  // The real function has to be taken before the spy replaces it, or the mock would call itself
  // without end.
  const { writeFile } = fs;
  let removed = 0;
  vi.spyOn(fs, "writeFile").mockImplementation((file, ...rest) => {
    // The counter goes up with each write of a temporary object, not with each removal. Only the
    // first such write loses its folder, and `rmdirSync` works since the folder is still empty
    // then. The real write that follows fails with a missing folder.
    if (String(file).includes("tmp_obj_") && removed++ === 0) rmdirSync(dirname(String(file)));
    return writeFile(file, ...rest);
  });
  // Modules that import `writeFile` by name hold a binding that a spy on the default export
  // doesn't reach. This call copies the spy into those bindings, and the clean-up needs it again
  // after the restore, or the mock would stay in use there.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
  const captured = await captureCheckpoint(root, "s", "0");
  expect(git(root, "show", `${captured?.commit}:a`)).toBe("1");
  // Two writes mean that the first one failed and exactly one more was needed. With 1 the folder
  // was never missed, and with more the whole object store was being retried.
  expect(removed).toBe(2);
});

test("undo brings back every kind of file and leaves the index alone", async () => {
  // These names break code that passes paths to git carelessly: blanks at either end are lost by
  // trimming, `:x`, `*` and `[a]` are pathspec syntax, `-f` looks like an option, and quotes,
  // tabs, backslashes, line breaks and non-ASCII letters are quoted in output that is not
  // separated by NUL.
  const odd = ["notes ", " lead", ":x", "*", "[a]", 'qu"ote', "tab\tbed", "back\\slash", "não", "-f", "a\nb"];
  const root = temporaryRepository({
    "src/moved.txt": "moved\n",
    "src/edited.txt": "one\n",
    "src/deleted.txt": "deleted\n",
    ...Object.fromEntries(odd.map((name) => [name, `tracked ${name}`])),
  });
  writeFiles(root, { untracked: "mine", "src/edited.txt": "my edit\n" });
  // The edit is staged, so index, HEAD and the later working tree differ from each other. The
  // status taken now is the reference that shows afterwards whether the undo has touched the
  // index.
  git(root, "add", "src/edited.txt");
  const status = git(root, "status", "--porcelain");

  // Renaming the folder makes its three files disappear from `src` and appear in `lib`, where one
  // is then edited and another deleted. The undo therefore has to restore by the old names and
  // delete by the new ones.
  const { plan, outcome, before } = await undo(root, () => {
    renameSync(join(root, "src"), join(root, "lib"));
    writeFiles(root, { "lib/edited.txt": "its edit\n", untracked: "its", new: "", ":new": "", "new\t": "" });
    rmSync(join(root, "lib/deleted.txt"));
    for (const name of odd) renameSync(join(root, name), join(root, `${name}.moved`));
  });

  expect(outcome).toEqual({ failed: [] });
  // Both sides are sorted, since the test makes no demand on the order of the plan.
  // `src/edited.txt` comes back with the person's staged edit, not with the text of the last
  // commit.
  expect(plan.restored.sort()).toEqual(
    ["src/moved.txt", "src/edited.txt", "src/deleted.txt", "untracked", ...odd].sort(),
  );
  for (const name of odd) expect(read(root, name)).toBe(`tracked ${name}`);
  expect(read(root, "src/edited.txt")).toBe("my edit\n");
  expect(read(root, "untracked")).toBe("mine");
  // An equal status proves two things at once: the staged edit is still staged, and none of the
  // new files is left, since `lib`, `:new` or a `.moved` file would show up as untracked.
  expect(git(root, "status", "--porcelain")).toBe(status);
  // Snapshots are commits too, but they hang from refs of their own, so the branch still has its
  // single commit.
  expect(git(root, "log", "--oneline", "main").split("\n")).toHaveLength(1);
  // Undone once, there is nothing left to undo, untracked files included.
  const again = await planRestore(before, [...plan.restored, ...plan.deleted]);
  expect([again.restored, again.deleted]).toEqual([[], []]);
});

test.runIf(process.platform === "linux")("what an undo removes or replaces lies in the trash", async () => {
  const data = temporaryFolder();
  // The trash follows XDG_DATA_HOME, so the test gets an empty one of its own and can expect
  // exactly one entry in it.
  vi.stubEnv("XDG_DATA_HOME", data);
  const root = temporaryRepository({ "src/edited.txt": "old\n", "src/deleted.txt": "deleted\n", folder: "" });
  const { outcome } = await undo(root, () => {
    for (const name of ["folder", "src/deleted.txt"]) rmSync(join(root, name));
    // `folder` was a file before and is a folder now. The undo must clear the folder away, into
    // the trash, before the file can have its place back.
    writeFiles(root, { "src/edited.txt": "mine\n", "folder/run.sh": "mine too\n" });
    chmodSync(join(root, "folder/run.sh"), 0o750);
    symlinkSync("nowhere", join(root, "link"));
  });
  vi.unstubAllEnvs();
  expect(outcome).toEqual({ failed: [] });
  // One undo makes one entry, whatever the number of files, so `others` has to be empty. The
  // person can then put back or delete the whole undo together.
  const [name = "", ...others] = readdirSync(join(data, "Trash/files"));
  expect([name, others]).toEqual([expect.stringContaining(`${basename(root)}, desfeito `), []]);
  const kept = join(data, "Trash/files", name);
  const all = readdirSync(kept, { recursive: true });
  // `src/deleted.txt` is missing from the list because the work had already deleted it: nothing
  // stood in its place when the undo brought it back, so there was nothing to keep.
  expect(all.sort()).toEqual(["folder", "folder/run.sh", "link", "src", "src/edited.txt"]);
  expect([read(kept, "src/edited.txt"), read(kept, "folder/run.sh")]).toEqual(["mine\n", "mine too\n"]);
  expect(lstatSync(join(kept, "folder/run.sh")).mode & 0o777).toBe(0o750);
  // Paths in a `.trashinfo` file are percent-encoded, hence the decoding. The entry claims to come
  // from beside the repository, so restoring it from the desktop puts a folder next to the project
  // and overwrites nothing in it.
  const info = decodeURIComponent(read(data, `Trash/info/${name}.trashinfo`));
  expect(info).toContain(`[Trash Info]\nPath=${join(dirname(root), name)}\n`);
});

test("an undo works where there is no trash", async () => {
  const home = temporaryFolder();
  writeFiles(home, { data: "not a folder" });
  // The data folder would lie at the path of an ordinary file, so no trash can be made. The undo
  // then goes on without one: `a` is replaced and `b` deleted, and neither counts as failed.
  vi.stubEnv("XDG_DATA_HOME", join(home, "data"));
  const root = temporaryRepository({ a: "1" });
  const { outcome } = await undo(root, () => writeFiles(root, { a: "2", b: "2" }));
  vi.unstubAllEnvs();
  expect([outcome, read(root, "a"), existsSync(join(root, "b"))]).toEqual([{ failed: [] }, "1", false]);
});

test.runIf(process.platform === "linux")("what can't be put into the trash stays where it is", async () => {
  const data = temporaryFolder();
  // Here a trash exists but can't take entries, because a file blocks its `info` folder. In
  // contrast to a missing trash, this makes both changes fail: the work's versions stay and are
  // reported, rather than being lost without a copy.
  writeFiles(data, { "Trash/info": "not a folder" });
  vi.stubEnv("XDG_DATA_HOME", data);
  const root = temporaryRepository({ a: "1" });
  const { outcome } = await undo(root, () => writeFiles(root, { a: "2", b: "2" }));
  vi.unstubAllEnvs();
  expect([outcome, read(root, "a"), read(root, "b")]).toEqual([{ failed: ["a", "b"] }, "2", "2"]);
});

// Files that were ignored before the turn are in no snapshot. When the turn drops the rule they
// look new, and deleting them would cost the person their only copy.
test("undo touches nothing that git ignores, by the rules from before the turn too", async () => {
  const root = temporaryRepository({ ".gitignore": '*.env\n"q".log\n', a: "1" });
  writeFiles(root, { "secret.env": "key", "untouched.env": "key", '"q".log': "log" });
  // The pause puts the times of these files clearly before the turn. `untouched.env` loses its
  // rule as well, yet it is not reported, as the turn hasn't written it.
  await delay(10);
  const { plan: undone } = await undo(root, () => {
    writeFiles(root, { ".gitignore": '"q".log\n', "secret.env": "key!", '"q".log': "more", a: "2" });
    // Adding by force makes an ignored file known to git, which is a second way for it to show up
    // in the later snapshot without having been in the earlier one.
    git(root, "add", "--force", '"q".log');
  });
  expect([undone.deleted, undone.leftOut]).toEqual([[], ['"q".log', "secret.env"]]);
  expect([read(root, "secret.env"), read(root, '"q".log'), read(root, "a")]).toEqual(["key!", "more", "1"]);
  // A snapshot taken now does contain both files: `*.env` is no longer ignored, and `"q".log` is
  // in the index. They equal what it holds, so the plan calls them unchanged instead of left out.
  const checkpoint = await captureCheckpoint(root, "session", "2");
  const plan = await planRestore(checkpoint ?? expect.fail(), ["secret.env", '"q".log']);
  expect(plan).toMatchObject({ restored: [], deleted: [], unchanged: ["secret.env", '"q".log'] });
});

test("a file that only the git folder's own rules ignored is not taken for a new one", async () => {
  const root = temporaryRepository({ ".gitignore": "*.log\n" });
  // The rules in `.git/info/exclude` are not part of the working tree, so comparing the
  // `.gitignore` files of two snapshots can't reveal that they have changed. `notes` must still be
  // told apart from `new`, which really is new.
  writeFiles(root, { ".git/info/exclude": "# Mine\nnotes\n", notes: "1" });
  const { plan } = await undo(root, () =>
    writeFiles(root, { ".git/info/exclude": "", notes: "2", new: "1" }),
  );
  expect(plan).toMatchObject({ deleted: ["new"], leftOut: ["notes"] });
});

test.skipIf(process.platform === "win32")("a git that is killed in the middle costs no file", async () => {
  const root = temporaryRepository({ a: "mine" });
  const programs = temporaryFolder();
  // The first `checkout-index` kills itself, leaving a marker so that the repeated call gets
  // through to git. PATH is filled in before it is stubbed below, so `exec git` finds the real
  // program and not this script again.
  const script = `#!/bin/sh
case "$*" in *" checkout-index "*)
  if [ ! -e '${programs}/killed' ]; then touch '${programs}/killed'; kill -9 $$; fi
esac
PATH='${process.env.PATH}' exec git "$@"
`;
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  const { outcome } = await undo(root, () => writeFiles(root, { a: "its" }));
  vi.unstubAllEnvs();
  expect(existsSync(join(programs, "killed"))).toBe(true);
  // A killed git prints no reason, and `write` takes that silence as a sign to run the same
  // command once more. That is why the file is back and nothing is reported.
  expect([outcome.failed, read(root, "a")]).toEqual([[], "mine"]);
});

test("files, folders and links that took each other's place", async () => {
  const root = temporaryRepository({
    ".gitignore": "*.log\n",
    file: "file",
    kept: "kept",
    "folder/x": "x",
    "linked/y": "y",
  });
  // Restoring can't go path by path here. `file` can return only after `file/deep/new` is deleted
  // and the empty folders under it are removed, while `folder/x` needs the file called `folder`
  // out of its way.
  const { outcome } = await undo(root, () => {
    for (const path of ["file", "kept", "folder"]) rmSync(join(root, path), { recursive: true });
    writeFiles(root, {
      "file/deep/new": "",
      "kept/new": "",
      "kept/precious.log": "log",
      folder: "now a file",
    });
    // Written through the link, `linked/y` would land in `elsewhere`. The link itself has to give
    // way to a real folder first.
    renameSync(join(root, "linked"), join(root, "elsewhere"));
    symlinkSync("elsewhere", join(root, "linked"));
  });
  expect([read(root, "file"), read(root, "folder/x"), read(root, "linked/y")]).toEqual(["file", "x", "y"]);
  expect(lstatSync(join(root, "linked")).isDirectory()).toBe(true);
  expect(existsSync(join(root, "elsewhere"))).toBe(false);
  // The ignored file keeps its folder, and the file that was there before is reported.
  expect(read(root, "kept/precious.log")).toBe("log");
  // `kept/new` is deleted, but the ignored log is in no plan, so the folder can't be removed.
  // `applyRestore` finds it still standing where the file `kept` belongs, counts the path as
  // blocked and reports it.
  expect(outcome.failed).toEqual(["kept"]);
});

test("the folders that the work has made or renamed go with their files, and an empty one from before stays", async () => {
  const root = temporaryRepository({ a: "a", "docs/in/b": "b", ".gitignore": "*.log\n" });
  mkdirSync(join(root, "uploads"));
  // Git trees hold no empty folders, so the tree of the snapshot can't tell that `uploads` was
  // there. The pause puts its creation clearly before the turn, which sets it apart from the
  // folders that the work makes.
  await delay(50);
  await undo(root, () => {
    renameSync(join(root, "docs"), join(root, "texts"));
    writeFiles(root, {
      "texts/in/b": "changed",
      "site/img/logo": "",
      "site/new": "",
      "uploads/new": "",
      "log/x.log": "",
      "log/y": "",
    });
  });
  // `texts` and `site` go once their files are gone, and `docs` returns with its file. `log` stays
  // because of the ignored `x.log`, and `uploads` stays empty as it was.
  expect(readdirSync(root).sort()).toEqual([".git", ".gitignore", "a", "docs", "log", "uploads"]);
});

test.skipIf(process.platform === "win32")(
  "a private file comes back as one, and a team's stays theirs to write",
  async () => {
    const root = temporaryRepository({ tracked: "1", team: "1", shared: "1" });
    writeFiles(root, { key: "1", gone: "1", notes: "1" });
    // `gone` is deleted during the turn, so no standing file can tell its mode when it comes back.
    // That it was private must have been noted with the snapshot; git itself records only whether
    // a file is executable.
    for (const name of ["tracked", "key", "gone"]) chmodSync(join(root, name), 0o600);
    chmodSync(join(root, "team"), 0o640);
    chmodSync(join(root, "shared"), 0o664);
    // Twice, since the second snapshot reuses what is kept of the first.
    for (let times = 0; times < 2; times++) {
      const { outcome } = await undo(root, () => {
        for (const name of ["gone", "notes"]) rmSync(join(root, name));
        writeFiles(root, { key: "2", tracked: "2", team: "2", shared: "2" });
      });
      expect(outcome.failed).toEqual([]);
      const names = ["tracked", "key", "gone", "team", "shared", "notes"];
      const modes = names.map((name) => lstatSync(join(root, name)).mode & 0o077);
      // For `team`, git writes 0644 and the standing file has 0640. The readers' mask is 0640 plus
      // its read bits shifted by two, 0110, which gives 0750, and 0644 & 0750 is 0640. For
      // `shared` the group's write bit is added first: 0664 & 0775 stays 0664. `notes` is absent
      // and not private, so it keeps the usual 0644, given a umask of 022.
      expect(modes).toEqual([0, 0, 0, 0o040, 0o064, 0o044]);
    }
  },
);

// A restored file is a new one put in the old one's place, so owner and group have to be carried
// over from the file that stands there. Only an administrator can give a file to somebody else, so
// the test needs root.
test.runIf(process.getuid?.() === 0)("a file still belongs to the service that reads it", async () => {
  const root = temporaryRepository({ key: "1" });
  chmodSync(join(root, "key"), 0o640);
  chownSync(join(root, "key"), 33, 42);
  await undo(root, () => writeFiles(root, { key: "2" }));
  const { uid, gid, mode } = lstatSync(join(root, "key"));
  expect([read(root, "key"), uid, gid, mode & 0o777]).toEqual(["1", 33, 42, 0o640]);
});

test("new links go, wherever they lead", async () => {
  const root = temporaryRepository({ "folder/x": "x", a: "1" });
  const { plan } = await undo(root, () => {
    // The three targets catch different mistakes: following `to-folder` would reach tracked files,
    // `to-nowhere` doesn't exist for a check that follows links, and `to-a` looks like an ordinary
    // file. The links themselves have to be judged and removed.
    for (const target of ["folder", "nowhere", "a"]) symlinkSync(target, join(root, `to-${target}`));
  });
  expect(plan.deleted).toEqual(["to-a", "to-folder", "to-nowhere"]);
  expect(git(root, "status", "--porcelain")).toBe("");
  expect(read(root, "folder/x")).toBe("x");
});

test("links that took the place of a file and a folder are replaced, and where they led stays as it is", async () => {
  const outside = temporaryFolder();
  writeFiles(outside, { target: "outside" });
  // Seen through the link, `data/a` is a folder that belongs to somebody else. A restore that
  // followed the link would find a folder in the file's way and might clear it, or would write `b`
  // beside it.
  mkdirSync(join(outside, "a"));
  const root = temporaryRepository({ config: "mine", "data/a": "mine", "data/b": "mine" });
  const { outcome } = await undo(root, () => {
    for (const name of ["config", "data"]) rmSync(join(root, name), { recursive: true });
    symlinkSync(join(outside, "target"), join(root, "config"));
    symlinkSync(outside, join(root, "data"));
  });
  expect(outcome.failed).toEqual([]);
  expect(["config", "data/a", "data/b"].map((name) => read(root, name))).toEqual(["mine", "mine", "mine"]);
  // Nothing was added, removed or overwritten behind the links. If `config` had been written
  // through its link, `target` would now read `mine`.
  expect(readdirSync(outside).sort()).toEqual(["a", "target"]);
  expect(read(outside, "target")).toBe("outside");
  expect(lstatSync(join(root, "config")).isSymbolicLink()).toBe(false);
});

// For the outer repository an inner one is a single entry that names a commit, so its files are in
// no snapshot of the project. An undo can neither restore them nor treat them as the turn's.
test("a repository inside the repository keeps its history and its files", async () => {
  const root = temporaryRepository({ a: "1" });
  for (const inner of [join(root, "library"), join(root, "merged")]) {
    mkdirSync(inner);
    git(inner, "init", "--quiet", "--initial-branch=main");
    git(inner, "config", "user.name", "Ana");
    git(inner, "config", "user.email", "ana@example.test");
    writeFiles(inner, { file: "1" });
    commitAll(inner, "first");
  }
  const { plan } = await undo(root, () => {
    writeFiles(root, { "library/file": "2" });
    commitAll(join(root, "library"), "second");
    // This leaves the folder of refs empty, and without one git does not recognise the repository.
    git(join(root, "library"), "gc", "--quiet");
    // Without its git folder, `merged` turns into ordinary files of the project. They look new in
    // the later snapshot although they were there before, so deleting them would be wrong.
    rmSync(join(root, "merged/.git"), { recursive: true });
  });
  expect(plan).toMatchObject({ restored: [], deleted: [] });
  expect(git(join(root, "library"), "log", "--format=%s")).toBe("second\nfirst");
  expect(read(root, "merged/file")).toBe("1");
});

// `git add` stops at an inner repository without a commit. The capture has to leave that folder
// out and still take the rest, and its changed file then stays as the turn left it, without
// counting as a failure.
test("a repository inside that has no commit yet does not cost the project its way back", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { "begun/b": "theirs" });
  git(join(root, "begun"), "init", "-q");
  const { outcome } = await undo(root, () => writeFiles(root, { a: "2", "begun/b": "changed" }));
  expect(outcome).toEqual({ failed: [] });
  expect([read(root, "a"), read(root, "begun/b")]).toEqual(["1", "changed"]);
});

test("files of a repository without commits are not taken for new ones once its git folder is gone", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { "begun/b": "theirs", "other/c": "theirs" });
  for (const inner of ["begun", "other"]) git(join(root, inner), "init", "-q");
  await captureCheckpoint(root, "session", "0");
  const { plan } = await undo(root, () => {
    // From here on `begun/b` is visible to git, while the snapshot from before has nothing but the
    // knowledge that it left `begun/` out. The plan reports the folder and doesn't delete the
    // file.
    rmSync(join(root, "begun/.git"), { recursive: true });
    writeFiles(root, { "begun/b": "theirs, and more", a: "2" });
  });
  // `other/` has been left out as well, but nothing happened in it, so it isn't mentioned.
  expect(plan).toMatchObject({ restored: ["a"], deleted: [], leftOut: ["begun/"] });
  expect(read(root, "begun/b")).toBe("theirs, and more");
  // From now on they are the project's own.
  expect((await undo(root, () => writeFiles(root, { "begun/b": "a slip" }))).plan.restored).toEqual([
    "begun/b",
  ]);
});

test("a sparse checkout, and one that minds its line endings, have checkpoints too", async () => {
  const root = temporaryRepository({ "in/a": "1\n", "out/b": "1\n" });
  // `out` lies outside of the sparse checkout, where `git add` refuses files unless it gets
  // `--sparse`. `out/b` isn't on disk either before or after the turn, and the plan must not take
  // it for deleted.
  git(root, "sparse-checkout", "set", "in");
  git(root, "config", "core.autocrlf", "true");
  // With both settings `git add` refuses a file whose line ends would not survive a round trip,
  // such as these with a bare line feed. A snapshot has to take the bytes all the same.
  git(root, "config", "core.safecrlf", "true");
  const { plan } = await undo(root, () => writeFiles(root, { "in/a": "2\n", "out/new": "2\n" }));
  expect(plan).toMatchObject({ restored: ["in/a"], deleted: ["out/new"] });
});

test("a file renamed only in its case gets its name back in a project that was copied from a Mac", async () => {
  const root = temporaryRepository({ "button.tsx": "one\n" });
  // The setting travels with a copied project, though the file system may tell cases apart. Git
  // then takes `button.tsx` and `Button.tsx` for one file, while both names can exist on disk.
  git(root, "config", "core.ignoreCase", "true");
  const rename = () => {
    renameSync(join(root, "button.tsx"), join(root, "Button.tsx"));
    writeFiles(root, { "Button.tsx": "two\n" });
  };
  expect((await undo(root, rename)).outcome).toEqual({ failed: [] });
  expect(readdirSync(root)).toEqual([".git", "button.tsx"]);
  // This rename happens outside of a turn, so it is the person's own: the index still says
  // `button.tsx`, and the snapshot has to hold the new name with `two`. Undoing the next turn must
  // return to that and not to the old name.
  rename();
  await undo(root, () => writeFiles(root, { "Button.tsx": "three\n" }));
  expect(read(root, "Button.tsx")).toBe("two\n");
});

test.skipIf(process.platform === "win32")(
  "in a project that was copied from Windows links come back as links, and what stands for one as a text",
  async () => {
    const root = temporaryRepository({ a: "1\n" });
    symlinkSync("a", join(root, "was-link"));
    commitAll(root, "link");
    // With this setting git writes a link as a small text file holding the target. `was-link` is
    // turned into such a text, while `link` is a real link that git hasn't been told of, and each
    // has to return as what it was on disk.
    git(root, "config", "core.symlinks", "false");
    rmSync(join(root, "was-link"));
    writeFiles(root, { "was-link": "a" });
    symlinkSync("a", join(root, "link"));
    await undo(root, () => {
      for (const name of ["link", "was-link"]) rmSync(join(root, name));
    });
    expect(["link", "was-link"].map((name) => lstatSync(join(root, name)).isSymbolicLink())).toEqual([
      true,
      false,
    ]);
  },
);

// An index entry is trusted while size and time match the file, except when the file is not older
// than the index itself; then git compares the content. The test makes everything match, so that
// this exception alone reveals the change.
test("a change right after the index was written, of the same size, is in the checkpoint", async () => {
  const root = temporaryRepository({ a: "old" });
  git(root, "config", "core.checkStat", "minimal");
  const moment = new Date(Date.now() - 60_000);
  utimesSync(join(root, "a"), moment, moment);
  git(root, "update-index", "--refresh");
  writeFileSync(join(root, "a"), "new");
  utimesSync(join(root, "a"), moment, moment);
  // The index gets the same time as the file, which makes the entry doubtful. If a snapshot worked
  // on a copy of the index with a later time, the entry would look settled and `old` would be
  // stored.
  utimesSync(join(root, ".git/index"), moment, moment);
  const checkpoint = await captureCheckpoint(root, "session", "1");
  expect(git(root, "show", `${checkpoint?.commit}:a`)).toBe("new");
});

test("a path that git refuses to judge does not keep the others from coming back", async () => {
  const root = temporaryRepository({ a: "1", "lib/mine": "mine", "lib/x": "x" });
  const sub = join(root, "sub");
  // Git refuses to clone a submodule from a local path by default, so the protocol is allowed for
  // this one command.
  git(
    root,
    "-c",
    "protocol.file.allow=always",
    "submodule",
    "--quiet",
    "add",
    temporaryRepository({ b: "" }),
    "sub",
  );
  const checkpoint = (await captureCheckpoint(root, "s", "1")) ?? expect.fail();
  writeFiles(root, { a: "2" });
  symlinkSync("lib", join(root, "link"));
  // `link/mine` is the person's own file behind the link, which no turn wrote under that name.
  const plan = await planRestore(checkpoint, ["a", join(sub, "b"), "link/mine"]);
  expect(plan).toMatchObject({ restored: ["a"], deleted: [], unchanged: ["sub/b", "link/mine"] });
});

test("a git that prints warnings keeps no new file from going", async () => {
  // With tracing on, each git command writes to stderr even when it succeeds. Output there must
  // not be read as a sign that a question about `b` failed, or the new file would be kept out of
  // caution.
  vi.stubEnv("GIT_TRACE", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const root = temporaryRepository({ a: "1" });
  await undo(root, () => writeFiles(root, { b: "2" }));
  expect(existsSync(join(root, "b"))).toBe(false);
});

// Only Linux allows such names.
test.runIf(process.platform === "linux")(
  "a name that is not UTF-8 does not keep the other files from coming back",
  async () => {
    const root = temporaryRepository({ a: "1", b: "1" });
    // As a buffer the name reaches the disk with the single byte 0xF3 for the accented letter; a
    // string would be written as UTF-8.
    const latin = Buffer.concat([Buffer.from(`${root}/`), Buffer.from("relatório", "latin1")]);
    writeFileSync(latin, "1");
    const { plan } = await undo(root, () => {
      writeFiles(root, { a: "2", b: "2" });
      writeFileSync(latin, "2");
    });
    // Decoding puts U+FFFD in place of the invalid byte, and that text no longer leads to the
    // file. It can be reported but not restored, and the other two files come back.
    expect(plan.leftOut).toEqual(["relat\ufffdrio"]);
    expect([read(root, "a"), read(root, "b")]).toEqual(["1", "1"]);
  },
);

test("only paths inside the repository are planned, each once", async () => {
  const root = temporaryRepository({ a: "1" });
  const outside = temporaryFolder();
  symlinkSync(outside, join(root, "out"));
  writeFiles(outside, { b: "" });
  const checkpoint = (await captureCheckpoint(root, "s", "1")) ?? expect.fail();
  writeFiles(root, { a: "2" });
  const plan = await planRestore(checkpoint, [
    "a",
    join(root, "a"),
    " ",
    ".",
    root,
    "../x",
    "out/b",
    "/etc/hosts",
  ]);
  // `a` was given twice and appears once. Blank names, the root itself and paths above it are
  // dropped without a word. `out/b` has a name inside the repository but lies behind a link, so it
  // is listed and left alone.
  expect(plan).toEqual({ restored: ["a"], deleted: [], unchanged: ["out/b"], leftOut: [] });
  // With a snapshot that can't be read there is no proof that `new` wasn't there before, so it
  // must not be deleted. A restore from it reports the file as failed instead of throwing.
  const gone = { ...checkpoint, commit: "0".repeat(40) };
  writeFiles(root, { new: "" });
  expect(await planRestore(gone, ["new"])).toMatchObject({ deleted: [] });
  expect((await applyRestore(gone, { restored: ["a"], deleted: [] })).failed).toEqual(["a"]);
});

test("files that take long to write are brought back all the same", async () => {
  const root = temporaryRepository({ ".gitattributes": "a filter=slow\n", a: "1" });
  const checkpoint = (await captureCheckpoint(root, "s", "1")) ?? expect.fail();
  writeFiles(root, { a: "2" });
  const [begun, goOn] = [join(root, ".git/begun"), join(root, ".git/go-on")];
  // The filter shows that it has begun and then waits for a signal. This holds git inside the
  // restore for as long as the test wants, and `cat` finally passes the content on.
  const smudge = `touch '${begun}'; until test -e '${goOn}'; do sleep 0.01; done; cat`;
  // The person's own filter: those that only the repository names don't run.
  const settings = join(temporaryFolder(), "config");
  git(root, "config", "--file", settings, "filter.slow.smudge", smudge);
  vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
  // Only `setTimeout` is faked, so the loop below can still give way through `setImmediate`. The
  // clock is moved on after the filter has begun, when a limit on git's time would already be
  // running.
  vi.useFakeTimers({ toFake: ["setTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const restored = applyRestore(checkpoint, { restored: ["a"], deleted: [] });
  while (!existsSync(begun)) await new Promise(setImmediate);
  // Twice the limit of a capture passes. A restore under that limit would have had its git killed
  // here, and the file would be reported as failed.
  vi.advanceTimersByTime(2 * CAPTURE_TIMEOUT_MS);
  writeFileSync(goOn, "");
  expect(await restored).toEqual({ failed: [] });
  expect(readFileSync(join(root, "a"), "utf8")).toBe("1");
});

test("a file that the work only renamed gets its old name back in a repository of many files too", async () => {
  const root = temporaryRepository({ old: "text" });
  const store = (input: string, ...args: string[]) =>
    execFileSync("git", args, { cwd: root, input, encoding: "utf8" }).trim();
  let many = `100644 blob ${store("", "hash-object", "-w", "--stdin")}`;
  // Three levels of 36 entries that share one object give 36 × 36 × 36 = 46,656 files for the
  // price of one blob and three trees. With names of over 60 characters a level, their paths come
  // to nearly nine million characters, which a plan has to cope with if it lists the whole tree.
  for (let depth = 0; depth < 3; depth++) {
    const entries = Array.from({ length: 36 }, (_, index) => `${many}\t${"many".repeat(15)}${index}\n`);
    many = `040000 tree ${store(entries.join(""), "mktree")}`;
  }
  const snapshot = (name: string) => {
    const tree = store(
      `${many}\tmany\n100644 blob ${git(root, "rev-parse", "HEAD:old")}\t${name}\n`,
      "mktree",
    );
    return { tree, commit: git(root, "commit-tree", "-m", name, tree), leftOut: [] };
  };
  // Both snapshots contain the folder `many`, which was never written to disk. Comparing the trees
  // leaves only the rename, whereas a look at the working tree would take all those files for
  // deleted.
  const { commit } = snapshot("old");
  renameSync(join(root, "old"), join(root, "renamed"));
  const times = { workAt: () => [], lastBegun: () => Number.POSITIVE_INFINITY };
  const paths = ["old", "renamed"];
  const plan = await planRestore({ commit, repoRoot: root }, paths, snapshot("renamed"), 0, times);
  expect(plan).toMatchObject({ restored: ["old"], deleted: ["renamed"], leftOut: [] });
});

test("what is done ahead after a commit is not done again, and the snapshot has what changed since", async () => {
  const root = temporaryRepository({ a: "1" });
  await captureCheckpoint(root, "session", "1");
  writeFiles(root, { a: "2" });
  commitAll(root, "second");
  // Preparing stores a commit without a ref and leaves the kept state up to date. True is also the
  // answer when nothing had to be done, so the checks that follow look at the next real snapshot.
  expect(await prepareCheckpoint(root)).toBe(true);
  writeFiles(root, { a: "3!", b: "new" });
  const { commit = "", changed } = (await captureCheckpoint(root, "session", "2")) ?? {};
  expect(changed?.paths.sort()).toEqual(["a", "b"]);
  expect(git(root, "show", `${commit}:a`)).toBe("3!");
});

test("on a drive that is slow to tell about files, snapshots have the same changes", async () => {
  const root = temporaryRepository({ edited: "1", saved: "1", gone: "1", program: "1", linked: "1" });
  await slowDown(root);
  // The trace goes to a file inside `.git`, where it can't turn up among the changes that the
  // snapshot reports.
  const programs = join(root, ".git", "programs");
  vi.stubEnv("GIT_TRACE", programs);
  onTestFinished(() => void vi.unstubAllEnvs());
  writeFiles(root, { edited: "2", "new/file": "1" });
  for (const name of ["gone", "linked"]) rmSync(join(root, name));
  symlinkSync("saved", join(root, "linked"));
  chmodSync(join(root, "program"), 0o755);
  // Only the time of `saved` changes, not its content. A check by time alone would report it, so
  // it is the counterexample to the five real changes.
  utimesSync(join(root, "saved"), 1, 1);
  const { changed, commit } = (await captureCheckpoint(root, "session", "3")) ?? {};
  // Without `--modified`, git isn't asked to look at each known file again, which is what takes
  // long on a slow drive. The changes have to be found in another way and still be complete,
  // including a mode, a deletion and a file that became a link.
  expect(readFileSync(programs, "utf8")).not.toContain("--modified");
  expect(changed?.paths.sort()).toEqual(["edited", "gone", "linked", "new/file", "program"]);
  expect(changed?.created).toEqual(["new/file"]);
  expect(git(root, "ls-tree", "-r", "--name-only", commit ?? "").split("\n")).not.toContain("gone");
});

test("on such a drive, changed line ends are undone also where git converts them", async () => {
  const root = temporaryRepository({ ".gitattributes": "* text=auto\n", a: "1\n" });
  await slowDown(root);
  // Under `text=auto` both line ends are stored as the same blob, so comparing the stored contents
  // shows no difference. The file on disk did change from two bytes to three, and the undo has to
  // see that.
  const { plan } = await undo(root, () => writeFiles(root, { a: "1\r\n" }));
  expect(plan.restored).toEqual(["a"]);
});

/** From now on, the repository's drive counts as slow. */
async function slowDown(root: string) {
  // The first snapshot runs at normal speed and leaves something to build on. The second is then
  // the one whose time is measured as slow.
  await captureCheckpoint(root, "session", "1");
  let now = Date.now();
  // Each look at the clock is two seconds after the one before, so whatever is timed between two
  // looks seems to take at least that long. The mock ends before the function returns, and also at
  // the end of the test in case the capture throws.
  const clock = vi.spyOn(Date, "now").mockImplementation(() => (now += 2000));
  onTestFinished(() => clock.mockRestore());
  await captureCheckpoint(root, "session", "2");
  clock.mockRestore();
}

test("checkpoints live under the session's refs until they are dropped", async () => {
  const root = temporaryRepository({ a: "1" });
  mkdirSync(join(root, "sub"));
  const first = await captureCheckpoint(join(root, "sub"), "a/b:c", "1");
  writeFiles(root, { a: "2" });
  const second = await captureCheckpoint(root, "a/b:c", "1-end");
  // Puts objects and refs into common files.
  git(root, "gc", "--quiet");
  expect(await changedBetween(root, [[first?.commit, second?.commit]])).toEqual([["a"]]);
  await captureCheckpoint(root, "a/b:c", "2");
  await captureCheckpoint(root, "a", "1");
  expect(first?.repoRoot).toBe(root);
  // Characters outside of letters, digits, dots, underscores and hyphens become hyphens in the
  // ref, so `a/b:c` is found under `a-b-c`. The commit message keeps the session's name as it was
  // given.
  expect(git(root, "rev-parse", "refs/vorq/checkpoint/a-b-c/1")).toBe(first?.commit);
  // `%s%P` puts the parents straight behind the subject. Since nothing follows it, the snapshot
  // has no parent and doesn't hold on to the person's history.
  expect(git(root, "log", "-1", "--format=%s%P", `${first?.commit}`)).toBe("vorq checkpoint a/b:c 1");
  expect(readdirSync(join(root, ".git")).filter((name) => name.startsWith("vorq-"))).toEqual([
    "vorq-checkpoint.before",
    "vorq-checkpoint.json",
    "vorq-checkpoint.kept",
  ]);
  await dropCheckpoints(root, "a/b:c");
  // The session `a` shares the beginning of its name with the dropped one and has to keep its ref.
  // The slash at the end of the prefix keeps the two apart.
  expect(git(root, "for-each-ref", "--format=%(refname)", "refs/vorq")).toBe("refs/vorq/checkpoint/a/1");
});

test.skipIf(process.platform === "win32")(
  "others who share the repository can have snapshots too",
  async () => {
    const root = temporaryRepository({ a: "1" });
    const refs = join(root, ".git/refs");
    // The group may write here, and the setgid bit hands the group on to new folders. With the
    // usual umask a plain `mkdir` would leave out the group's right to write, and others could
    // then store no refs below.
    chmodSync(refs, 0o2775);
    await captureCheckpoint(root, "session", "1");
    for (const folder of ["vorq", "vorq/checkpoint", "vorq/checkpoint/session"]) {
      expect(statSync(join(refs, folder)).mode & 0o7777, folder).toBe(0o2775);
    }
  },
);

test("a name that a killed host left locked costs no snapshot, and goes with the session", async () => {
  const root = temporaryRepository({ a: "1" });
  // The lock makes both the direct write, which insists on a new lock file, and `git update-ref`
  // fail for this name. The commit then goes under the same name with a random ending, so one ref
  // of the session still keeps it.
  writeFiles(root, { ".git/refs/vorq/checkpoint/session/1.lock": "" });
  const captured = await captureCheckpoint(root, "session", "1");
  expect(git(root, "for-each-ref", "--format=%(objectname)", "refs/vorq")).toBe(captured?.commit);
  await dropCheckpoints(root, "session");
  // Git doesn't list a lock as a ref, so dropping the refs through git would leave it behind. The
  // whole folder has to go.
  expect(existsSync(join(root, ".git/refs/vorq/checkpoint/session"))).toBe(false);
});

test("a capture that fails says at which step; a folder without repository says nothing", async () => {
  const lines: unknown[][] = [];
  setLogSink((...parts) => lines.push(parts));
  try {
    expect(await captureCheckpoint(temporaryFolder(), "s", "1")).toBeNull();
    expect(lines).toEqual([]);
    const root = temporaryRepository({ a: "1" });
    // A file called `vorq` blocks each ref below it, so the direct write, `update-ref` and the
    // second name with a random ending fail in turn. One line is logged for the last attempt, not
    // one for each.
    writeFiles(root, { ".git/refs/vorq": "in the way" });
    expect(await captureCheckpoint(root, "s", "1")).toBeNull();
    expect(lines).toMatchObject([
      [
        "checkpoint",
        "não foi possível gravar o checkpoint (update-ref):",
        expect.stringContaining("refs/vorq"),
      ],
    ]);
  } finally {
    setLogSink();
  }
});

test("a request that comes while the one before is being stored needn't store everything anew", async () => {
  const root = temporaryRepository({ a: "1" });
  const both = await Promise.all(["1-end", "2"].map((label) => captureCheckpoint(root, "session", label)));
  const changes = { since: expect.any(String), paths: [], created: [] };
  // One of the two snapshots follows the other with nothing changed in between, so its list is
  // empty. Which of them that is isn't laid down, so either may match.
  expect(both.map((captured) => captured?.changed)).toContainEqual(changes);
});

test("requests that are sent while another is being stored wait for one snapshot, not for one each", async () => {
  const root = temporaryRepository({ "a.txt": "1\n" });
  await captureCheckpoint(root, "session", "0");
  const calls = join(dirname(root), "calls");
  // Tracing starts after the first snapshot, so that its commands aren't counted. The file lies
  // beside the repository and can't become part of what is stored.
  vi.stubEnv("GIT_TRACE", calls);
  const sessions = Array.from({ length: 10 }, (_, place) => `session-${place}`);
  const taken = await Promise.all(sessions.map((session) => captureCheckpoint(root, session, "0")));
  expect(taken).not.toContain(null);
  // The first request starts at once, and the nine that arrive meanwhile can't use its result,
  // since it may have read files before they asked. One more snapshot serves them together, which
  // makes two listings for ten requests.
  expect(readFileSync(calls, "utf8").match(/git .*ls-files/g)).toHaveLength(2);
});

test("a request waits until the end of the one before is stored, also when another session's request waits", async () => {
  const repository = await repositoryFolders(temporaryRepository({ a: "1" }));
  const stored: string[] = [];
  const store = async (what: string, purpose: Purpose) => {
    if (repository) await commitWorkingTree(repository, what, purpose);
    // The name is noted when the call has ended, so the list shows the order in which the callers
    // could go on.
    stored.push(what);
  };
  await Promise.all([
    store("another's end", "after work"),
    store("another's request", "before work"),
    store("end", "after work"),
    store("request", "before work"),
  ]);
  // The first two belong to another session and may finish as they like. What matters is that
  // `request` comes after `end`: a request that joined the earlier waiting one could let the new
  // turn change files before the end of the last is stored.
  expect(stored.slice(-2)).toEqual(["end", "request"]);
});

test("a large file that something writes again and again is not copied without end", async () => {
  const root = temporaryRepository({ a: "1" });
  const train = (step: number) => writeFiles(root, { model: `${step}`.repeat(SMALL_BYTES) });
  const heldAfter = async (step: number) => {
    train(step);
    const { commit = "" } = (await captureCheckpoint(root, "session", "0")) ?? {};
    return git(root, "ls-tree", "--name-only", commit);
  };
  for (const step of [1, 2]) expect(await heldAfter(step)).toBe("a\nmodel");
  const notes = JSON.parse(read(root, ".git/vorq-checkpoint.json"));
  // The file has been copied twice but is counted once: the first copy of a new file is free, and
  // what is limited is the copying of later versions.
  expect(notes.copied.bytes).toEqual({ model: SMALL_BYTES });
  // As if it had gone on for a while.
  notes.copied.bytes.model = MAX_NEW_BYTES;
  writeFiles(root, { ".git/vorq-checkpoint.json": JSON.stringify(notes) });
  // What a request changes can be undone all the same, also when it commits.
  for (const also of [() => {}, () => git(root, "commit", "--quiet", "--allow-empty", "--message", "b")]) {
    const { plan } = await undo(root, () => {
      train(9);
      also();
    });
    // The version in the snapshot before this turn is still the kept one, so the file can come
    // back even though its allowance is used up.
    expect(plan).toMatchObject({ restored: ["model"], leftOut: [] });
    await presentTree(root);
  }
  // Once the file has changed outside of a turn, no further copy is made, and it disappears from
  // the snapshot. The undo that follows therefore reports `model` and leaves it at step 4.
  expect(await heldAfter(3)).toBe("a");
  const { plan } = await undo(root, () => {
    writeFiles(root, { a: "2" });
    train(4);
  });
  expect(plan).toMatchObject({ restored: ["a"], deleted: [], leftOut: ["model"] });
  expect(read(root, "model")[0]).toBe("4");
  writeFiles(root, { b: "" });
  // Adding a file changes the index, which must not make the snapshot forget that `model` has used
  // up its allowance.
  git(root, "add", "b");
  expect(await heldAfter(5)).toBe("a\nb");
  // The clock stands still one hour ahead. The allowance has recovered by then, so the file is
  // copied again.
  const hourLater = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 3_600_000);
  expect(await heldAfter(6)).toBe("a\nb\nmodel");
  hourLater.mockRestore();
});

test
  .skipIf(process.platform === "win32")
  .each([
    "unable to write loose object file: No space left on device",
    "sha1 file 'tmp_pack' write error. Out of diskspace",
  ])("a full disk costs large new files their copy, not all others: %s", async (reason) => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { model: "m".repeat(2 * SMALL_BYTES) });
  const programs = temporaryFolder();
  // There is only room if git gets a list of what to leave out.
  const script = `#!/bin/sh
case "$*" in
*" add "*pathspec*) ;;
*" add "*) echo "fatal: ${reason}" >&2; exit 128 ;;
esac
PATH='${process.env.PATH}' exec git "$@"
`;
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  const { plan, before } = await undo(root, () => {
    writeFiles(root, { a: "2", model: "n".repeat(2 * SMALL_BYTES) });
    git(root, "commit", "--quiet", "--allow-empty", "--message", "b");
    // The fake git takes over at the end of the turn, so the snapshot from before still has the
    // large file and the later one can't get it. The empty commit before it changes what the kept
    // state was based on.
    vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  });
  vi.unstubAllEnvs();
  // The later snapshot lacks `model`, so it can't be told whether the work has changed it. The
  // plan reports the file instead of putting the older copy over what may be somebody else's.
  expect(plan).toMatchObject({ restored: ["a"], deleted: [], leftOut: ["model"] });
  // If it is known to be the work's, the earlier copy comes back.
  const times = { workAt: () => [""], lastBegun: () => 0 };
  const all = await planRestore(before, ["model"], undefined, 0, times);
  expect(all).toMatchObject({ restored: ["model"], leftOut: [] });
});

test.skipIf(process.platform === "win32")("no large file is left out that git knows", async () => {
  const root = temporaryRepository({ a: "1" });
  // Each path has 12 × 201 + 1 = 2,413 characters, so one fits under the script's limit of 10,000
  // but all five, 12,065 characters, don't. Passing them as arguments would fail, so they have to
  // reach git by other means.
  const files = [1, 2, 3, 4, 5].map((name) => `${`${name}`.repeat(200)}/`.repeat(12) + name);
  const train = (step: string) =>
    writeFiles(root, Object.fromEntries(files.map((file) => [file, step.repeat(SMALL_BYTES)])));
  train("1");
  await captureCheckpoint(root, "session", "0");
  // As if something had written the first one for a while, before the person added them all.
  const notes = JSON.parse(read(root, ".git/vorq-checkpoint.json"));
  // The first file has no allowance left as a new file. Being added to the index puts it under
  // git's care, and the limit for new files must stop applying to it.
  notes.copied.bytes[files[0] ?? ""] = MAX_NEW_BYTES;
  writeFiles(root, { ".git/vorq-checkpoint.json": JSON.stringify(notes) });
  git(root, "add", ".");
  await captureCheckpoint(root, "session", "1");
  train("2");
  // No system takes commands of any length; Windows takes 32,767 characters.
  const programs = temporaryFolder();
  const script = `#!/bin/sh
[ "$(echo "$*" | wc -c)" -lt 10000 ] || exit 7
PATH='${process.env.PATH}' exec git "$@"
`;
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
  const { commit = "" } = (await captureCheckpoint(root, "session", "2")) ?? {};
  vi.unstubAllEnvs();
  const held = git(root, "ls-tree", "-r", "--name-only", commit).split("\n");
  // The last character identifies a file, as the full paths are too long to compare in a readable
  // way. All five large files are there next to `a`.
  expect(held.map((name) => name.at(-1))).toEqual(["1", "2", "3", "4", "5", "a"]);
});

test("files that git can't take, and untracked ones that are too large, cost the others nothing", async () => {
  const root = temporaryRepository({ ".gitattributes": "*.dat filter=broken\n", a: "1" });
  git(root, "config", "filter.broken.clean", "false");
  // A required filter that fails makes `git add` give up on the file. The snapshot has to take the
  // bytes of `x.dat` without the filter, which the undo then proves by bringing them back.
  git(root, "config", "filter.broken.required", "true");
  writeFiles(root, { "x.dat": "x", huge: "" });
  // Truncating to a greater length makes a file of the wanted size without writing its content, so
  // one byte over the limit costs hardly any time or space.
  truncateSync(join(root, "huge"), MAX_COPIED_BYTES + 1);
  const { plan } = await undo(root, () => {
    writeFiles(root, { a: "2", "x.dat": "2" });
    // The turn shrinks the file to one byte, small enough for the later snapshot. That makes it
    // look new there, while the earlier one knows that it had left it out.
    truncateSync(join(root, "huge"), 1);
  });
  // The file was there before the turn, so an undo must not delete it.
  expect([plan.restored, plan.deleted, plan.leftOut]).toEqual([["a", "x.dat"], [], ["huge"]]);
  expect([read(root, "a"), read(root, "x.dat")]).toEqual(["1", "x"]);
});

test("files that the person may not read are passed over together, and only once", async ({ skip }) => {
  const root = temporaryRepository({ a: "1" });
  const names = ["b", "c", "d", "e", "f"];
  for (const name of names) writeFileSync(join(root, name), name, { mode: 0o000 });
  // Rights don't bind an administrator, and then the five files would simply be stored. Trying to
  // read one is a more direct test than asking for the user's id.
  const isReadable = spawnSync("cat", [join(root, "b")]).status === 0;
  skip(process.platform === "win32" || isReadable, "the administrator may read all");
  const calls = join(dirname(root), "calls");
  vi.stubEnv("GIT_TRACE", calls);
  onTestFinished(() => void vi.unstubAllEnvs());
  const added = () => readFileSync(calls, "utf8").match(/built-in: git add /g)?.length;
  const { commit = "" } = (await captureCheckpoint(root, "session", "0")) ?? {};
  expect(git(root, "ls-tree", "--name-only", commit)).toBe("a");
  const first = added();
  // Git stops at the first file that it can't open. Leaving out one file and starting again would
  // take a call for each, so the capture has to learn the names together.
  expect(first).toBeLessThan(names.length);
  writeFiles(root, { a: "2" });
  expect(await captureCheckpoint(root, "session", "1")).not.toBeNull();
  // The trace isn't cleared, so an equal count means that the second snapshot ran no `git add`.
  // The unreadable files are remembered, and the change to `a` is still stored.
  expect(added()).toBe(first);
});

test("a file that is gone before git has read it costs the others nothing", async () => {
  const root = temporaryRepository({ ".gitattributes": "a filter=own\n", a: "1" });
  const settings = join(temporaryFolder(), "config");
  // It stands for a database that works meanwhile.
  git(root, "config", "--file", settings, "filter.own.clean", `rm -f '${join(root, "journal")}'; cat`);
  vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
  writeFiles(root, { a: "my own", journal: "" });
  await undo(root, () => writeFiles(root, { a: "2" }));
  expect(read(root, "a")).toBe("my own");
});

test("a git that dies since somebody shortens the file that it reads is started again", async () => {
  const root = temporaryRepository({ ".gitattributes": "a filter=own\n", a: "1" });
  const folder = temporaryFolder();
  const [settings, died] = [join(folder, "config"), join(folder, "died")];
  // `mkdir` succeeds only once, so it serves as the marker as well: the first run kills git, which
  // is the parent of the filter's shell, and later runs just pass the content on.
  git(root, "config", "--file", settings, "filter.own.clean", `mkdir '${died}' && kill -9 $PPID; cat`);
  vi.stubEnv("GIT_CONFIG_GLOBAL", settings);
  writeFiles(root, { a: "my own" });
  await undo(root, () => writeFiles(root, { a: "2" }));
  expect([existsSync(died), read(root, "a")]).toEqual([true, "my own"]);
});

test("of folders full of new files only small ones are copied, and all else comes back", async () => {
  const root = temporaryRepository({ a: "1", "photos/tracked": "1" });
  const fill = (folder: string) => {
    for (const name of ["1", "2", "3", "4"]) {
      writeFiles(root, { [`${folder}/${name}.raw`]: "" });
      // Each file stays one byte under the limit for a single file, so it is the four together
      // that are too much. The folder is then left out as a whole, apart from its small and
      // tracked files.
      truncateSync(join(root, folder, `${name}.raw`), MAX_COPIED_BYTES - 1);
    }
  };
  fill("photos");
  writeFiles(root, { "photos/note": "1", mine: "1" });
  // The first time, the turn deletes a large file. The second time, the snapshot is taken from the kept index. The
  // third time, there is more in the turn itself.
  for (const leftOut of [["photos/"], [], ["app/[b]uild/"]]) {
    const filled = leftOut.filter((folder) => folder !== "photos/");
    const { plan, outcome } = await undo(root, () => {
      writeFiles(root, { a: "2", "photos/tracked": "2", "photos/note": "2", mine: "2", "app/new": "" });
      rmSync(join(root, "photos/4.raw"), { force: true });
      for (const folder of filled) {
        fill(folder);
        writeFiles(root, { [`${folder}.gitignore`]: "*.log\n" });
      }
    });
    expect(outcome).toEqual({ failed: [] });
    expect(plan).toMatchObject({
      restored: ["a", "mine", "photos/note", "photos/tracked"],
      deleted: ["app/new"],
      leftOut,
    });
    expect([read(root, "photos/tracked"), read(root, "photos/note")]).toEqual(["1", "1"]);
    // The four large files and the `.gitignore` are all still there: a folder that is left out is
    // not cleared, even though the turn itself has made it.
    for (const folder of filled) expect(readdirSync(join(root, folder))).toHaveLength(5);
  }
  const checkpoint = (await captureCheckpoint(root, "session", "2")) ?? expect.fail();
  const plan = await planRestore(checkpoint, ["photos/gone", "photos/tracked"]);
  // `photos/gone` exists neither in the snapshot nor on disk. As its folder was left out, the
  // snapshot can't tell whether the file was ever there, so the path is reported rather than
  // called unchanged.
  expect(plan).toMatchObject({ leftOut: ["photos/gone"], restored: [], deleted: [] });
});

test("of a folder that has become too large since, what the work has written comes back", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { "data/table": "1", "data/same": "1" });
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  // The folder hides inside `.git` while the present state is stored, and `data/` is then added to
  // what was left out. This gives the same result as a folder that has grown too large, without
  // having to fill one.
  renameSync(join(root, "data"), join(root, ".git/data"));
  const present = { ...((await presentTree(root)) ?? expect.fail()), leftOut: ["data/"] };
  renameSync(join(root, ".git/data"), join(root, "data"));
  writeFiles(root, { "data/table": "2" });
  const plan = (wentOn: boolean) => {
    // The times say whether work was going on at the moment the file was written. If it was, the
    // older text may be put back; if not, somebody else may have saved it, so the plan only
    // reports it.
    const times = { workAt: () => (wentOn ? [checkpoint.commit] : []), lastBegun: () => 0 };
    return planRestore(checkpoint, ["data/table", "data/same"], present, undefined, times);
  };
  expect(await plan(true)).toMatchObject({ restored: ["data/table"], unchanged: ["data/same"], leftOut: [] });
  // Somebody has saved them later.
  expect(await plan(false)).toMatchObject({ restored: [], leftOut: ["data/table", "data/same"] });
});

test("what a database has taken in comes back only together with the database", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { "shop.db": "1", "shop.db-wal": "2" });
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  rmSync(join(root, "shop.db-wal"));
  // The database is as it was in the snapshot, so its log still fits and can return alone.
  expect(await planRestore(checkpoint, ["shop.db-wal"])).toMatchObject({ restored: ["shop.db-wal"] });
  writeFiles(root, { "shop.db": "12" });
  // Somebody else has changed the database.
  expect(await planRestore(checkpoint, ["shop.db-wal"])).toMatchObject({ restored: [] });
  const plan = await planRestore(checkpoint, ["shop.db", "shop.db-wal"]);
  expect(plan.restored).toEqual(["shop.db", "shop.db-wal"]);
  // `shop.db` counts as saved by somebody, so it stays and fails. The plan's `takenIn` ties the
  // log to it, and `applyRestore` fails the log too without writing it. This depends on the
  // database coming first in the list: a log applied to a database of another state could damage
  // it.
  const { failed } = await applyRestore(checkpoint, plan, Number.POSITIVE_INFINITY, ["shop.db"]);
  expect([failed, existsSync(join(root, "shop.db-wal"))]).toEqual([plan.restored, false]);
});

test("a database stays whose latest changes no snapshot has, since git ignores them", async () => {
  const root = temporaryRepository({ ".gitignore": "*-wal\n" });
  const database = (mode: number, text: string) =>
    `SQLite format 3\0\x10\0${String.fromCharCode(mode)}`.padEnd(512, text);
  writeFiles(root, { "beside.db": database(2, "1"), "within.db": database(1, "1") });
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  writeFiles(root, {
    "beside.db": database(2, "2"),
    "new.db": database(2, "2"),
    "within.db": database(1, "2"),
  });
  const plan = await planRestore(checkpoint, ["beside.db", "new.db", "within.db"], undefined, 0);
  // `beside.db` may lack changes that were only in its ignored log, so an older copy could lose
  // data and it is left out. `within.db` keeps everything in itself and can be restored. `new.db`
  // wasn't there before, so there is no older state to get wrong.
  expect(plan).toMatchObject({ restored: ["within.db"], deleted: ["new.db"], leftOut: ["beside.db"] });
});

test("a file that git ignores by now comes back if the work has written it, and stays if somebody else has", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { ".env": "KEY=1\n", ".same": "1" });
  symlinkSync("a", join(root, ".link"));
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  // The turn adds rules for files that the snapshot does hold. The later state has none of the
  // three, which must not be taken for their deletion.
  writeFiles(root, { ".gitignore": ".env\n.same\n.link\n", ".env": "KEY=2\n" });
  const plan = (workAt: () => string[], lastBegun = 0) => {
    const times = { workAt, lastBegun: () => lastBegun };
    return planRestore(checkpoint, [".env", ".same", ".link"], undefined, undefined, times);
  };
  // Only the content decides for `.same` and `.link`, and for the link that is the target it
  // names. They are unchanged although the work was going on when they were written.
  expect(await plan(() => [checkpoint.commit])).toMatchObject({
    restored: [".env"],
    unchanged: [".same", ".link"],
  });
  expect(await plan(() => [])).toMatchObject({ restored: [], leftOut: [".env", ".same", ".link"] });
  // The work has moved an older file there.
  const brought = await plan(() => [], Number.POSITIVE_INFINITY);
  expect(brought).toMatchObject({ restored: [".env"], unchanged: [".same", ".link"] });
  await applyRestore(checkpoint, brought);
  expect(read(root, ".env")).toBe("KEY=1\n");
});

test.skipIf(process.platform === "win32")(
  "a filter that asks a server itself gets neither the repository's ssh nor its programs for passwords",
  async () => {
    const [programs, settings] = [temporaryFolder(), temporaryFolder()];
    const [proof, filter] = [join(programs, "proof"), join(programs, "filter")];
    const asks = [
      '$([ "$GIT_SSH_COMMAND" ] && echo "$GIT_SSH_COMMAND" || git config core.sshCommand) host',
      '[ "$GIT_LFS_SKIP_SMUDGE" ] || printf "protocol=https\\nhost=x\\n\\n" | git credential fill',
    ];
    // The output of the questions goes to stderr, since a filter's stdout becomes the content of
    // the file. `cat` comes last, so the file is restored even when the questions get no answer.
    writeFileSync(filter, `#!/bin/sh\n${asks.map((ask) => `${ask} >&2`).join("\n")}\ncat\n`, { mode: 0o755 });
    writeFiles(settings, { "git/config": `[filter "lfs"]\nclean = cat\nsmudge = ${filter}\n` });
    vi.stubEnv("XDG_CONFIG_HOME", settings);
    const root = temporaryRepository({ ".gitattributes": "*.psd filter=lfs\n", "a.psd": "a" });
    for (const name of ["core.sshCommand", "core.askPass"]) git(root, "config", name, `touch ${proof}`);
    git(root, "config", "credential.helper", `!touch ${proof}; false`);
    await undo(root, () => writeFiles(root, { "a.psd": "b" }));
    // Each of the repository's own commands would create `proof`. Its absence shows that none ran,
    // while the filter from the person's settings did its work.
    expect([read(root, "a.psd"), existsSync(proof)]).toEqual(["a", false]);
  },
);

test("a large file that git stores elsewhere is unchanged when only the rule for it has gone", async () => {
  const id = createHash("sha256").update("picture").digest("hex");
  // A pointer names the content by its SHA-256 and its length, and `picture` has 7 bytes. The
  // snapshot holds this text while the disk will hold the content itself, so the plan has to
  // compare by hash and size to see that they are the same file.
  const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${id}\nsize 7\n`;
  const root = temporaryRepository({ ".gitattributes": "*.psd filter=lfs\n", "a.psd": pointer });
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  writeFiles(root, { ".gitattributes": "", "a.psd": "picture" });
  const plan = await planRestore(checkpoint, [".gitattributes", "a.psd"]);
  expect(plan).toMatchObject({ restored: [".gitattributes"], unchanged: ["a.psd"] });
});

test.skipIf(process.platform === "win32")(
  "once git has run out of time, the next request waits less and fewer new files are copied",
  async () => {
    const root = temporaryRepository({ a: "1" });
    writeFiles(root, { mine: "1", "photos/1.raw": "" });
    truncateSync(join(root, "photos/1.raw"), MAX_COPIED_BYTES - 1);
    const programs = temporaryFolder();
    const stuck = join(programs, "stuck");
    // The first `add` hangs and leaves a marker, so later ones run normally. `exec` replaces the
    // shell with `sleep`, so the process that gets killed at the limit is the one that hangs.
    const script = `#!/bin/sh
case "$*" in *" add "*) if [ ! -e '${stuck}' ]; then touch '${stuck}'; exec sleep 60; fi; esac
PATH='${process.env.PATH}' exec git "$@"
`;
    writeFileSync(join(programs, "git"), script, { mode: 0o755 });
    vi.stubEnv("PATH", `${programs}${delimiter}${process.env.PATH}`);
    const runOut = limitThatRunsOut(CAPTURE_TIMEOUT_MS);
    const first = captureCheckpoint(root, "session", "1");
    await runOut(() => existsSync(stuck));
    expect(await first).toBeNull();
    const timers = vi.spyOn(globalThis, "setTimeout");
    // After a good snapshot, the next one gets all the time again.
    for (const [turn, timeout] of [CAPTURE_TIMEOUT_MS / 2, CAPTURE_TIMEOUT_MS].entries()) {
      timers.mockClear();
      writeFiles(root, { mine: `${turn}` });
      const next = await captureCheckpoint(root, "session", `${turn + 2}`);
      // The longest timer that was set is the limit given to git; shorter ones may serve other
      // ends. The calls are cleared at the start of each round, so the rounds don't mix.
      expect(Math.max(...timers.mock.calls.map(([, after = 0]) => after))).toBe(timeout);
      expect(git(root, "ls-tree", "-r", "--name-only", `${next?.commit}`)).toBe("a\nmine");
    }
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
  },
);

test.skipIf(process.platform === "win32")("where git minds no modes, a script stays one", async () => {
  const root = temporaryRepository({ run: "1", notes: "1" });
  git(root, "config", "core.fileMode", "false");
  chmodSync(join(root, "run"), 0o755);
  await undo(root, () => writeFiles(root, { run: "2", notes: "2" }));
  // With `core.fileMode` off git doesn't notice that `run` is executable, so the snapshot can't
  // tell. The right has to come from the file that stands there, and `notes` must not gain it on
  // the way.
  expect([read(root, "run"), lstatSync(join(root, "run")).mode & 0o111]).toEqual(["1", 0o111]);
  expect(lstatSync(join(root, "notes")).mode & 0o111).toBe(0);
});

test("the snapshots of a working copy that is gone are removed, also by the next host", async () => {
  const root = temporaryRepository({ a: "1" });
  const copy = `${root}-copy`;
  git(root, "worktree", "add", "--quiet", copy);
  const captured = await captureCheckpoint(copy, "session", "0");
  git(root, "worktree", "remove", copy);
  expect(captured?.mainGitDir).toBe(join(root, ".git"));
  // The path differs from that of the deleted copy, so nothing can be remembered about it, as in a
  // host that has just started. What is left is the main git folder noted at the capture, and the
  // refs lie there because linked worktrees share them.
  await dropCheckpoints(`${copy}-unknown`, "session", captured?.mainGitDir);
  expect(git(root, "for-each-ref", "refs/vorq")).toBe("");
});

test("a second snapshot is what a first one would be, whatever has changed in between", async () => {
  const root = temporaryRepository({ ".gitignore": "*.log\n", "src/a": "1", "src/b": "1" });
  writeFiles(root, { "own/x": "1", "own/deep/y": "1", "own/deep/z.tmp": "1", "venv/lib": "1" });
  const kept = join(root, ".git/vorq-checkpoint.kept");
  // The changes build on each other: `new` is a folder, then a file, then hidden by a rule. A kept
  // state that misses one step would therefore show in the rounds after it as well.
  const changes: [string, () => unknown][] = [
    ["nothing", () => {}],
    [
      "edited, new and gone files",
      () => {
        writeFiles(root, { "src/a": "2", "own/x": "22", "new/file": "1" });
        rmSync(join(root, "src/b"));
        rmSync(join(root, "own/deep/y"));
      },
    ],
    [
      "a file in a folder's place and a folder in a file's",
      () => {
        rmSync(join(root, "new"), { recursive: true });
        rmSync(join(root, "own/x"));
        writeFiles(root, { new: "file", "own/x/inside": "1" });
      },
    ],
    ["a rule below the top", () => writeFiles(root, { "own/deep/.gitignore": "*.tmp\n" })],
    ["a rule that hides itself", () => writeFiles(root, { "venv/.gitignore": "*\n" })],
    ["the person's own rules", () => writeFiles(root, { ".git/info/exclude": "src/a\nnew\n" })],
    ["what the person has added", () => git(root, "add", "--force", "venv/lib")],
    ["a branch", () => git(root, "stash", "--include-untracked", "--quiet")],
  ];
  for (const [what, change] of changes) {
    // Each round begins with a snapshot, so the second one starts from a kept state that is
    // exactly one change old.
    await captureCheckpoint(root, "s", "before");
    change();
    const second = await captureCheckpoint(root, "s", "second");
    rmSync(kept, { force: true });
    const first = await captureCheckpoint(root, "s", "first");
    // The commits differ by their messages, so their trees are compared. Without the kept index
    // the snapshot is built from nothing, which makes it the measure for the one that reused it.
    const trees = [second, first].map((captured) => git(root, "rev-parse", `${captured?.commit}^{tree}`));
    expect(trees[0], what).toBe(trees[1]);
  }
});

test("a snapshot does not miss what git has tidied away since the last one", async () => {
  const root = temporaryRepository({ a: "1" });
  writeFiles(root, { own: "mine" });
  await captureCheckpoint(root, "gone", "1");
  await dropCheckpoints(root, "gone");
  // Dropping the refs leaves the objects without an owner, and pruning deletes them at once. What
  // is kept for the next snapshot may still name them, so the capture has to store the content of
  // `own` again instead of relying on its hash.
  git(root, "gc", "--prune=now", "--quiet");
  const captured = await captureCheckpoint(root, "s", "1");
  expect(git(root, "show", `${captured?.commit}:own`)).toBe("mine");
});

test("git offers a server the person's commits before the snapshots", async () => {
  const root = temporaryRepository({ a: "1" });
  // The snapshot is taken with the clock a minute ahead. If its commit carried that time, it would
  // be the newest and come first in the list, which goes by date.
  const now = vi.spyOn(Date, "now").mockReturnValue(Date.now() + 60_000);
  const captured = await captureCheckpoint(root, "s", "1");
  now.mockRestore();
  // A fetch goes through them in this order.
  expect(git(root, "rev-list", "--all").split("\n")).toEqual([
    git(root, "rev-parse", "main"),
    captured?.commit,
  ]);
  git(root, "fsck", "--strict");
});

test("a repository that came with links in its git folder has nothing written where they lead", async () => {
  const root = temporaryRepository({ a: "1" });
  const outside = join(temporaryFolder(), "profile");
  writeFileSync(outside, "mine");
  // A plain write would follow this link and replace the file outside with notes. The capture has
  // to succeed without writing through it.
  symlinkSync(outside, join(root, ".git/vorq-checkpoint.json"));
  expect(await captureCheckpoint(root, "session", "1")).not.toBeNull();
  expect(readFileSync(outside, "utf8")).toBe("mine");
});

test.skipIf(process.platform === "win32")(
  "a request doesn't wait for a pipe in the place of the index, as an archive may bring it",
  async () => {
    const root = temporaryRepository({ "a.txt": "1" });
    const index = join(root, ".git/index");
    rmSync(index);
    // Opening a pipe for reading blocks until somebody opens it for writing, so reading the index
    // without checking what kind of file it is would hang the request.
    execFileSync("mkfifo", [index]);
    // Whoever waits for the pipe goes on.
    onTestFinished(() => closeSync(openSync(index, "r+")));
    expect(await captureCheckpoint(root, "session", "1")).not.toBeNull();
  },
);
