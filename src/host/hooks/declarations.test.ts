/*
 * Feeds hook declarations to the inspector, either inline or as files in a plugin folder that is
 * made anew for each test, and compares the accepted hooks and the exact diagnostics. Inline
 * values exercise the rules for events, groups and commands; files exercise the rules for paths
 * and for what may be read.
 */
import { linkSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { reference } from "../plugins/package/contained-path.ts";
import { PluginFolder } from "../plugins/plugin.fixture.ts";
import { inspectHookDeclarations } from "./declarations.ts";

// Diagnostics are translated when they are made, so the language has to be fixed before their text
// is compared.
setLanguage("en");
let plugins: PluginFolder;
beforeEach(() => {
  plugins = new PluginFolder();
});

const command = (more: object = {}) => ({ type: "command", command: "true", ...more });
const inspect = (declared: unknown) => inspectHookDeclarations(plugins.folder, declared);

// The UserPromptSubmit entry has no inner list and counts as a group of one, hence 0:0. The
// disabled Stop hook yields nothing but still uses up position 0, so its neighbour is 0:1. A
// timeout of 0.5 seconds becomes 500 ms.
test("a hook keeps its place, its limits and the event's own name in its id", () => {
  plugins.write({
    "hooks/hooks.json": {
      hooks: {
        UserPromptSubmit: [command({ timeout: 0.5 })],
        Stop: [{ matcher: "*", hooks: [command({ enabled: false }), command({ maxOutputBytes: 5 })] }],
      },
    },
  });
  const source = "hooks/hooks.json";
  const usual = { command: "true", source };
  expect(inspect(undefined)).toEqual({
    diagnostics: [],
    hooks: [
      {
        id: `${source}:UserPromptSubmit:0:0`,
        event: "TurnStart",
        timeoutMs: 500,
        maxOutputBytes: 32768,
        ...usual,
      },
      { id: `${source}:Stop:0:1`, event: "TurnComplete", timeoutMs: 10000, maxOutputBytes: 5, ...usual },
    ],
  });
});

// Every row is laid over a command that is valid by itself, so the one added or replaced part
// causes the refusal. Two time limits are refused even though 1 second and 1000 ms agree.
test.each<[string, object]>([
  ["more than a minute", { timeout: 61 }],
  ["part of a millisecond", { timeoutMs: 1.5 }],
  ["two time limits", { timeout: 1, timeoutMs: 1000 }],
  ["too much output", { maxOutputBytes: 32769 }],
  ["an environment", { env: {} }],
  ["the background", { async: true }],
  ["a command that reads backwards", { command: "echo \u202e" }],
  ["no command", { command: " " }],
])("a hook that asks for %s is refused", (_, more) => {
  expect(inspect({ Stop: [command(more)] })).toEqual({
    hooks: [],
    diagnostics: ["Unsupported command hook: Stop/0/0"],
  });
});

// Without a "hooks" member the whole object is read as events, which is why the description is
// reported. The second Stop group fills all 16 places, and the TurnStart hook would be the 17th.
test("what cannot be carried out is named, and the rest still counts", () => {
  const { hooks, diagnostics } = inspect({
    description: "my hooks",
    "Pre Tool": [],
    Stop: [{ matcher: "Bash", hooks: [command()] }, { hooks: Array(16).fill(command()) }],
    TurnStart: [command()],
  });
  expect(hooks).toHaveLength(16);
  expect(diagnostics).toEqual([
    "Unsupported hook event or declaration: description",
    "Unsupported hook event or declaration: Pre?Tool",
    "Unsupported hook matcher: Stop",
    "Too many lifecycle hooks.",
  ]);
});

test("declarations are read from the plugin's own files alone", () => {
  const valid = { Stop: [command()] };
  plugins.write({ "a.json": valid, "constructor.json": '{"constructor":1}', "marked.json": "\ufeff{}" });
  symlinkSync(join(plugins.folder, "a.json"), join(plugins.folder, "linked.json"));
  writeFileSync(join(plugins.folder, "twice.json"), JSON.stringify(valid));
  linkSync(join(plugins.folder, "twice.json"), join(plugins.folder, "twin.json"));
  // The first two spellings lead to the same file, which is read once and without a diagnostic;
  // the other two leave the plugin.
  const paths = [`${reference("CLAUDE_PLUGIN_ROOT")}/a.json`, "a.json", "../a.json", "/a.json"];
  expect(inspect(paths).hooks.map(({ source }) => source)).toEqual(["a.json"]);
  expect(inspect(paths).diagnostics).toEqual(Array(2).fill("Hook source escapes the plugin."));
  for (const path of ["linked.json", "twice.json", "constructor.json", "marked.json", "gone.json"]) {
    expect(inspect(path).diagnostics).toEqual([`Unreadable or unsafe hook declarations: ${path}`]);
  }
  // The default file may be missing without a word, unlike gone.json, which was asked for by name.
  expect(inspect(undefined)).toEqual({ hooks: [], diagnostics: [] });
  expect(inspect(7).diagnostics).toEqual(["Invalid hook source paths."]);
});
