/*
 * Checks which full paths are read out of a command's text when it starts in /p. Where a variable
 * or the length leaves a doubt, the expected list is empty.
 */
import { expect, test } from "vitest";
import { filesNamedBy } from "./command-text.ts";

test.each([
  ["touch a.txt b/c.txt && npm test > out.log 2>&1", ["/p/a.txt", "/p/b/c.txt", "/p/out.log"]],
  ["ls | tee list; sed -i 's/x/> mine/' a-b.txt", ["/p/list", "/p/a-b.txt"]],
  ["rm -f .env; rm -rf dist", ["/p/.env"]],
  ["git mv a.txt b.txt; git rm --cached mine.md", ["/p/a.txt", "/p/b.txt"]],
  ["cat > a.md <<'END'\n> mine.md\nEND", ["/p/a.md"]],
  [
    "cat <<-'END' > a.md; touch b\n> mine.md\n\tEND\ncat <<E >> c\nE\ntouch d",
    ["/p/a.md", "/p/b", "/p/c", "/p/d"],
  ],
  ["wc mine.md; cat mine.md # > mine.md", []],
  ['cd /q && echo 1 >> "my notes.md"; (cd docs; touch a); touch b', ["/q/my notes.md", "/q/docs/a", "/q/b"]],
  ['cd "$DOCS" && echo 1 > mine.md', []],
  ['echo "a > mine.md" > "$OUT"', []],
])("the files that a command plainly writes: %s", (command, files) => {
  expect(filesNamedBy(command, "/p")).toEqual(files);
});

test("a script of thousands of lines holds nothing up: what it writes counts as unclear", () => {
  // Eight characters times 5000 make 40,000, more than the limit of 32,768, so the text is never
  // split into commands.
  expect(filesNamedBy("touch a\n".repeat(5000), "/p")).toEqual([]);
});
