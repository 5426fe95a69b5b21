/*
 * Runs the name and chapter keepers together through `tellKeepers`, against files in a temporary
 * store, in the sequences copy, prepare then move, and forget.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryStore } from "../../files/temporary-folder.fixture.ts";
import { chapterKeeper, readSessionChapters, setSessionChapter } from "./session-chapters.ts";
import { tellKeepers } from "./session-keeper.ts";
import { nameKeeper, readSessionNames, setSessionName } from "./session-names.ts";

test("names and marks follow a session to its copy or its new id, and are forgotten with it", async () => {
  const root = temporaryStore();
  const sessions = { a: { cwd: "/", title: "Plan" }, b: { cwd: "/", title: "Plan (2)" } };
  writeFileSync(join(root, "sessions.json"), JSON.stringify(sessions));
  // Stands first in the list and fails in both ways, by a synchronous throw and by a rejected
  // promise; the keepers after it must still do their work.
  const broken = {
    forget: () => {
      throw new Error("broken");
    },
    move: () => Promise.reject(new Error("broken")),
  };
  const keepers = [broken, nameKeeper, chapterKeeper];
  for (const turnIndex of [0, 1, 2, 3]) setSessionChapter("a", { turnIndex }, "mark");
  const marks = (sessionId: string) => readSessionChapters(sessionId).map(({ turnIndex }) => turnIndex);

  await tellKeepers(keepers, (keeper) => keeper.copy?.("a", "copy", 3));
  // "Plan (2)" is the title of session b, so the copy gets the next number.
  expect([readSessionNames().get("copy"), marks("copy")]).toEqual(["Plan (3)", [0, 1, 2]]);
  setSessionName("a", "Mine");
  await tellKeepers(keepers, (keeper) => keeper.prepare?.("a", "next", 2));
  // `prepare` has already stored the same records under "next"; the move accepts a target that is
  // equal and then only has to delete the source.
  await tellKeepers(keepers, (keeper) => keeper.move?.("a", "next", 2));
  expect([readSessionNames().get("next"), marks("next"), marks("a")]).toEqual(["Mine", [0, 1], []]);
  expect(readSessionNames().has("a")).toBe(false);
  await tellKeepers(keepers, (keeper) => keeper.forget("next"));
  expect([readSessionNames().get("next"), marks("next")]).toEqual([undefined, []]);
});
