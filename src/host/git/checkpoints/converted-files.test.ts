/*
 * Checks that undoing a turn gives files back byte for byte, whatever filters, line end rules or
 * encodings git would apply to them. The tests set rules in a temporary repository, write files,
 * let a callback play the turn's work and compare the disk with what stood there before. Most go
 * through `undo`; one captures, plans and applies in separate steps, in that order. Several set
 * file times back before git refreshes its index, because git then trusts its entry and doesn't
 * read the file again.
 */
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { commitAll, git, temporaryRepository, writeFiles } from "../git.fixture.ts";
import { captureCheckpoint } from "./checkpoint-capture.ts";
import { applyRestore } from "./checkpoint-restore.ts";
import { planRestore } from "./restore-plan.ts";
import { read, undo } from "./undone-turn.fixture.ts";

test.skipIf(process.platform === "win32")(
  "a filter that can't write a file costs neither that one nor the others",
  async () => {
    const root = temporaryRepository({ ".gitattributes": "*.psd filter=lfs\n*.key filter=locked\n" });
    const settings = join(temporaryFolder(), "git/config");
    const configure = (name: string, value: string) => git(root, "config", "--file", settings, name, value);
    // Git looks for `git/config` below this folder, so the variable names the folder two levels
    // above the settings file. The filters thus belong to the user's settings and not to the
    // repository's.
    vi.stubEnv("XDG_CONFIG_HOME", join(settings, "../.."));
    mkdirSync(join(settings, ".."));
    // The first filter exits with an error unless GIT_LFS_SKIP_SMUDGE is set when it runs. The
    // second works until the turn breaks it.
    for (const [name, smudge] of [
      ["lfs", 'test -n "$GIT_LFS_SKIP_SMUDGE" && cat'],
      ["locked", "cat"],
    ] as const) {
      configure(`filter.${name}.clean`, "cat");
      configure(`filter.${name}.smudge`, smudge);
      // Without this, git would take a failing filter for a harmless one and pass the content on
      // unconverted.
      configure(`filter.${name}.required`, "true");
    }
    writeFiles(root, { "a.psd": "a", "b.psd": "b", "old.key": "secret", "c.key": "c", notes: "1" });
    const { outcome } = await undo(root, () => {
      renameSync(join(root, "a.psd"), join(root, "brand.psd"));
      rmSync(join(root, "b.psd"));
      renameSync(join(root, "old.key"), join(root, "new.key"));
      writeFiles(root, { "c.key": "changed", notes: "2", new: "" });
      // Only the way back to the disk breaks, and only after the files were captured: `clean`
      // stays `cat`.
      configure("filter.locked.smudge", "false");
    });
    // Nothing can be written through the broken filter, so `old.key` stays away and `c.key` keeps
    // the turn's content. `new.key` counts as failed too and must stay, as it holds the only copy
    // of "secret" on disk. The other files are undone all the same.
    expect(outcome.failed.sort()).toEqual(["c.key", "new.key", "old.key"]);
    const left = readdirSync(root).filter((name) => !name.startsWith("."));
    expect(left).toEqual(["a.psd", "b.psd", "c.key", "new.key", "notes"]);
    expect(["a.psd", "b.psd", "c.key", "new.key", "notes"].map((name) => read(root, name))).toEqual([
      ...["a", "b", "changed", "secret", "1"],
    ]);
    // Temporary indexes must be gone even when some files failed.
    expect(readdirSync(join(root, ".git")).filter((name) => name.endsWith(".index"))).toEqual([]);
  },
);

test("a snapshot starts no filter that the repository names, and holds its files as they are", async () => {
  const root = temporaryRepository({ ".gitattributes": "* filter=f\n", a: "1", b: "1" });
  const proof = join(root, "..", "proof");
  // The filters leave a trace in two ways: they create a file outside the repository, and they
  // turn each 1 into a 9. They are set after the repository was made, so making it can't have left
  // that trace.
  for (const part of ["clean", "smudge"]) git(root, "config", `filter.f.${part}`, `touch ${proof}; tr 1 9`);
  writeFiles(root, { a: "11" });
  const { outcome } = await undo(root, () => writeFiles(root, { a: "2", b: "2" }));
  expect(outcome.failed).toEqual([]);
  // Had "11" gone through one filter, it would be "99" now.
  expect([read(root, "a"), read(root, "b"), existsSync(proof)]).toEqual(["11", "1", false]);
});

test.skipIf(process.platform === "win32").each(["false", "input", "true"])(
  "files come back as they were, not as git would commit them (core.autocrlf=%s)",
  async (endings) => {
    // One rule for each kind of conversion: a filter, line ends, an encoding and an expanded
    // `$Id$`. `plain.md` matches none of them, so only core.autocrlf can touch it.
    const rules =
      "*.ipynb filter=strip\n*.txt text=auto\n*.utf16 working-tree-encoding=UTF-16LE\n*.id ident\n";
    const root = temporaryRepository({ ".gitattributes": rules });
    git(root, "config", "core.autocrlf", endings);
    git(root, "config", "filter.strip.clean", "sed /result/d");
    const files = {
      "a.ipynb": "source\nresult 1\n",
      "mixed.txt": "1\r\n2\n",
      "dos.txt": "1\r\n2\r\n",
      "unix.txt": "1\n2\n",
      "a.id": "$Id: mine $\n",
      "a.utf16": "1\0\n\0",
      "plain.md": "1\r\n2\n",
    };
    writeFiles(root, files);
    commitAll(root, "git takes these for unchanged");
    // The same files again, but never added, so git's own index knows nothing of them.
    writeFiles(root, Object.fromEntries(Object.entries(files).map(([name, text]) => [`new/${name}`, text])));
    // The second time, the snapshot is taken from the kept index. The third time, only the results change.
    for (const change of ["more\n", "more\r\n", undefined]) {
      // In the third round only the notebook changes, from "result 1" to "result 2". Its filter
      // deletes such lines, so git would store "source\n" for both, and a comparison of what git
      // stores would find nothing to undo.
      const { outcome } = await undo(root, () => {
        for (const [name, text] of Object.entries(files))
          for (const path of [name, `new/${name}`])
            writeFiles(root, { [path]: change ? text + change : text.replace("result 1", "result 2") });
      });
      expect(outcome.failed).toEqual([]);
      for (const [name, text] of Object.entries(files))
        for (const path of [name, `new/${name}`]) expect(read(root, path), path).toBe(text);
    }
    // The committed files count as unchanged again, and the copies are still untracked: the undo
    // must not add them to git's own index.
    expect(git(root, "status", "--porcelain")).toBe("?? new/");
    expect(readdirSync(join(root, ".git")).filter((name) => name.endsWith(".plain"))).toEqual([]);
  },
);

// Each row gives the rules before, the rules that the work adds, and the content before and after.
// With `eol=crlf` git stores "1\n2\n" for both contents, so the change shows only in the bytes on
// disk.
test.each([
  ["under a rule of its own", {}, { ".gitattributes": "*.bat eol=crlf\n" }, "1\n2\n", "1\r\n2\r\n"],
  ["against the rules", { ".gitattributes": "*.bat eol=crlf\n" }, {}, "1\r\n2\r\n", "1\n2\n"],
])("a file that the work has converted %s gets its line ends back", async (_, rules, newRules, was, is) => {
  const root = temporaryRepository({ ...rules, "run.bat": was, mine: "1" });
  const checkpoint = (await captureCheckpoint(root, "session", "1")) ?? expect.fail();
  // Another file has been written meanwhile, but not by the work.
  writeFiles(root, { ...newRules, "run.bat": is, mine: "2" });
  const times = { workAt: () => [checkpoint.commit], lastBegun: () => 0 };
  const plan = await planRestore(checkpoint, Object.keys(newRules), undefined, undefined, times);
  // `run.bat` is not among the paths handed to the plan, yet it must be found. `mine` went from
  // "1" to "2", which is no mere change of line ends, so it must not appear here.
  expect(plan).toMatchObject({ restored: ["run.bat"], deleted: Object.keys(newRules) });
  await applyRestore(checkpoint, plan);
  expect(read(root, "run.bat")).toBe(was);
});

test.each([
  ["true", "false", "1\r\n2\r\n"],
  ["false", "true", "1\n2\n"],
])("files keep their line ends when core.autocrlf changes from %s to %s", async (before, after, text) => {
  const root = temporaryRepository({});
  git(root, "config", "core.autocrlf", before);
  writeFiles(root, { a: text, b: text });
  commitAll(root, "second");
  const { plan } = await undo(root, () => {
    git(root, "config", "core.autocrlf", after);
    writeFiles(root, { a: "its" });
  });
  // `b` was not written during the turn. The new setting alone must not make it count as changed.
  expect([plan.restored, read(root, "a"), read(root, "b")]).toEqual([["a"], text, text]);
  // Git's own index still has the file as it was converted.
  await undo(root, () => writeFiles(root, { b: "its" }));
  expect(read(root, "b")).toBe(text);
});

test.each([false, true])(
  "files keep their line ends when the rule for them is gone and git has not read them since (committed: %s)",
  async (isCommitted) => {
    const root = temporaryRepository({ ".gitattributes": "*.bat eol=crlf\n", "run.bat": "1\r\n" });
    const moment = new Date(Date.now() - 60_000);
    utimesSync(join(root, "run.bat"), moment, moment);
    git(root, "update-index", "--refresh");
    writeFiles(root, { ".gitattributes": "*.sh eol=lf\n" });
    // Only the rules are committed, so the entry for `run.bat` in the index stays as it was.
    if (isCommitted) git(root, "commit", "-qm", "rules", ".gitattributes");
    await undo(root, () => writeFiles(root, { "run.bat": "1\r\n2\r\n" }));
    // Under the old rule git stores "1\n" for this file, and under the new rules nothing would add
    // the "\r" again.
    expect(read(root, "run.bat")).toBe("1\r\n");
  },
);

test("a large file comes back whole after git was told to keep it here again", async () => {
  const pointer = `version https://git-lfs.github.com/spec/v1\noid sha256:${"1".repeat(64)}\nsize 7\n`;
  const root = temporaryRepository({ ".gitattributes": "*.psd filter=lfs\n", pointer });
  // Whatever the file holds, git stores the text of `pointer` for it, as it would for a file kept
  // elsewhere.
  git(root, "config", "filter.lfs.clean", "cat pointer");
  writeFiles(root, { "a.psd": "picture", ".git/lfs/objects/1": "picture" });
  const moment = new Date(Date.now() - 60_000);
  utimesSync(join(root, "a.psd"), moment, moment);
  commitAll(root, "second");
  // Without the rule nothing turns the pointer into the picture any more. The old file time lets
  // git keep its entry, so its index still holds the pointer for an unchanged file.
  writeFiles(root, { ".gitattributes": "" });
  commitAll(root, "third");
  await undo(root, () => rmSync(join(root, "a.psd")));
  expect(read(root, "a.psd")).toBe("picture");
});

test("filters that no longer run cost no file, also when git has to read the files again", async () => {
  const files = { "x.dat": "x", "y.dat": "y", "z.dat": "z" };
  const root = temporaryRepository({ ".gitattributes": "*.dat filter=gone\n", a: "1", ...files });
  // Files that are as new as the index may have changed since.
  const moment = new Date(Date.now() - 60_000);
  for (const path of Object.keys(files)) utimesSync(join(root, path), moment, moment);
  git(root, "update-index", "--refresh");
  // With the index no newer than the files, git can't rely on its entries and has to read the
  // files, which would start the filter.
  utimesSync(join(root, ".git/index"), moment, moment);
  // Together with the failing command below, this makes git give up on any file that it reads
  // through the filter.
  git(root, "config", "filter.gone.required", "true");
  git(root, "config", "filter.gone.clean", "false");
  const { outcome } = await undo(root, () => writeFiles(root, { a: "2", "x.dat": "2" }));
  expect(outcome.failed).toEqual([]);
  expect([read(root, "a"), read(root, "x.dat"), read(root, "y.dat")]).toEqual(["1", "x", "y"]);
});

test.each(["before", "by"])(
  "files come back whole whose filter was configured %s the request",
  async (when) => {
    const rules = { ".gitattributes": "*.key filter=own\n", pointer: "version 1\noid sha256:1\n" };
    const root = temporaryRepository(rules);
    const configure = () => {
      git(root, "config", "filter.own.clean", "cat pointer");
      // The two directions don't fit together: git stores the pointer's text for "secret", and
      // smudge shifts each letter by one, so that "secret" itself would come out as "tfdsfu".
      git(root, "config", "filter.own.smudge", "tr a-z b-za");
    };
    if (when === "before") configure();
    writeFiles(root, { "a.key": "secret" });
    commitAll(root, "second");
    // Git only reads files again that are as new as its index.
    const moment = new Date(Date.now() - 60_000);
    utimesSync(join(root, "a.key"), moment, moment);
    git(root, "update-index", "--refresh");
    // In the "by" case the filter first exists here, after the file was committed as it is, so
    // storing and writing back would happen under different settings.
    const { outcome } = await undo(root, () => {
      configure();
      writeFiles(root, { "a.key": "another" });
    });
    expect([outcome.failed, read(root, "a.key")]).toEqual([[], "secret"]);
  },
);

test.each([
  ["* text=auto eol=crlf", {}],
  ["*.txt eol=lf\n*.md eol=crlf", { "core.autocrlf": "true" }],
  ["*.txt eol=lf\n*.md eol=crlf", {}],
  ["* text=auto", { "core.eol": "crlf" }],
  ["* text=auto", { "color.ui": "always" }],
])("line endings other than the rules want come back (%s, %o)", async (rules, settings) => {
  const root = temporaryRepository({ ".gitattributes": `${rules}\n` });
  for (const [name, value] of Object.entries(settings)) git(root, "config", name, value);
  // Each name comes with both kinds of line ends, so for any rule that wants one kind, some file
  // has the other.
  const files = Object.fromEntries(
    ["a.txt", "a.md", "a"].flatMap((name) => [
      [name, "1\n2\n"],
      [`dos-${name}`, "1\r\n2\r\n"],
    ]),
  );
  writeFiles(root, files);
  commitAll(root, "second");
  await undo(root, () =>
    writeFiles(root, Object.fromEntries(Object.keys(files).map((name) => [name, "3\n"]))),
  );
  expect(Object.fromEntries(Object.keys(files).map((name) => [name, read(root, name)]))).toEqual(files);
});

test.each([
  ["adds line ends", undefined, "* text=auto eol=crlf"],
  ["changes them", "* text=auto eol=lf", "* text=auto eol=crlf"],
  ["adds an encoding", undefined, "* text working-tree-encoding=UTF-16"],
  ["takes line ends away", "* text=auto eol=crlf", undefined],
])("files are what they were when the turn %s in the rules", async (_, before, after) => {
  const root = temporaryRepository({ ...(before && { ".gitattributes": `${before}\n` }) });
  // The files start out with the line ends that the first rules ask for; `untouched` has "\r\n" in
  // every case.
  const text = before?.includes("crlf") ? "1\r\n2\r\n" : "1\n2\n";
  const files = {
    ".first": text,
    "deep/.gitattributes": "*.x text\n",
    "deep/a": text,
    untouched: "1\r\n2\r\n",
  };
  writeFiles(root, files);
  const { plan, outcome } = await undo(root, () => {
    rmSync(join(root, ".gitattributes"), { force: true });
    if (after) writeFiles(root, { ".gitattributes": `${after}\n` });
    // `.first` sorts before `.gitattributes` and `deep/a` after its own rules, so files on both
    // sides of the rules have to come back right.
    writeFiles(root, { ".first": "its", "deep/.gitattributes": "", "deep/a": "its" });
  });
  // New rules may make git see `untouched` differently, but the turn never wrote it, so the plan
  // must leave it out.
  expect([outcome, plan.restored.includes("untouched")]).toEqual([{ failed: [] }, false]);
  for (const [name, was] of Object.entries(files)) expect(read(root, name), name).toBe(was);
  expect(existsSync(join(root, ".gitattributes"))).toBe(before !== undefined);
});

test.each(["* text", "* text eol=lf", "* text eol=crlf", "* eol=crlf"])(
  "a picture comes back whole where the rules call it a text (%s)",
  async (rules) => {
    const root = temporaryRepository({ ".gitattributes": `${rules}\n` });
    // A plain `text` rule converts without asking whether the content is binary. With `eol=crlf`,
    // the final "\r\n\n" would be stored as "\n\n" and written back as "\r\n\r\n". latin1 keeps
    // each character one byte, where UTF-8 would make two of "\x89".
    const picture = "\x89PNG\r\n\x1a\n\0\0\r\n\n";
    writeFileSync(join(root, "a.png"), picture, "latin1");
    await undo(root, () => rmSync(join(root, "a.png")));
    expect(readFileSync(join(root, "a.png"), "latin1")).toBe(picture);
  },
);
