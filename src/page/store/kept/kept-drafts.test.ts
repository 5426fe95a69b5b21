/*
 * Checks how unsent texts survive a restart: each test fills a storage in memory, then builds a
 * new `keepDrafts` over it. The window's storage is fresh each time, so a start counts as a new
 * window and not as a reload, and waiting messages go back to the console.
 */
import { expect, test } from "vitest";
import { NOTHING_WRITTEN } from "../writing/writing.ts";
import { keepDrafts } from "./kept-drafts.ts";
import { memory } from "./storage.fixture.ts";

test("modes chosen in many sessions push out each other, and no text", () => {
  const storage = memory();
  const drafts = keepDrafts(storage, memory());
  drafts.keepDraft("begun", { ...NOTHING_WRITTEN, text: "um pedido longo" });
  // The 60th of these makes 61 drafts, over the limit of 60, so session 0 goes. The 70th pushes
  // out session 10, which leaves 11 to 69 and the text.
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

test("what is secret in a form lives as long as the page, and is never written down", () => {
  const storage = memory();
  const drafts = keepDrafts(storage, memory());
  const form = { script: "npm ci" };
  drafts.keepDraft("form", { ...NOTHING_WRITTEN, form, secrets: { token: "s3cret" } });
  drafts.saveDrafts();
  expect(drafts.draftOf("form").secrets).toEqual({ token: "s3cret" });
  expect(storage.getItem("draft form")).not.toContain("s3cret");
  expect(keepDrafts(storage, memory()).draftOf("form")).toMatchObject({ form });
});

test("what was written in a second window comes to the text that stands here, once", () => {
  const storage = memory();
  const text = (text: string) => JSON.stringify({ text });
  storage.setItem("draft a", text("helo wrold"));
  storage.setItem("left 1 draft a", text("rascunho da segunda"));
  // Left twice over: both prefixes are cut off, and its word already stands in the text of a, so
  // nothing is added.
  storage.setItem("left 2 left 1 draft a", text("helo"));
  storage.setItem("draft c", text("Simplifique o resto"));
  storage.setItem("left 1 draft c", text("Sim"));
  storage.setItem("left 1 follow-ups", JSON.stringify({ waiting: [["b", [{ text: "e conte" }]]] }));
  // The first start removes the left records once they are joined, so the second finds only the
  // joined drafts.
  for (const drafts of [keepDrafts(storage, memory()), keepDrafts(storage, memory())]) {
    expect(drafts.draftOf("a").text).toBe("helo wrold\n\nrascunho da segunda");
    expect(drafts.draftOf("b").text).toBe("e conte");
    expect(drafts.draftOf("c").text).toBe("Simplifique o resto\n\nSim");
  }
});

test("what was written while a session was starting returns to the console with its request", () => {
  const storage = memory();
  const drafts = keepDrafts(storage, memory());
  const picture = { path: "/a.png", width: 1, height: 1 };
  drafts.keepFollowUps("draft-1", [{ ...NOTHING_WRITTEN, text: "Begin" }]);
  drafts.keepDraft("draft-1", { ...NOTHING_WRITTEN, text: "and then", permissionMode: "bypass" });
  drafts.keepFollowUps("draft-2", [{ ...NOTHING_WRITTEN, attachments: [picture] }]);
  drafts.saveDrafts();
  // Nothing is awaited here, so the second start still finds the waiting messages in storage: they
  // are cleared in a microtask. The text must not double.
  for (const next of [keepDrafts(storage, memory()), keepDrafts(storage, memory())]) {
    expect(next.draftOf("")).toMatchObject({ text: "Begin\n\nand then", attachments: [picture] });
    expect(next.draftOf("").permissionMode).toBeUndefined();
    next.saveDrafts();
  }
});
