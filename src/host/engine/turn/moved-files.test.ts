/*
 * Compares what `movesIn` reads out of a shell command, and `movedBy` then confirms, with what
 * bash really does in a temporary repository. `movesIn` has to be called before the command runs,
 * while the files are still in their old places.
 */
import { execFileSync } from "node:child_process";
import { relative } from "node:path";
import { expect, test } from "vitest";
import { temporaryRepository, writeFiles } from "../../git/git.fixture.ts";
import { movedBy, movesIn } from "./moved-files.ts";

test.each([
  ["mv a b/c.txt; ls", ["a > b/c.txt"]],
  ["mkdir -p d && mv -f \"$HOME/my a\" b/'1' d 2>/dev/null", ["my a > d/my a", "b/1 > d/1"]],
  ['cd "$PWD" && cd b && mv ?.* ..', ["b/x.js > x.js", "b/y.js > y.js"]],
  // The folder holds one of its own name.
  ["mv twice once", ["twice/twice/a > once/twice/a", "twice/a > once/a"]],
  ["mv twice b/", ["twice/twice/a > b/twice/twice/a", "twice/a > b/twice/a"]],
  ["mv a c; mv c d", ["a > c", "c > d"]],
  ["mkdir c; mv a c/; mv c/a d", ["a > c/a", "c/a > d"]],
  ["touch b/new; mv b c; mv c/1 d", ["b/1 > c/1", "b/x.js > c/x.js", "b/y.js > c/y.js", "c/1 > d"]],
  ["cat <<'END' > c\nmv a b\nEND\nmv *y*a d", ["my a > d"]],
  [`mv ${"*a".repeat(30)}b d`, []],
  ["mkdir c; cp a c && rm a", ["a > c/a"]],
  ["mv nothing a; cp a c; echo mv a b; cat <<END\nmv a b\nEND", []],
])("what a command moves: %s", async (command, expected) => {
  const root = temporaryRepository();
  // The name of a hundred letters is for the row with thirty `*a`: it never matches, and a matcher
  // that tries every split would hardly come to an end.
  const files = ["a", "my a", "b/1", "b/x.js", "b/y.js", "twice/a", "twice/twice/a", "a".repeat(100)];
  writeFiles(root, Object.fromEntries(files.map((name) => [name, ""])));
  // Makes the files at least some 30 ms older than the limit `began - 20`, to tell them from those
  // that the command itself creates, such as `b/new`.
  await new Promise((resolve) => setTimeout(resolve, 50));
  const began = Date.now();
  const home = process.env.HOME;
  // Both `movesIn` and bash, which inherits the environment, must resolve `$HOME` to the
  // repository.
  process.env.HOME = root;
  const moves = movesIn(command, root);
  // The last line `true` gives exit code 0 even where an `mv` fails, as with `mv nothing a`;
  // otherwise `execFileSync` would throw.
  execFileSync("bash", ["-c", `${command}\ntrue`], { cwd: root, stdio: "ignore" });
  process.env.HOME = home;
  const moved = (await movedBy(moves, began - 20)).filter(({ born, isCopy }) => born > 0 && !isCopy);
  expect(moved.map(({ from, to }) => `${relative(root, from)} > ${relative(root, to)}`).sort()).toEqual(
    expected.sort(),
  );
});

test("thousands of files that a command moves and changes", async () => {
  const root = temporaryRepository();
  const files = Array.from({ length: 1500 }, (_, number) => `site/${number}`);
  writeFiles(root, Object.fromEntries(files.map((name) => [name, "1"])));
  const moves = movesIn("mv site pages", root);
  // `sed -i` puts a new file in the place of each moved one, yet all 1500 still have to be
  // reported with a time of birth.
  execFileSync("bash", ["-c", "mv site pages; sed -i s/1/2/ pages/*"], { cwd: root });
  const moved = await movedBy(moves, Date.now());
  expect(moved.filter(({ born }) => born > 0)).toHaveLength(files.length);
});
