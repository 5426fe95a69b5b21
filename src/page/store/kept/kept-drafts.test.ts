import { expect, test } from "vitest";
import { NOTHING_WRITTEN } from "../writing/writing.ts";
import { keepDrafts } from "./kept-drafts.ts";
import { memory } from "./storage.fixture.ts";

test("modes chosen in many sessions push out each other, and no text", () => {
  const storage = memory();
  const drafts = keepDrafts(storage, memory());
  drafts.keepDraft("begun", { ...NOTHING_WRITTEN, text: "um pedido longo" });
  for (let count = 0; count < 70; count++) {
    drafts.keepDraft(`session ${count}`, { ...NOTHING_WRITTEN, permissionMode: "always-ask" });
  }
  drafts.saveDrafts();
  const next = keepDrafts(storage, memory());
  expect(next.draftOf("begun").text).toBe("um pedido longo");
  expect([9, 69].map((count) => next.draftOf(`session ${count}`).permissionMode)).toEqual([
    undefined,
    "always-ask",
  ]);
});
