/*
 * Checks how a page's unsent data gets from one workbench to the next, using real files in a
 * temporary store folder. Every test ends in next(), which releases a storage and opens another
 * that takes over its entries. A disk that refuses to write is played in two ways:
 * writePrivateFile throws once, or the folder is removed under an open storage.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { writePrivateFile } from "../../host/files/private-file.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { PageStorage } from "./page-storage.ts";

// With spy the real function still runs, so files are written as usual until a test replaces a
// single call.
vi.mock("../../host/files/private-file.ts", { spy: true });

const ended = 999_999_999;

/** What the next workbench finds. */
async function next(storage: PageStorage): Promise<Record<string, string>> {
  // The file carries the id of this process, which is still running, so the next open() gets it
  // only if its claim has been let go.
  storage.release();
  return (await PageStorage.open()).entries();
}

test("what every window that has ended had kept is there for the next one, and stays with one that runs", async () => {
  const folder = join(temporaryStore(), "windows");
  mkdirSync(folder);
  const leave = (owner: number, minutes: number, entries: [string, string | null][]) => {
    const file = join(folder, `${owner}-${crypto.randomUUID()}.jsonl`);
    // The last line is broken off, as when a process dies while writing. It is no JSON array, so
    // reading has to skip it.
    writeFileSync(file, `${entries.map((entry) => JSON.stringify(entry)).join("\n")}\n["cut o`);
    // Files are taken over by their time of change, newest first, which utimesSync sets in
    // seconds.
    utimesSync(file, Date.now() / 1000 - minutes * 60, Date.now() / 1000 - minutes * 60);
  };
  leave(ended, 2, [
    ["a", "first"],
    ["only here", "1"],
    ["gone", "2"],
    ["gone", null],
  ]);
  // One minute old, this file comes first with index 0 and gives "a". The older file's different
  // "a" has index 1 and becomes "left 1 a".
  leave(ended, 1, [
    ["a", "second"],
    ["same", "3"],
  ]);
  // Another program has got the process id.
  leave(process.ppid, 3, [["last", "4"]]);
  const storage = await PageStorage.open();
  const all = { a: "second", same: "3", "left 1 a": "first", "only here": "1", last: "4" };
  expect(storage.entries()).toEqual(all);
  expect((await PageStorage.open()).entries()).toEqual({});
  // Taking over removes the three old files, and the second workbench found and kept nothing, so
  // it has written none.
  expect(readdirSync(folder)).toHaveLength(1);
  storage.keep("a", "third");
  storage.keep("same", null);
  const { same: _, ...left } = all;
  expect(await next(storage)).toEqual({ ...left, a: "third" });
});

test("a workbench that was open for a moment beside another doesn't count as the last one", async () => {
  temporaryStore();
  const [first, second] = [await PageStorage.open(), await PageStorage.open()];
  first.keep("panes", "two");
  // The pauses keep the times of change apart. The first workbench is released last, so its file
  // is the newer one and its "panes" keeps the plain name.
  await setTimeout(20);
  second.keep("panes", "one");
  second.release();
  await setTimeout(20);
  expect((await next(first)).panes).toBe("two");
});

test("a text that is written for hours doesn't fill the disk", async () => {
  const folder = join(temporaryStore(), "windows");
  const storage = await PageStorage.open();
  // About 8.5 million bytes in all. Once the file passes some 4.2 million it is rewritten with
  // just the newest text, of at most 150,000.
  for (let count = 0; count < 60; count++) storage.keep("draft a", `${count} `.repeat(50_000));
  const [name = ""] = readdirSync(folder);
  expect(readFileSync(join(folder, name)).length).toBeLessThan(5_000_000);
  expect((await next(storage))["draft a"]).toMatch(/^59 /);
});

test("what was sent after a start on a full disk doesn't come back", async () => {
  const folder = join(temporaryStore(), "windows");
  const before = await PageStorage.open();
  before.keep("a", "sent later");
  before.release();
  // Set after release(), which writes through the same function and would have used up the one
  // failure.
  vi.mocked(writePrivateFile).mockImplementationOnce(() => {
    throw new Error("ENOSPC");
  });
  const storage = await PageStorage.open();
  expect(storage.entries()).toEqual({ a: "sent later" });
  // What is not stored anew yet still belongs to this workbench alone.
  expect((await PageStorage.open()).entries()).toEqual({});
  // The storage is behind, so this rewrites the whole file and then removes the old one, from
  // which "a" would otherwise return.
  storage.keep("a", null);
  expect(readdirSync(folder)).toHaveLength(1);
  expect(await next(storage)).toEqual({});
});

test("what a full disk has refused is there after the end, if there is room again", async () => {
  const folder = join(temporaryStore(), "windows");
  const storage = await PageStorage.open();
  rmSync(folder, { recursive: true });
  expect(storage.keep("a", "refused")).toBe(false);
  mkdirSync(folder);
  expect(await next(storage)).toEqual({ a: "refused" });
});

test("what a disk refuses is written down with the next text", async () => {
  const folder = join(temporaryStore(), "windows");
  const storage = await PageStorage.open();
  rmSync(folder, { recursive: true });
  storage.keep("a", "refused");
  mkdirSync(folder);
  // After a refusal the whole map is written instead of one line, which brings "a" along.
  storage.keep("b", "taken");
  expect(await next(storage)).toEqual({ a: "refused", b: "taken" });
});
