/*
 * Checks which places `tooHeavy` picks, from made-up paths and sizes without touching the disk.
 */
import { expect, test } from "vitest";
import { MAX_NEW_BYTES, tooHeavy } from "./new-files.ts";

const MEGABYTE = 1024 * 1024;
/**
 * Spreads the files over 50 subfolders, so index 51 in "src/" becomes "src/1/51".
 */
const files = (folder: string, count: number, size: number) =>
  Array.from({ length: count }, (_, index): [string, number] => [`${folder}${index % 50}/${index}`, size]);

// The cost per file matters: 90,000 packages of 800 bytes are only 72 million bytes, but 4096 more
// for each makes about 440 million, above the limit.
test.each([
  ["many small files", [...files("src/", 20_000, 800), ["notes", 1]], []],
  [
    "installed packages",
    [...files("app/node_modules/", 90_000, 800), ...files("app/src/", 900, 800)],
    ["app/node_modules/"],
  ],
  [
    "a build beside pictures",
    [...files("out/", 900, MEGABYTE), ...files("raw/", 300, 3 * MEGABYTE)],
    ["out/", "raw/"],
  ],
  [
    "two heavy folders, one beside sources",
    [...files("app/build/", 400, MEGABYTE), ...files("app/src/", 900, 800), ...files("raw/", 300, MEGABYTE)],
    ["app/build/", "raw/"],
  ],
  [
    "a few large files",
    [
      ["a", 90 * MEGABYTE],
      ["b", 99 * MEGABYTE],
      ["c/d", 80 * MEGABYTE],
      ["e", 1],
    ],
    ["b"],
  ],
  ["too many small files at the top", [...Array(90_000).keys()].map((name) => [String(name), 10]), []],
] as [string, [string, number][], string[]][])(
  "of %s, as little as possible is left out",
  (_, sizes, leftOut) => {
    // The order counts too, heaviest first: "out/" and "raw/" both hold 900 MB, but "out/" has
    // more files.
    expect(tooHeavy(new Map(sizes), MAX_NEW_BYTES)).toEqual(leftOut);
  },
);
