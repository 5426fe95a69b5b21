/*
 * Checks the wording and symbols for tool calls, runs and the tray by calling the real functions,
 * with no mocks. The language is state shared by all tests here, so a test that expects English
 * sets it first, and the hook puts Portuguese back. Labels that begin with the product name are
 * matched by their end or against `ShellCopy`, because that name comes from the brand record.
 */
import { afterEach, expect, test } from "vitest";
import { setLanguage } from "../language/ui-language.ts";
import type { MenuBarSnapshot } from "../protocol/shell-protocol.ts";
import { oneLine } from "../text/cut-text.ts";
import { menuBarLabel, menuBarSymbol, notificationLine, summaryLine } from "./activity-lines.ts";
import { durationText, formatTokens } from "./number-texts.ts";
import { ShellCopy } from "./shell-copy.ts";
import { callAskedFor, describeTool, fileLabel } from "./tool-texts.ts";

// Without this reset the tray test would start in the English set by the test before it, and its
// first match, a Portuguese one, would fail.
afterEach(() => setLanguage("pt-BR"));

test("token counts shorten as they grow", () => {
  setLanguage("en");
  // 1499 and 1500 part at the half thousand. 999_500 gives "1000k" because the switch to millions
  // looks at the count before rounding.
  const counts = [-5, 999, 1499, 1500, 999_499, 999_500, 1_000_000, 1_250_000];
  expect(counts.map(formatTokens)).toEqual(["0", "999", "1k", "2k", "999k", "1000k", "1.0 M", "1.3 M"]);
  setLanguage("pt-BR");
  expect(formatTokens(1_000_000)).toBe("1,0 mi");
});

test("durations", () => {
  // 59.9 is cut to 59, not rounded up to a minute; 3600 is 60 minutes with no rest, so the minutes
  // are left out.
  expect([-1, 59.9, 60, 3600, 3660].map(durationText)).toEqual(["0 s", "59 s", "1 min", "1 h", "1 h 1 min"]);
});

test("a running tool is described by what it works on", () => {
  setLanguage("en");
  const long = "x".repeat(60);
  // Tool, arguments, label, icon. An empty `path` gives way to `file_path`, and "constructor"
  // stays generic because only the family table's own keys count.
  const cases: [string, unknown, string, string][] = [
    ["Bash", { command: "ls   -la\n src" }, "Running ls -la src…", "terminal"],
    ["bash", { command: long }, `Running ${long.slice(0, 44)}…`, "terminal"],
    ["bash", { command: 7 }, "Running a command…", "terminal"],
    ["edit", { path: "", file_path: "a/b/c.ts" }, "Editing c.ts…", "pencil"],
    ["edit", ["path"], "Editing a file…", "pencil"],
    ["MyCustomTool", null, "Using MyCustomTool…", "wrench.and.screwdriver"],
    ["constructor", {}, "Using constructor…", "wrench.and.screwdriver"],
    ["mcp__tickets_search", {}, "Using tickets_search…", "wrench.and.screwdriver"],
    ["subagent_run", { agent: "test" }, "Delegating a subtask…", "wrench.and.screwdriver"],
    ["browser_use", {}, "Using the browser…", "wrench.and.screwdriver"],
  ];
  for (const [tool, args, label, icon] of cases) expect(describeTool(tool, args)).toEqual({ label, icon });
});

test("long names keep both ends, long lines their start", () => {
  const name = `${"a".repeat(25)}${"b".repeat(25)}`;
  // The limit is 34: 16 characters from the start, the ellipsis, and 17 from the end.
  expect(fileLabel(`/deep/${name}`)).toBe(`${"a".repeat(16)}…${"b".repeat(17)}`);
  expect(oneLine("y".repeat(200), 90)).toBe(`${"y".repeat(89)}…`);
  // Each emoji takes two UTF-16 units, so the three units left beside the ellipsis would split the
  // second one.
  expect(oneLine("🙂🙂🙂", 4)).toBe("🙂…");
});

test("of several calls at once, the one that a card is about is found by what the card says", () => {
  const waiting = [
    { name: "bash", args: { command: "npm test", cwd: "web" } },
    { name: "bash", args: { command: "npm run build" } },
    { name: "write", args: { path: "data.ts" } },
    { name: "write", args: { path: "a.ts" } },
    { name: "glob", args: { pattern: "*" } },
  ];
  // `found` is an index in `waiting`. The glob call has neither command nor path and scores 0, but
  // is still found as the only one of its name.
  const cases: [tool: string, description: string, found: number][] = [
    ["bash", "npm test\nWorking directory: web", 0],
    ["bash", "npm run build", 1],
    ["write", "data.ts", 2],
    ["write", "Path: a.ts", 3],
    ["glob", '{ "pattern": "*" }', 4],
  ];
  for (const [tool, description, found] of cases) {
    expect(callAskedFor(waiting, { tool, description })).toBe(waiting[found]);
  }
});

test("a run is summed up by what it did", () => {
  setLanguage("en");
  const stats = { seconds: 125, files: 0, commands: 3, tokens: 0 };
  expect(summaryLine({ ...stats, seconds: 42, commands: 0 })).toBe("42 s");
  expect(summaryLine({ ...stats, files: 1, tokens: 12_000 })).toBe(
    "2 min · 1 file · 3 commands · 12k tokens",
  );
  // With no files changed, the commands lead; 125 s is cut to 2 min.
  expect(notificationLine(stats)).toBe("3 commands · 2 min");
});

test("the tray shows what needs the person most, in the language of the moment", () => {
  const quiet: MenuBarSnapshot = {
    sessions: [],
    total: 0,
    running: 0,
    unseen: 0,
    waiting: 0,
    unseenFailed: 0,
  };
  expect(menuBarSymbol({ ...quiet, unseenFailed: 1, waiting: 2 })).toBe("exclamationmark.circle.fill");
  expect(menuBarLabel(quiet)).toBe(ShellCopy.appName());
  expect(menuBarLabel({ ...quiet, running: 1 })).toMatch(/ — 1 sessão em execução$/);
  setLanguage("en");
  expect(menuBarLabel({ ...quiet, running: 2 })).toMatch(/ — 2 sessions running$/);
  expect(ShellCopy.menuBarOverflow(0)).toBe("0 more in Code.");
  expect(ShellCopy.menuBarSessionHelp("")).not.toContain("—");
  expect(ShellCopy.menuBarSessionHelp("/work")).toMatch(/ — \/work$/);
});
