/*
 * Checks agent definitions from the text of one file up to the choice between several places. The
 * first tests parse and write texts in memory; the others work on real files in a temporary folder
 * that holds a store and a repository with a project inside. Changes to an agent pass along the
 * identity returned by the previous step, because an outdated one is refused. The discovery tests
 * lay out files first and then compare which agents are in force, which are shadowed and what is
 * reported.
 */
import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { SubagentInfo } from "../../../shared/subagents/subagent-definition.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import {
  parsePluginSubagentDefinition,
  parseSubagentDefinition,
  serializeSubagentDefinition,
} from "./definition-file.ts";
import { discoverSubagents, resolveSubagentIdentity } from "./discovery.ts";
import {
  createSubagent,
  deleteSubagent,
  readSubagent,
  setSubagentEnabled,
  updateSubagent,
} from "./personal-subagents.ts";
import { resetSubagentPreset } from "./preset-overrides.ts";
import { definitionOf } from "./validate-definition.ts";

let base = "";
let root = "";
let project = "";
// The expected messages are in English, so the language is set before each test. The `.git` folder
// makes `repo` the root of the repository, one level above the project.
beforeEach(() => {
  setLanguage("en");
  base = temporaryFolder();
  root = join(base, "store");
  project = join(base, "repo", "app");
  for (const folder of [root, project, join(base, "repo", ".git")]) mkdirSync(folder, { recursive: true });
});
// The language is shared state of the module, so it would otherwise carry over into later tests.
afterEach(() => {
  setLanguage("pt-BR");
});

const file = (head: string, body = "Do it.") => `---\n${head}\n---\n${body}\n`;
const described = (head: string) => file(`name: x\ndescription: d\n${head}`);

// `toMatchObject` compares just the listed fields. The case with the byte order mark also has
// Windows line breaks throughout, so it covers both clean-ups of the text at once.
test.each<[string, object]>([
  [described("thoughtLevel: off\nmodel: a/b # mine\nmaxTurns: 007"), { thoughtLevel: "off", maxTurns: 7 }],
  [described("tools:\n  - read\n  - 'bash'\ncolor:"), { tools: ["read", "bash"], color: "accent" }],
  [described('tools: [read, "mcp_a-b"] # two'), { tools: ["read", "mcp_a-b"] }],
  [described("tools:"), { tools: [] }],
  [
    `\uFEFF${file("name: x\ndescription: >-\n  one\n  two\n\n  three")}`.replaceAll("\n", "\r\n"),
    { description: "one two\n\nthree" },
  ],
  [file("name: x\ndescription: 'it''s: fine'"), { description: "it's: fine" }],
])("a definition file is read (%#)", (text, expected) => {
  expect(parseSubagentDefinition(text)).toMatchObject({ name: "x", ...expected });
});

// The first two texts differ by one blank line: without it no head is found, with it the head is
// empty and the name is what fails. The last one has a body of blanks, which counts as no
// instructions.
test.each([
  ["---\n---\nx", "An agent requires YAML frontmatter"],
  ["---\n\n---\nx", "Invalid name."],
  [described("enabled: yes"), "enabled must be true or false."],
  [described("max-turns: 3"), "Invalid YAML frontmatter at line 4."],
  [described("tools: read, grep"), "Tools must be inherit or a list of tool IDs."],
  [described("tools: [read,,grep]"), "Invalid tool ID: null."],
  [described("thoughtLevel: high"), "An inherited model also inherits reasoning effort."],
  [file("name: x\ndescription: a: b"), "Unsupported YAML value."],
  [file("name: X\ndescription: d"), "Use a lowercase kebab-case agent name"],
  [file("name: x\ndescription: d", " "), "Invalid systemPrompt."],
])("a damaged definition file says what is wrong (%#)", (text, message) => {
  expect(() => parseSubagentDefinition(text)).toThrow(message);
});

test("a plugin's agent may call tools by their usual names", () => {
  expect(parsePluginSubagentDefinition(described("tools: Read, Grep")).tools).toEqual(["read", "grep"]);
  expect(() => parsePluginSubagentDefinition(described("model: opus"))).toThrow("aliases are unsupported");
});

test("what is written is read back as it was", () => {
  const definition = parseSubagentDefinition(described("tools: []"));
  // Each value could break the layout: line breaks and quotes in a setting, a `#` that could start
  // a YAML comment, and instructions that begin with a `---` line of their own.
  const awkward = {
    ...definition,
    description: 'two\nlines, a "quote", a pasted\u2028separator and # more',
    systemPrompt: "---\n# Hi",
  };
  const text = serializeSubagentDefinition(awkward);
  expect(parseSubagentDefinition(text)).toEqual(awkward);
  // The opening `---` has index 0, so index 8 is the eighth setting. An earlier setting spread
  // over several lines would shift it.
  expect(text.split("\n")[8]).toBe("tools: []");
});

/**
 * A function, because `root` gets its value anew before each test; an object made here would keep
 * the empty string.
 */
const options = () => ({ root });
const input = (name: string) => ({ name, description: "d", systemPrompt: "p" });

test("a personal subagent is made, renamed, switched off and deleted, each only as the person saw it", async () => {
  const made = await createSubagent(input("first"), options());
  const renamed = await updateSubagent(made, input("second"), options());
  // Renaming moves the file: the old name must not stay behind as a second agent.
  expect(readdirSync(join(root, "agents"))).toEqual(["second.md"]);
  await expect(createSubagent(input("second"), options())).rejects.toThrow("already exists");
  const off = await setSubagentEnabled(renamed, false, options());
  // Switching the agent off has changed its file, so `renamed` is outdated by now, while `off`
  // describes the current state and may delete it.
  await expect(deleteSubagent(renamed, options())).rejects.toThrow("This agent changed on disk.");
  expect((await readSubagent(off, options())).enabled).toBe(false);
  await deleteSubagent(off, options());
  expect(readdirSync(join(root, "agents"))).toEqual([]);
});

test("an identity reaches no file outside of the personal folder", async () => {
  const made = await createSubagent(input("own"), options());
  // `join` resolves the "..", so this is `stray.md` directly in the store, beside the `agents`
  // folder.
  const path = join(root, "agents", "..", "stray.md");
  writeFileSync(path, "x");
  // The ID and the source agree with each other, so the place of the file is what has to be
  // refused.
  const stray = { ...made, id: `personal:${path}`, source: { scope: "personal", path } as const };
  await expect(deleteSubagent(stray, options())).rejects.toThrow("outside personal storage");
  expect(readFileSync(path, "utf8")).toBe("x");
});

/**
 * Searches the folders again at each call, so a test sees what it has just written.
 */
const found = async () => discoverSubagents(project, options());
const named = (agents: readonly SubagentInfo[], name: string) =>
  agents.filter((agent) => agent.name === name);

test("of a preset only its switch, model and effort change, until it is reset", async () => {
  const [preset] = named((await found()).resolved, "implement");
  if (!preset) throw new Error("missing");
  // Changing `maxTurns` is refused for a preset, although the rest of the definition is as it was.
  await expect(updateSubagent(preset, { ...definitionOf(preset), maxTurns: 3 }, options())).rejects.toThrow(
    "Duplicate a preset",
  );
  // The change is stored as an override. Resetting takes the identity returned here and brings
  // back the enabled state.
  const off = await setSubagentEnabled(preset, false, options());
  expect(off).toMatchObject({ enabled: false, overridden: true });
  expect(await resetSubagentPreset(off, options())).toMatchObject({ enabled: true, overridden: false });
});

/**
 * `entry` lets the file name differ from the agent's name, which is how two files in one folder
 * can define the same agent.
 */
function define(folder: string, name: string, entry = `${name}.md`): string {
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, entry), file(`name: ${name}\ndescription: d`));
  return join(folder, entry);
}

test("the nearest definition of a name is in force, and a name defined twice in one place is nobody's", async () => {
  // From near to far: the project folder, the root of its repository, the personal store. The last
  // `define` lies above the repository.
  const near = join(project, ".agents/agents");
  const top = join(base, "repo/.agents/agents");
  define(near, "design");
  define(top, "design");
  define(near, "twice", "a.md");
  define(near, "twice", "b.md");
  define(join(root, "agents"), "twice");
  define(join(base, ".agents/agents"), "outside");
  const { agents, resolved, diagnostics, repoRoot } = await found();
  expect(repoRoot?.endsWith("/repo")).toBe(true);
  // The project's own file wins over the one at the repository's root, and both come before the
  // preset.
  expect(named(agents, "design").map((agent) => [agent.source.scope, agent.effective])).toEqual([
    ["project", true],
    ["project", false],
    ["preset", false],
  ]);
  // The personal definition of "twice" doesn't step in for the two that clash in the nearer
  // folder; it would hide the mistake.
  expect(named(resolved, "twice")).toEqual([]);
  // The shadowing entry names the folder with the clash rather than one of its files.
  expect(named(agents, "twice")[0]?.shadowedBy?.id).toMatch(/^invalid:.*\/app\/\.agents\/agents$/);
  expect(diagnostics.map(({ code }) => code)).toEqual(["duplicate-name", "duplicate-name"]);
  // The search ends at the root of the repository, so a definition above it isn't even listed.
  expect(named(agents, "outside")).toEqual([]);
});

test("what is damaged is reported and hides nothing else", async () => {
  const folder = join(project, ".agents/agents");
  const good = define(folder, "good");
  // The link is reported as invalid instead of being followed; otherwise "good" would be defined
  // twice here.
  symlinkSync(good, join(folder, "link.md"));
  mkdirSync(join(root, "agents"));
  writeFileSync(join(root, "agents/overrides.json"), "{");
  writeFileSync(join(root, "plugins.json"), "{");
  const { resolved, diagnostics } = await found();
  expect(diagnostics.map(({ code }) => code)).toEqual([
    "invalid-definition",
    "invalid-overrides",
    "invalid-plugins",
  ]);
  // The project's agent is unaffected. The presets are listed but switched off while the overrides
  // can't be read, though resetting "implement" in the test above leaves it enabled.
  expect(resolved.map(({ name, enabled }) => [name, enabled])).toEqual([
    ["good", true],
    ...["pr-review", "business-requirements", "qa-bugs", "performance", "implement", "design", "test"].map(
      (name) => [name, false],
    ),
  ]);
});

test("a plugin's agents carry its id, and change with the plugin", async () => {
  const plugin = join(base, "plugin");
  mkdirSync(join(plugin, ".claude-plugin"), { recursive: true });
  writeFileSync(join(plugin, ".claude-plugin/plugin.json"), JSON.stringify({ name: "tools" }));
  const path = define(join(plugin, "agents"), "lint");
  // Rewrites the registry with another version and leaves the agent's file alone.
  const register = (version: string) => {
    const entry = {
      ...{ name: "tools", marketplace: "shop", version, installPath: plugin, enabled: true },
      ...{ installedAt: "2026-01-01", lastUpdated: "2026-01-01" },
    };
    const registry = { version: 1, marketplaces: {}, plugins: { "tools@shop": entry } };
    writeFileSync(join(root, "plugins.json"), JSON.stringify(registry));
  };
  register("1.0.0");
  // The full name joins the plugin's key in the registry with the name in the file.
  const [agent] = named((await found()).resolved, "tools@shop:lint");
  // Shows the diagnostics as the failure, since they tell why the agent wasn't found.
  if (!agent) throw new Error(JSON.stringify((await found()).diagnostics));
  expect(agent.source).toEqual({ scope: "plugin", path, pluginId: "tools@shop" });
  register("1.0.1");
  // The agent's text is the same as before; the new version of the plugin alone makes the earlier
  // identity outdated.
  await expect(resolveSubagentIdentity(project, agent, options())).rejects.toThrow("changed on disk");
});
