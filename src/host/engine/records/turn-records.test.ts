/*
 * Checks how turns are numbered and how their records survive on disk. The numbering functions run
 * on small maps built by hand, while the log works in a temporary folder. There a second `TurnLog`
 * on the same folder shows what can be read from the file alone, so that a change in memory and
 * the line written for it can be compared.
 */
import { appendFileSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { getEntry, readRegistry } from "../../sessions/registry-store.ts";
import { carryOverTurns } from "./carry-over-turns.ts";
import { TurnLog } from "./turn-log.ts";
import {
  beforeTurn,
  harnessTurn,
  recordedTurn,
  shownTurn,
  type TurnRecord,
  withNews,
  withoutTurn,
} from "./turn-records.ts";

// The carry-over test redirects the store through the environment, which would otherwise reach
// later tests.
afterEach(() => vi.unstubAllEnvs());

/**
 * Forty hexadecimal digits pass the log's check for 7 to 64 of them; other values are dropped at
 * reading.
 */
const commit = "a".repeat(40);
const openLog = () => {
  const folder = temporaryFolder();
  return { folder, turns: new TurnLog(() => folder) };
};

test.each([
  [[], 2, 2],
  [[2], 1, 1],
  [[2], 2, 3],
  [[0, 1, 3], 0, 2],
  [[0, 1, 3], 1, 4],
])("with %j hidden, the message shown as %i is number %i of the conversation", (hidden, shown, harness) => {
  // With 0, 1 and 3 hidden, shown 1 becomes 2 and then 3 by passing the first two, and 4 by
  // passing 3; the way back subtracts those three again.
  const records = new Map<number, TurnRecord>(hidden.map((turn) => [turn, { display: null }]));
  records.set(9, { display: "shown" });
  expect([harnessTurn(records, shown), shownTurn(records, harness)]).toEqual([harness, shown]);
});

test("the next message follows the last known one, whatever a page still counts", () => {
  const records = new Map<number, TurnRecord>([
    [0, {}],
    [1, { display: null }],
  ]);
  // The next free number is 2. Shown 1 passes the hidden record and gives 2 as well, while shown 5
  // would give 6 and is cut to 2.
  expect([undefined, 0, 1, 5].map((shown) => recordedTurn(records, shown))).toEqual([2, 0, 2, 2]);
  expect([undefined, 7].map((shown) => recordedTurn(new Map(), shown))).toEqual([undefined, 7]);
});

test("who goes back remembers the files of the turns that are gone", () => {
  const records = new Map<number, TurnRecord>([
    [0, { replacedPaths: ["/a"] }],
    [1, { commit }],
  ]);
  expect([...beforeTurn(records, 1, ["/b"])]).toEqual([[0, { replacedPaths: ["/a", "/b"] }]]);
  const edited = beforeTurn(records, 0, ["/b"]);
  expect([...edited]).toEqual([[0, { waiting: true, keptPaths: ["/b"] }]]);
  // The first request was stopped before the agent had it.
  const sent = new Map([[0, withNews(edited.get(0), { mode: "build", unsent: "a slip" })]]);
  // The kept files went from the waiting record to the new request; withdrawing that hands them to
  // a waiting record again.
  expect(withoutTurn(sent, 0).get(0)?.keptPaths).toEqual(["/b"]);
});

test("a log is read as it was written, also by the next host and after half a line", () => {
  const { folder, turns } = openLog();
  const next = () => [...new TurnLog(() => folder).read("s")];
  turns.begin("s", 0, { mode: "build", unsent: "one" });
  turns.sent("s", 0);
  turns.add("s", 0, { commit });
  turns.begin("s", 1, { mode: "plan", unsent: "two" });
  turns.begin("s", 2, { mode: "build", display: null });
  expect(next()).toEqual([...turns.read("s")]);
  turns.withdraw("s", 1);
  const records = [
    [0, { mode: "build", commit }],
    [1, { mode: "build", display: null }],
  ];
  expect([[...turns.read("s")], next()]).toEqual([records, records]);

  // Texts of the same message are joined by position, and another message id starts over, so
  // "gone" leaves no trace.
  const write = (message: string, ...texts: string[]) => turns.add("w", 0, { writing: { message, texts } });
  turns.begin("w", 0, {});
  write("1", "gone");
  write("2", "It be");
  write("2", "gins", "and");
  write("2", "", " goes on");
  const writing = { message: "2", texts: ["It begins", "and goes on"] };
  expect([turns.read("w").get(0), new TurnLog(() => folder).read("w").get(0)]).toEqual([
    { writing },
    { writing },
  ]);
  turns.remove("w");

  const [name = ""] = readdirSync(folder);
  // The torn line changes the file's size, so `begin` reads the file anew; the piece must not
  // swallow the line after it.
  appendFileSync(join(folder, name), '{"turn":1,"comm');
  turns.begin("s", 2, { mode: "plan" });
  expect(next()).toEqual([...records, [2, { mode: "plan" }]]);
  // An id that is not hexadecimal and a path that is not text are dropped, and a negative turn is
  // skipped, so turn 0 keeps what it had.
  appendFileSync(join(folder, name), '{"turn":0,"commit":"--upload-pack=x","paths":[7]}\n{"turn":-1}\n');
  expect(next()).toEqual([...records, [2, { mode: "plan" }]]);
});

test("a turn that could not be written keeps its number, and is written with the next one", () => {
  const disk = temporaryFolder();
  let folder = disk;
  const turns = new TurnLog(() => folder);
  turns.begin("s", 0, { mode: "build" });
  // A folder path that is really a regular file makes the write fail.
  folder = join(disk, "s.jsonl");
  turns.begin("s", 1, { mode: "plan" });
  folder = disk;
  // The refused line is kept in memory and read after the file's own lines, so number 1 counts as
  // taken.
  expect(recordedTurn(turns.read("s"), undefined)).toBe(2);
  turns.begin("s", 2, { mode: "build" });
  expect([...new TurnLog(() => disk).read("s").keys()]).toEqual([0, 1, 2]);
});

test("the list of an earlier version gives its records of turns to the sessions' own files, once", () => {
  const store = temporaryFolder();
  vi.stubEnv("VORQ_STORE_ROOT", store);
  const session = { cwd: "/", title: "old", createdAt: 1, updatedAt: 1, foreign: 1 };
  const old = {
    ...session,
    ompTurnModes: { 1: "plan", 0: "build", "01": "plan" },
    ompTurnDisplayPrompts: { 1: null },
    vorqTurnCheckpoints: { 0: { commit, endCommit: commit, paths: ["a"] }, 1: { commit: "no" } },
  };
  writeFileSync(join(store, "sessions.json"), JSON.stringify({ old, plain: session }));
  const { folder, turns } = openLog();
  carryOverTurns(turns);
  expect([...turns.read("old")]).toEqual([
    [0, { mode: "build", commit, endCommit: commit, paths: ["a"] }],
    [1, { mode: "plan", display: null }],
  ]);
  expect(readFileSync(join(store, "sessions.json"), "utf8")).not.toMatch(/ompTurn|vorqTurn/);
  expect([readRegistry().size, getEntry("old")?.raw?.foreign]).toEqual([2, 1]);
  expect(readdirSync(folder)).toEqual(["old.jsonl"]);

  // An older program was used again for a while.
  const since = { ...session, vorqTurnCheckpoints: { 0: { commit: "b".repeat(40) }, 2: { commit } } };
  writeFileSync(join(store, "sessions.json"), JSON.stringify({ old: since }));
  carryOverTurns(turns);
  // Turn 0 is already in the session's own file and keeps its commit; turn 2 is new there and gets
  // added.
  expect([...turns.read("old")].map(([turn, record]) => [turn, record.commit])).toEqual([
    [0, commit],
    [1, undefined],
    [2, commit],
  ]);
});
