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
  ["mkdir c; cp a c && rm a", ["a > c/a"]],
  ["mv nothing a; cp a c; echo mv a b; cat <<END\nmv a b\nEND", []],
])("what a command moves: %s", async (command, expected) => {
  const root = temporaryRepository();
  const files = ["a", "my a", "b/1", "b/x.js", "b/y.js", "twice/a", "twice/twice/a"];
  writeFiles(root, Object.fromEntries(files.map((name) => [name, ""])));
  await new Promise((resolve) => setTimeout(resolve, 50));
  const began = Date.now();
  const home = process.env.HOME;
  process.env.HOME = root;
  const moves = movesIn(command, root);
  execFileSync("bash", ["-c", `${command}\ntrue`], { cwd: root, stdio: "ignore" });
  process.env.HOME = home;
  const moved = (await movedBy(moves, began - 20)).filter(({ born, isCopy }) => born > 0 && !isCopy);
  expect(moved.map(({ from, to }) => `${relative(root, from)} > ${relative(root, to)}`).sort()).toEqual(
    expected.sort(),
  );
});
