/*
 * Checks the order in which files match a typed text, which files a walk of a real folder finds,
 * and how long its list is reused.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { listFiles, rankFiles, searchFilesOnDisk } from "./file-search.ts";
import { temporaryFolder } from "./temporary-folder.fixture.ts";

let root: string;

beforeEach(() => {
  root = temporaryFolder();
});
afterEach(() => {
  vi.useRealTimers();
});

function write(...files: string[]) {
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "");
  }
}

// For "read", README.md scores 1000 - 0.18 and docs/reader.md 1000 - 2.28, since both names start
// with it. It stands at index 2 in "thread.txt", which gives 800 - 2 - 2.28, and r/e/a/d.ts has
// three gaps: 300 - 12 - 6.2. Blank text leaves only depth and length, where equal scores keep the
// order of the input.
test.each([
  ["read", ["README.md", "docs/reader.md", "lib/thread.txt", "r/e/a/d.ts"]],
  ["  ", ["README.md", "lib/thread.txt", "docs/reader.md", "r/e/a/d.ts"]],
  ["lib/th", ["lib/thread.txt"]],
  ["dmd", ["README.md", "docs/reader.md"]],
  ["readz", []],
])("%j finds %j", (query, expected) => {
  const files = ["lib/thread.txt", "docs/reader.md", "r/e/a/d.ts", "README.md"];
  const found = rankFiles(
    files.map((relative) => ({ path: relative, relative })),
    query,
  );
  expect(found.map(({ relative }) => relative)).toEqual(expected);
});

test("accents don't matter, also where they are characters of their own, as in names from a Mac", () => {
  const names = ["dados/Análise.ipynb", "dados/ana\u0301lise-2.ipynb"];
  const find = (query: string) =>
    rankFiles(
      names.map((relative) => ({ path: relative, relative })),
      query,
    ).map(({ relative }) => relative);
  expect(find("analise")).toEqual(names);
  expect(find("ANÁLISE-")).toEqual([names[1]]);
});

test("searches everything but what was built or installed, and no link twice", async () => {
  write("a.ts", ".hidden/b.ts", "out", "src/build/c.ts", "node_modules/d/e.ts", "src/f.ts");
  const elsewhere = temporaryFolder();
  writeFileSync(join(elsewhere, "g.ts"), "");
  // Leads back to the root, whose real path counts as visited from the start.
  symlinkSync(root, join(root, "src", "loop"));
  symlinkSync(elsewhere, join(root, "linked"));
  // The same target as the link above it, which is met first because the walk goes breadth first.
  symlinkSync(elsewhere, join(root, "src", "linked"));
  symlinkSync(join(root, "nowhere"), join(root, "broken"));
  const found = await searchFilesOnDisk(root, "");
  expect(found.map(({ relative }) => relative).sort()).toEqual([
    ".hidden/b.ts",
    "a.ts",
    "linked/g.ts",
    "src/f.ts",
  ]);
  expect(found[0]?.path).toBe(join(root, "a.ts"));
  // A limit below one is raised to one.
  expect(await searchFilesOnDisk(root, "", 0)).toHaveLength(1);
});

test("a walk serves the searches of the next 15 seconds", async () => {
  // Only the date is faked, so that reading the disk still finishes by itself.
  vi.useFakeTimers({ toFake: ["Date"] });
  expect(await listFiles(root)).toEqual([]);
  write("new.ts");
  vi.advanceTimersByTime(14_999);
  expect(await listFiles(root)).toEqual([]);
  // At exactly 15,000 ms the list is no longer fresh, and the folder is walked again.
  vi.advanceTimersByTime(1);
  expect(await listFiles(root)).toHaveLength(1);
  write("newer.ts");
  // Sets the clock back an hour. Only the absolute difference shows the list as stale; a negative
  // age would pass as fresh.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(await listFiles(root)).toHaveLength(2);
});
