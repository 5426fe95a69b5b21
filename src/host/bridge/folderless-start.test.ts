/*
 * Exercises the three outcomes of preparing a start: a private folder derived from the draft id,
 * the untouched parameters, or an error that leaves no folder behind. Before each test, root
 * receives the store that the fixture provides, so the last test can look on disk for what must be
 * missing.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { temporaryStore } from "../files/temporary-folder.fixture.ts";
import { prepareProjectlessStart } from "./folderless-start.ts";

let root: string;
beforeEach(() => {
  root = temporaryStore();
});

const start = { cwd: "", draftId: "d1", prompt: "hello" };

test("a start without a folder gets its own, the same for the same draft", () => {
  const prepared = prepareProjectlessStart({ ...start, git: { worktree: true } }) as typeof start;
  expect(prepared).toEqual({ ...start, cwd: expect.stringMatching(/projectless-sessions.[0-9a-f]{64}$/) });
  expect(existsSync(prepared.cwd)).toBe(true);
  expect(prepareProjectlessStart(start)).toEqual(prepared);
});

// toBe asks for the very same object. The last row lacks cwd, which differs from the empty cwd
// that requests a folder.
test.each([{ ...start, sessionId: "s" }, { ...start, cwd: "/shop" }, { draftId: "d1" }])(
  "%j has its folder already",
  (params) => expect(prepareProjectlessStart(params)).toBe(params),
);

test.each([
  [{ ...start, draftId: " " }, "Invalid draft identifier."],
  [{ ...start, draftId: "d".repeat(513) }, "Invalid draft identifier."],
  [{ ...start, prompt: " " }, "Empty message."],
])("%j is refused and leaves nothing", (params, message) => {
  expect(() => prepareProjectlessStart(params)).toThrow(message);
  expect(existsSync(join(root, "projectless-sessions"))).toBe(false);
});
