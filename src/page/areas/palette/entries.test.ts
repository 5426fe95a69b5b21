/*
 * Checks the order in which `entriesFor` returns matches, with small made-up sources. Each case
 * gives its input in an order that would be wrong as a result, so passing depends on the ranking
 * and not on the order given.
 */
import { expect, test } from "vitest";
import type { SessionMeta } from "../../../shared/protocol/agent-events.ts";
import { entriesFor } from "./entries.ts";

test("all sessions of a name can be found, the older ones below what was said in others", () => {
  const session = (id: string, title: string): SessionMeta => ({
    ...{ id, title, cwd: "/shop", status: "idle", createdAt: 1, updatedAt: 1 },
  });
  const named = Array.from({ length: 30 }, (_, index) => session(`s${index}`, `Freight ${index}`));
  const other = session("other", "Checkout");
  // Its turn index is above 0 and it has a match, so it isn't dropped as a repetition of the
  // title.
  const hit = {
    ...{ sessionId: "other", messageId: "m", title: "Checkout", cwd: "/shop", role: "user" as const, at: 1 },
    ...{ turnIndex: 2, snippet: "freight", offset: 0, length: 7, matches: 1, more: false, named: false },
  } as const;
  const entries = entriesFor("freight", {
    ...{ actions: [], sessions: [...named, other], current: [], hits: [hit], chats: [] },
  });
  const ids = entries.map((entry) => (entry.kind === "session" || entry.kind === "hit" ? entry.meta.id : ""));
  // The 8 mirrors `FIRST_SESSIONS` in the tested module: eight names, the hit, then the other 22.
  // Change both together.
  expect(ids).toEqual([...named.slice(0, 8), other, ...named.slice(8)].map(({ id }) => id));
});

test("what is called as one types comes before what only has to do with it", () => {
  const action = (label: string, keywords = "") => ({
    ...{ label, keywords, icon: "right" as const, detail: "", act() {} },
  });
  // The first action has "dark" only among its keywords and the third in its label, so they must
  // swap places; "Send" matches nowhere and disappears.
  const actions = [action("Change the theme", "dark light"), action("Send"), action("Dark theme")];
  const found = entriesFor("dark", { actions, sessions: [], current: [], hits: [], chats: [] });
  expect(found.map((entry) => entry.kind === "action" && entry.action.label)).toEqual([
    ...["Dark theme", "Change the theme"],
  ]);
});

test("a session that is called as one types comes before those whose folder is", () => {
  const session = (id: string, title: string): SessionMeta => ({
    ...{ id, title, cwd: "/home/ana/shop", status: "idle", createdAt: 1, updatedAt: 1 },
  });
  // Both folders contain "home", so both sessions are found, but only the second has it in its
  // title.
  const sessions = [session("new", "Checkout"), session("old", "Change the home page")];
  const found = entriesFor("home", { actions: [], sessions, current: [], hits: [], chats: [] });
  expect(found.map((entry) => entry.kind === "session" && entry.meta.id)).toEqual(["old", "new"]);
});
