/*
 * Checks names and marks against real files in a store that is new for each test: which ids and
 * titles are accepted, what a move or copy carries along, and what a damaged file does to reads
 * and writes.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryStore } from "../../files/temporary-folder.fixture.ts";
import {
  copySessionChapters,
  moveSessionChapters,
  readSessionChapters,
  setSessionChapter,
} from "./session-chapters.ts";
import { forkedTitle, moveSessionName, readSessionNames, setSessionName } from "./session-names.ts";

let root: string;
beforeEach(() => {
  root = temporaryStore();
});

test("a name is trimmed, follows its session, and never displaces another", () => {
  expect(setSessionName("a", "  Login ")).toBe(true);
  expect(setSessionName("b", "Other")).toBe(true);
  expect(moveSessionName("a", "c")).toBe(true);
  // Session b holds a different record, so the move is refused and c keeps its name, as the last
  // line confirms.
  expect(moveSessionName("c", "b")).toBe(false);
  expect(setSessionName("b", " ")).toBe(true);
  expect([...readSessionNames()]).toEqual([["c", "Login"]]);
});

test.each(["", "constructor", "__proto__", "x".repeat(513)])(
  "an id that can't be a key is refused: %j",
  (id) => {
    expect(setSessionName(id, "name")).toBe(false);
    expect(setSessionChapter(id, { turnIndex: 0 }, "title")).toBeNull();
  },
);

test("a file that can't be read is never written over", () => {
  const file = join(root, "session-names.json");
  // Reading gives no names, while a change is refused, which leaves the damaged text in place.
  writeFileSync(file, "{ broken");
  expect(setSessionName("a", "name")).toBe(false);
  expect(readSessionNames().size).toBe(0);
  expect(readFileSync(file, "utf8")).toBe("{ broken");
});

// A number is only cut off after white space, so "(2)" counts as a whole title and gets a second
// number. A blank title comes back as it was.
test.each([
  ["Fix login", [], "Fix login (2)"],
  ["Fix login (2)", ["Fix login (2)"], "Fix login (3)"],
  ["(2)", [], "(2) (2)"],
  [" ", [], " "],
])("a copy of %j", (base, taken, title) => expect(forkedTitle(base, taken)).toBe(title));

test("marks are listed as one reads, cleaned, limited, and go along with the session", () => {
  setSessionChapter("a", { turnIndex: 1, partId: "p" }, "part");
  setSessionChapter("a", { turnIndex: 3 }, "third");
  // Set last but listed first: the mark of a whole turn comes before those of its parts.
  setSessionChapter("a", { turnIndex: 1 }, "\n## The `whole` **turn**\nmore");
  expect(readSessionChapters("a").map((chapter) => chapter.title)).toEqual([
    "The whole turn",
    "part",
    "third",
  ]);

  expect(copySessionChapters("a", "copy", 2)).toBe(true);
  expect(readSessionChapters("copy")).toHaveLength(2);
  // Both marks of turn 1 lie outside the first turn, so nothing reaches "next", yet the source is
  // emptied all the same.
  expect(moveSessionChapters("a", "next", 1)).toBe(true);
  expect(readSessionChapters("next")).toEqual([]);
  expect(readSessionChapters("a")).toEqual([]);

  // Turns 0 to 49 fill the session. A 51st mark is refused, a rename at the limit works, and a
  // removal leaves 49.
  for (let turnIndex = 0; turnIndex < 50; turnIndex++) setSessionChapter("full", { turnIndex }, "t");
  expect(setSessionChapter("full", { turnIndex: 50 }, "t")).toBeNull();
  expect(setSessionChapter("full", { turnIndex: 3 }, "new")?.[3]?.title).toBe("new");
  expect(setSessionChapter("full", { turnIndex: 3 }, "")).toHaveLength(49);
});
