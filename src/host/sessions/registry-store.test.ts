/*
 * Runs the session registry store against a real list file in a fresh temporary folder, with a
 * fixed clock unless a test brings its own. Tests put raw JSON in place or build it up through the
 * store, make changes, then check both the answer of each call and what the file holds afterwards.
 * Looking at the file as well as at the store matters, because the store hides entries that it
 * can't decode and adds times of use that are noted in a second file. Several tests open two
 * stores on one file to stand for separate programs.
 */
import { mkdirSync, readFileSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import type { SessionRegistryEntry } from "./registry-entry.ts";
import { createRegistryStore, type SessionRegistryStore, storedSessions } from "./registry-store.ts";
import type { SessionGoal } from "./session-goal.ts";

let folder: string;
let file: string;
let store: SessionRegistryStore;

beforeEach(() => {
  // The title made up for a session without one is translated, so the expected "Untitled session"
  // depends on this.
  setLanguage("en");
  folder = temporaryFolder();
  file = join(folder, "sessions.json");
  // A clock fixed at 500 tells made-up times from those of `entry`, which are 1 and 2.
  store = createRegistryStore({ file, now: () => 500 });
});

const entry = (fields: Partial<SessionRegistryEntry> = {}): SessionRegistryEntry => ({
  cwd: "/project",
  title: "Title",
  createdAt: 1,
  updatedAt: 2,
  ...fields,
});
const goal = (objective: string): SessionGoal => ({ version: 1, objective, status: "active" });
/**
 * Writes past the store and its lock, so a test can set up contents that the store itself would
 * refuse.
 */
const place = (sessions: unknown) => writeFileSync(file, JSON.stringify(sessions));
/**
 * The raw file, including pairs that `readRegistry` leaves out.
 */
const stored = () => JSON.parse(readFileSync(file, "utf8"));
const read = (id: string) => {
  const found = store.getEntry(id);
  if (!found) throw new Error(`no session ${id}`);
  return found;
};

test("pairs that can't be read are hidden, keep their id, and are written back as they were", () => {
  const strange = {
    future: { cwd: "/x", harness: "other", more: [1] },
    broken: "text",
    remote: { cwd: `vorq-remote://${"a".repeat(32)}` },
  };
  place({ ...strange, a: { cwd: "/project" }, last: null });
  expect([...store.readRegistry().keys()]).toEqual(["a"]);
  // Each refused call names an id that is hidden but present in the file. The store checks the
  // stored keys besides the decoded sessions; otherwise a hidden pair would be overwritten.
  expect(store.touchSession("future")).toBe(false);
  expect(store.claimRegistryEntry("future", entry())).toBe(false);
  expect(store.saveRegistry({ broken: entry() })).toBe(false);
  expect(store.replaceRegistryEntry("a", "last", entry())).toBe(false);
  expect(store.claimRegistryEntry("b", entry())).toBe(true);
  // Deleting "future" is accepted but has no effect: it is missing from the decoded list before
  // and after the change, so its stored pair counts as unchanged. Only "a" goes.
  expect(store.saveRegistry({}, ["a", "future"])).toBe(true);
  expect(stored()).toEqual({
    ...strange,
    last: null,
    b: { cwd: "/project", title: "Title", createdAt: 1, updatedAt: 2 },
  });
  // `toEqual` ignores the order of keys, so it is checked apart: stored pairs keep their places
  // and new ones follow at the end.
  expect(Object.keys(stored())).toEqual(["future", "broken", "remote", "last", "b"]);
});

test("a session without a project finds its folder after the state folder has moved", () => {
  vi.stubEnv("VORQ_STORE_ROOT", folder);
  const own = join("projectless-sessions", "a".repeat(64));
  mkdirSync(join(folder, own), { recursive: true });
  const former = join("/home/former/state", own);
  place({
    a: { cwd: former },
    tied: { cwd: former, projectMemoryScopeId: "memory" },
    b: { cwd: "/home/shop" },
  });
  // One that is tied to its folder's memory is only accessible by the path from before.
  expect(["a", "tied", "b"].map((id) => read(id).cwd)).toEqual([join(folder, own), former, "/home/shop"]);
  vi.unstubAllEnvs();
});

test("a list that has grown past what other files may hold takes new sessions", () => {
  place({ a: { cwd: "/project", kept: "x".repeat(4_300_000) } });
  expect(store.claimRegistryEntry("b", entry())).toBe(true);
  expect([...store.readRegistry().keys()]).toEqual(["a", "b"]);
});

test("in a long list a change leaves all other entries the same objects, and reads as it was written", () => {
  place({ a: { ...entry(), kept: "x".repeat(1_100_000) }, b: entry(), c: { cwd: "/project" } });
  // This first write also stores the times made up for "c", so that the pin below is left with a
  // single entry to change. The undefined goal checks that the list in memory equals what JSON
  // gives back, where such a key is gone.
  store.claimRegistryEntry("d", entry({ goal: undefined }));
  const before = store.readRegistry();
  expect(store.setSessionPinned("b", true)).toBe(true);
  const after = store.readRegistry();
  // Compares by identity, not by content: unchanged entries keep their stored value, under which
  // the decoded object is remembered.
  expect([...after.keys()].filter((id) => after.get(id) !== before.get(id))).toEqual(["b"]);
  expect(storedSessions(file)).toEqual(stored());
  // A time that was missing is not another one at each start.
  expect(stored().c).toMatchObject({ createdAt: 500, updatedAt: 500 });
});

// Two of the texts are valid JSON but no list of sessions, the third can't be parsed. Reading
// falls back to an empty list, while a change throws inside the lock, logs the reason and answers
// false before anything is written.
test.each(["[]", "{ damaged", "7"])("a file holding %s reads as empty and is never replaced", (text) => {
  writeFileSync(file, text);
  expect(store.readRegistry().size).toBe(0);
  expect(store.claimRegistryEntry("a", entry())).toBe(false);
  expect(readFileSync(file, "utf8")).toBe(text);
});

test("what is missing reads with sound values, which the next write keeps", () => {
  place({
    a: { cwd: "/project", title: "Ask @agent:reviewer now" },
    b: { cwd: "/project", goal: { odd: 1 } },
  });
  expect(read("a")).toMatchObject({ title: "Ask @reviewer now", createdAt: 500, updatedAt: 500 });
  expect(read("b").title).toBe("Untitled session");
  expect("goal" in read("b")).toBe(false);
  // Any write will do here. An entry whose title or times differ from its raw form is encoded
  // anew, which makes the made-up values last.
  store.setSessionPinned("a", false);
  expect(stored()).toMatchObject({
    a: { title: "Ask @reviewer now", createdAt: 500 },
    b: { goal: { odd: 1 } },
  });
  // Without a goal as argument the stored one is removed, even one that could not be read.
  expect(store.setSessionGoal("b")).toBe(true);
  expect(stored().b).not.toHaveProperty("goal");
});

describe("a writer that read earlier", () => {
  test("keeps a goal, a key and the flags that others stored meanwhile", () => {
    store.claimRegistryEntry("a", entry({ goal: goal("first"), raw: { own: 1 } }));
    const snapshot = read("a");
    store.setSessionGoal("a", goal("second"));
    store.saveRegistry({ a: { ...read("a"), raw: { other: 2 } } });
    store.setSessionPinned("a", true);
    // The snapshot still carries the goal "first", but that equals the goal in its own raw form,
    // so it counts as not changed by this writer and "second" stays. The flags come from the
    // stored entry whatever the save says: the pin survives and `archived` is dropped.
    expect(store.saveRegistry({ a: { ...snapshot, title: "New", archived: true } })).toBe(true);
    expect(stored().a).toMatchObject({ title: "New", own: 1, other: 2, pinned: true, goal: goal("second") });
    expect(stored().a).not.toHaveProperty("archived");
  });

  test("replaces or removes the goal when it changed it", () => {
    store.claimRegistryEntry("a", entry({ goal: goal("first") }));
    store.saveRegistry({ a: { ...read("a"), goal: goal("third") } });
    expect(read("a").goal).toEqual(goal("third"));
    // The key has to be present with the value undefined. Leaving it out would mean that the
    // writer did not touch the goal, and the stored one would stay.
    store.saveRegistry({ a: { ...read("a"), goal: undefined } });
    expect(stored().a).not.toHaveProperty("goal");
  });
});

test("a memory scope is bound once, and only by binding", () => {
  store.claimRegistryEntry("a", entry());
  // An id with a space is not valid, so it can only get into the file from outside the store.
  place({ ...stored(), odd: { cwd: "/x", projectMemoryScopeId: "with space" } });
  expect(store.saveRegistry({ a: entry({ projectMemoryScopeId: "A" }) })).toBe(false);
  expect(store.bindSessionMemoryScope("a", "A")).toBe(true);
  expect(store.bindSessionMemoryScope("a", "B")).toBe(false);
  expect(store.bindSessionMemoryScope("a", "A")).toBe(true);
  // A save that names no scope is admitted, and the merge puts the bound one back.
  expect(store.saveRegistry({ a: entry() })).toBe(true);
  expect(read("a").projectMemoryScopeId).toBe("A");
  expect(store.bindSessionMemoryScope("odd", "A")).toBe(false);
  // The entry carries the invalid id in its raw form. That passes only because the stored entry
  // holds an unreadable one too.
  expect(store.saveRegistry({ odd: { ...read("odd"), title: "Renamed" } })).toBe(true);
  expect(stored().odd).toMatchObject({ title: "Renamed", projectMemoryScopeId: "with space" });
});

test("moving to a new id keeps the flags and refuses ids that are taken or missing", () => {
  store.claimRegistryEntry("a", entry());
  store.claimRegistryEntry("taken", entry());
  store.setSessionPinned("a", true);
  expect(store.replaceRegistryEntry("a", "a", entry())).toBe(false);
  expect(store.replaceRegistryEntry("a", "taken", entry())).toBe(false);
  expect(store.replaceRegistryEntry("gone", "b", entry())).toBe(false);
  expect(store.replaceRegistryEntry("a", "b", entry({ handoff: undefined }))).toBe(true);
  // The target is a new key, so the moved session goes to the end instead of taking the place of
  // "a".
  expect([...store.readRegistry().keys()]).toEqual(["taken", "b"]);
  expect(read("b").pinned).toBe(true);
  expect(store.claimRegistryEntry("é".repeat(257), entry())).toBe(false);
});

test("archive and pin exclude each other", () => {
  store.claimRegistryEntry("a", entry());
  const flags = () => [read("a").archived, read("a").pinned];
  store.setSessionPinned("a", true);
  store.setSessionArchived("a", true);
  expect(flags()).toEqual([true, undefined]);
  // Only setting a flag clears the other one; taking away a pin that isn't there leaves the
  // archived session archived.
  store.setSessionPinned("a", false);
  expect(flags()).toEqual([true, undefined]);
  store.setSessionPinned("a", true);
  expect(flags()).toEqual([undefined, true]);
  store.setSessionArchived("a", false);
  expect(flags()).toEqual([undefined, undefined]);
});

test("one stored key is removed from every session", () => {
  place({ a: { cwd: "/a", retired: 1 }, b: { cwd: "/b" } });
  // The scope may only change by binding; the other two break the pattern of a letter followed by
  // at most 63 letters or digits, so 65 characters are one too many.
  for (const refused of ["projectMemoryScopeId", "1a", "a".repeat(65)]) {
    expect(store.scrubRawField(refused)).toBe(false);
  }
  expect(store.scrubRawField("retired")).toBe(true);
  expect(stored().a).not.toHaveProperty("retired");
  const before = readFileSync(file, "utf8");
  // Finding no holder counts as success, yet nothing is written.
  expect(store.scrubRawField("nobodyHasIt")).toBe(true);
  expect(readFileSync(file, "utf8")).toBe(before);
});

test("a verification run counts only for the command and after the last one", () => {
  const run = { outcome: "passed", ranAt: 10, durationMs: 5 } as const;
  const commit = (command: string, ranAt: number) =>
    store.commitSessionGoalVerificationRun("a", command, { ...run, ranAt });
  expect(commit("npm test", 10)).toBe("failed");
  store.claimRegistryEntry("a", entry({ goal: { ...goal("x"), verification: { command: "npm test" } } }));
  expect(commit("make", 10)).toBe("changed");
  // The command matches here, so it is the fractional time that is refused.
  expect(commit("npm test", 1.5)).toBe("failed");
  expect(commit("npm test", 10)).toBe("saved");
  // The same time again is not after the last run, so it is stale.
  expect(commit("npm test", 10)).toBe("stale");
  expect(read("a").goal?.verification?.lastRun).toEqual(run);
});

test("a handoff is changed in one step, and never when it can't be read", () => {
  const handoff = { version: 1, items: [{ text: "open point", state: "open" }] } as const;
  place({ a: { cwd: "/a" }, odd: { cwd: "/b", handoff: { version: 9 } } });
  expect(store.updateSessionHandoff("a", () => ({ ...handoff, items: [...handoff.items] }))).toBe(true);
  expect(store.updateSessionHandoff("a", () => false)).toBe(false);
  expect(read("a").handoff).toEqual(handoff);
  expect(store.updateSessionHandoff("a", () => undefined)).toBe(true);
  expect(stored().a).not.toHaveProperty("handoff");
  // Unlike an unreadable goal, an unreadable handoff can't be removed this way.
  expect(store.updateSessionHandoff("odd", () => undefined)).toBe(false);
});

test("the use of a session changes no list, and is seen by all who read it", () => {
  place({ a: { cwd: "/a", updatedAt: 1 }, b: { cwd: "/b", updatedAt: 2 } });
  const before = readFileSync(file, "utf8");
  const other = createRegistryStore({ file, now: () => 600 });
  expect([store.touchSession("a", `${process.pid}.one`), store.touchSession("gone")]).toEqual([true, false]);
  expect(readFileSync(file, "utf8")).toBe(before);
  // The list and the single entry are read on different paths, and both must add the noted time:
  // 500 in place of the stored 1.
  expect(other.readRegistry().get("a")?.updatedAt).toBe(other.getEntry("a")?.updatedAt);
  expect(other.getEntry("a")?.updatedAt).toBeGreaterThan(2);
  expect([other.workedOnBesides("two"), other.workedOnBesides(`${process.pid}.one`)]).toEqual([["a"], []]);
  // For this store the note made at 500 lies a whole day in the future, and it doesn't count as
  // present work.
  const dayBefore = createRegistryStore({ file, now: () => 500 - 86_400_000 });
  expect(dayBefore.workedOnBesides("two")).toEqual([]);
  // A note without a worker ends the work on "a"; the one on "b" names a process id that is meant
  // to belong to no running program.
  store.touchSession("a");
  store.touchSession("b", "999999999.gone");
  expect(other.workedOnBesides("two")).toEqual([]);
  // Any other write of the list also stores the times.
  store.setSessionPinned("b", true);
  // A change starts from the list with the noted times applied, so "a" differs from its stored
  // form and is written along with "b".
  expect(stored().a?.updatedAt).toBe(store.getEntry("a")?.updatedAt);
});

test("a session is found by the ids that it had before; a copy of it is another one", () => {
  const registry = createRegistryStore({ file });
  const entryOf = (id: string) =>
    registry.getEntry(id) ?? { cwd: "/p", title: "", createdAt: 1, updatedAt: 1 };
  registry.claimRegistryEntry("a", entryOf("a"));
  registry.replaceRegistryEntry("a", "b", entryOf("a"));
  // The entry read from "b" lists "a" as a former id. Claiming drops that, or "a" would lead to
  // two sessions.
  registry.claimRegistryEntry("copy", entryOf("b"));
  registry.replaceRegistryEntry("b", "c", entryOf("b"));
  expect(["a", "b", "c", "copy", "none"].map(registry.currentSessionId)).toEqual([
    "c",
    "c",
    "c",
    "copy",
    "none",
  ]);
  // With the session gone, no entry lists "a" any more, and an unknown id is answered as it is.
  registry.saveRegistry({}, ["c"]);
  expect(registry.currentSessionId("a")).toBe("a");
});

test("who was the last to work on a session is known for an hour, however much is noted", () => {
  let now = 1000;
  const [here, there] = [0, 1].map(() => createRegistryStore({ file, now: () => now })) as [
    SessionRegistryStore,
    SessionRegistryStore,
  ];
  here.claimRegistryEntry("a", entry());
  there.touchSession("a", "2.there");
  // The second note ends the work, but who did it last remains known.
  there.touchSession("a");
  const noteMuch = () => {
    for (let count = 0; count < 6000; count++) here.touchSession("b");
    // A successful write of the list is what trims the notes; touching alone only adds to them.
    here.setSessionPinned("b", true);
  };
  here.claimRegistryEntry("b", entry());
  noteMuch();
  expect(statSync(join(folder, "session-activity.jsonl")).size).toBeLessThan(1000);
  expect([here.workedOnSince("a", 1000, "1.here"), here.workedOnBesides("1.here")]).toEqual([true, []]);
  // 3,700,000 ms is just over an hour, so the next trim may forget who worked on "a". With no last
  // worker noted, the answer is false.
  now += 3_700_000;
  noteMuch();
  expect(here.workedOnSince("a", 1000, "1.here")).toBe(false);
});
