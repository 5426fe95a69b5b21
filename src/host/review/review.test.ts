/*
 * Tests the way back from a file on disk to its earlier text, with real files in temporary
 * folders. A table covers the kinds of steps and those that can't be undone; further tests cover
 * the encoding, the refusals, and diffs of more than one file.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { ReviewStep } from "../../shared/review/review-step.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { reconstructReviewFile } from "./reconstruct-file.ts";
import { hunksFor, parseHunks, reconstructFromAfter } from "./unified-diff.ts";

const patch = (...lines: string[]): ReviewStep => ({ kind: "patch", patch: lines.join("\n") });
const fragment = (before: string, after: string): ReviewStep => ({ kind: "fragment", before, after });

// A `now` of null leaves the file unwritten, as after a deletion. A `before` of undefined expects
// that no result is given at all.
test.each<[name: string, now: string | null, steps: ReviewStep[], before: string | undefined]>([
  ["a changed line", "a\nB\nc\n", [patch("@@ -1,3 +1,3 @@", " a", "-b", "+B", " c")], "a\nb\nc\n"],
  ["a new file", "a\nb\n", [patch("@@ -0,0 +1,2 @@", "+a", "+b")], ""],
  ["a deleted file", null, [patch("@@ -1,3 +0,0 @@", "-a", "-b", "-c")], "a\nb\nc\n"],
  ["lines of another system", "a\r\nB\r\n", [patch("@@ -2 +2 @@", "-b", "+B")], "a\nb\n"],
  ["a diff that does not fit", "a\n", [patch("@@ -1 +1 @@", "-b", "+B")], undefined],
  [
    "several edits, last first",
    "3",
    [fragment("1", "2"), { kind: "snapshot", before: "2", after: "3" }],
    "1",
  ],
  ["a text written whole", "2", [{ kind: "wrote", after: "2" }], undefined],
  ["a fragment that tells its place", "x y x", [fragment("x z", "x")], undefined],
  ["one of two places", "ab b", [fragment("ab", "b")], "aab b"],
  ["a removed fragment", "a", [fragment("b", "")], undefined],
])("%s", async (_, now, steps, before) => {
  const folder = temporaryFolder();
  const path = join(folder, "file.txt");
  if (now !== null) writeFileSync(path, now);
  const file = await reconstructReviewFile(folder, path, steps);
  expect(file).toEqual(before === undefined ? undefined : { before, after: now ?? "" });
});

test("a file in an older encoding", async () => {
  const folder = temporaryFolder();
  const path = join(folder, "file.txt");
  // In Latin-1 `á` is the single byte E1, which is not valid UTF-8 before a line break. The patch
  // fits only if the file was decoded as the older encoding.
  writeFileSync(path, Buffer.from("Ol\xe1\n", "latin1"));
  const file = await reconstructReviewFile(folder, path, [patch("@@ -1 +1 @@", "-Olé", "+Olá")]);
  expect(file).toEqual({ before: "Olé\n", after: "Olá\n" });
});

test("nothing outside the folder, no endless list and no binary file", async () => {
  const folder = join(temporaryFolder(), "project");
  mkdirSync(folder);
  // Holds the same text as `file`, so the steps would fit and only its place can be the reason for
  // refusal.
  writeFileSync(join(folder, "../secret"), "2");
  writeFileSync(join(folder, "binary"), "\0");
  writeFileSync(join(folder, "file"), "2");
  // The target is relative to the link's own folder and thus leads to the file outside.
  symlinkSync("../secret", join(folder, "link"));
  const steps = [fragment("1", "2")];
  // Shows that the steps work on an allowed file; otherwise the refusals below would prove
  // nothing.
  expect(await reconstructReviewFile(folder, join(folder, "file"), steps)).toBeDefined();
  for (const [path, given] of [
    [join(folder, "../secret"), steps],
    [join(folder, "link"), steps],
    ["file", steps],
    [join(folder, "binary"), [fragment("", "")]],
    [join(folder, "file"), Array(1001).fill(fragment("2", "2"))],
    [join(folder, "file"), [fragment("x".repeat(10 * 1024 * 1024), "2")]],
    [join(folder, "file"), [{ kind: "toString" }]],
  ] as const) {
    expect(await reconstructReviewFile(folder, path, given)).toBeUndefined();
  }
});

test("a diff of several files gives each its own hunks", () => {
  // Both files have the same last part, so only the folder tells them apart.
  const diff = ["src/a.txt", "lib/a.txt"].flatMap((file) => [
    `diff --git a/${file} b/${file}`,
    `--- a/${file}`,
    `+++ b/${file}`,
    "@@ -1 +1 @@",
    "-1",
    `+${file}`,
    "\\ No newline at end of file",
  ]);
  const files = (path: string) => hunksFor(parseHunks(diff.join("\n")), path).map(({ file }) => file);
  expect(files("/x/src/a.txt")).toEqual(["src/a.txt"]);
  // No file of the diff matches with its folder, so the last part decides and both are found.
  expect(files("/x/a.txt")).toEqual(["src/a.txt", "lib/a.txt"]);
  expect(files("/x/b.txt")).toEqual([]);
  // The path is also the later text here, as each hunk adds its file's name. The hunk of
  // `lib/a.txt` would not match it, so the result shows that it was left out.
  expect(reconstructFromAfter("src/a.txt", diff.join("\n"), "src/a.txt")).toBe("1");
});
