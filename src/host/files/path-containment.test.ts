/*
 * Builds a real folder tree with links in a temporary place and asks the path functions where
 * paths lead. The links are made once, when the module loads, and the tests share them; the last
 * test adds a folder of its own to the same project. Some links stay inside, some lead out, and
 * some point to nothing or to themselves, so an answer by name alone would differ from the
 * system's.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { fileAt, isInsideProject, pathInside } from "./path-containment.ts";

const base = realpathSync(mkdtempSync(join(tmpdir(), "vorq-test-")));
const project = join(base, "app");
afterAll(() => rmSync(base, { recursive: true, force: true }));

mkdirSync(join(project, "src/deep"), { recursive: true });
mkdirSync(join(base, "other/deep"), { recursive: true });
// Read from "src", where the link stands, so it leads back to "src" itself: "src/same/deep" is
// "src/deep".
symlinkSync("../src", join(project, "src/same"));
symlinkSync(join(base, "other/deep"), join(project, "out"));
symlinkSync("../new-file", join(project, "dangling"));
symlinkSync("src/new-file", join(project, "dangling-inside"));
// Leads to itself, so following it ends only at `MAX_LINKS`, with no place as the answer.
symlinkSync("loop", join(project, "loop"));
symlinkSync("src/deep", join(project, "alias"));
symlinkSync(project, join(base, "link-to-app"));

test.each([
  [".", true],
  ["", true],
  ["src/new/file", true],
  ["../app/src", true],
  [join(project, "src"), true],
  [join(base, "link-to-app/src"), true],
  ["src/same/deep", true],
  ["dangling-inside", true],
  ["..", false],
  ["../app-2", false],
  ["..hidden", false],
  ["out/x", false],
  // The system follows the link first, so ".." is the parent of the link's target.
  ["out/../secret", false],
  // The link's target does not exist, but writing through the link would create it outside.
  ["dangling", false],
  ["dangling/x", false],
  ["/", false],
  // For the system this is "src/out/x", for a program that shortens the path first it is the link "out".
  ["alias/../out/x", false],
  ["loop/x", false],
])("%j inside: %s", (path, inside) => {
  expect(isInsideProject(path, project)).toBe(inside);
  // The folder may itself be named through a link; both sides are resolved before they are
  // compared.
  expect(isInsideProject(path, join(base, "link-to-app"))).toBe(inside);
});

test("a path that no system opens is inside of no folder, and is not followed for minutes", () => {
  // 400,000 characters, beyond the limit on every platform, so the walk never starts.
  expect(isInsideProject("a/".repeat(200_000), project)).toBe(false);
});

test("what each process finds in another place is inside of no folder", () => {
  expect(isInsideProject("/proc/self/cwd/x", process.cwd())).toBe(false);
});

test("tells where a path leads", () => {
  expect(pathInside("src/same/deep/../x", project)).toBe(join("src", "x"));
});

test("a name means the file whose accents are written otherwise, and a link under such a name counts", () => {
  const [typed, fromMac] = ["Gr\u00f6\u00dfe", "Gro\u0308\u00dfe"];
  mkdirSync(join(project, fromMac));
  writeFileSync(join(project, fromMac, `${fromMac}.md`), "");
  symlinkSync(base, join(project, fromMac, "u\u0308ber"));
  expect(fileAt(`${typed}/${typed}.md`, project)).toBe(join(project, fromMac, `${fromMac}.md`));
  // The folder takes its stored spelling, while the new file's name matches nothing and stays as
  // typed.
  expect(fileAt(`${typed}/neu-${typed}.md`, project)).toBe(join(project, fromMac, `neu-${typed}.md`));
  // The composed name finds the decomposed link, which leads to `base`, above the project.
  expect(isInsideProject(`${typed}/\u00fcber/x`, project)).toBe(false);
});
