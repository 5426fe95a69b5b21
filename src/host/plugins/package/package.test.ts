/*
 * Checks how a plugin's files become what the host works with: the manifest, server entries, the
 * inspection of a whole folder, the consent hash and the final list of connectors. Some tests hand
 * values straight to a parser, others write a plugin into the temporary folder of a `PluginFolder`
 * and inspect or install it there. The language is set to English before the tests run, because
 * they compare error texts word for word.
 */
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../../shared/language/ui-language.ts";
import { PluginFolder } from "../plugin.fixture.ts";
import { pluginMcpServers, substitutePluginPaths } from "../plugin-servers.ts";
import { mcpEntryHash } from "../server-consent.ts";
import { reference } from "./contained-path.ts";
import { inspectPlugin } from "./inspection.ts";
import { parsePluginManifest } from "./manifest.ts";
import { parseServerEntry } from "./server-declarations.ts";

setLanguage("en");
let plugins: PluginFolder;
// A new folder for each test, so that files, links and installed plugins don't carry over to the
// next.
beforeEach(() => {
  plugins = new PluginFolder();
});

test("what a manifest says is bounded, on one line and free of tricks", () => {
  const { manifest } = parsePluginManifest({
    name: "reports",
    displayName: "evil\u202e",
    version: "1.0 beta",
    description: " two\n\tlines ",
    author: { name: "Ana" },
    homepage: "ftp://example.test",
    skills: ["more", 7, "\u0000"],
    outputStyles: null,
    userConfig: {
      API_TOKEN: {},
      port: { default: 8080, title: "Port" },
      "api-key": {},
      secret: { sensitive: false, default: "x", required: true },
    },
  });
  // `toEqual` fails on an additional member with a value, which is how the dropped version,
  // homepage and `api-key` are checked. `secret` keeps its default because its explicit
  // `sensitive: false` outweighs its name.
  expect(manifest).toEqual({
    ...{ name: "reports", displayName: "reports", description: "two lines", author: "Ana" },
    ...{ skillPaths: ["more"], commandPaths: [], agentPaths: [], unsupported: ["output-styles"] },
    userConfig: [
      { key: "API_TOKEN", title: "API_TOKEN", description: "", sensitive: true, required: false },
      { key: "port", title: "Port", description: "", sensitive: false, required: false, default: "8080" },
      { key: "secret", title: "secret", description: "", sensitive: false, required: true, default: "x" },
    ],
  });
  // A name made of lowercase letters is still refused when ordinary objects inherit a member of
  // that name.
  expect(parsePluginManifest({ name: "constructor" })).toMatchObject({ manifest: null });
});

test.each<[string, unknown, string]>([
  ["no object", [], "The server entry is not an object."],
  ["another transport", { type: "ws" }, "Unsupported transport: ws."],
  ["no command", {}, "A stdio server needs a command."],
  ["no address", { type: "sse" }, "A remote server needs a URL."],
  ["a file", { url: "file:///etc/passwd" }, "The server URL must be http(s)."],
  ["a number among arguments", { command: "a", args: [1] }, "The server arguments are invalid."],
  ["a hidden letter", { command: "a", env: { A: "\u202e" } }, "The server environment is invalid."],
  [
    "what the harness would run",
    { command: "a", args: ["!b"] },
    'Values starting with "!" would be executed by the harness and are refused.',
  ],
])("a server with %s is refused", (_, entry, problem) => {
  // The name "db" is valid, so the entry alone decides. `{}` counts as stdio and lacks a command,
  // while the entry with only a file URL counts as remote and fails at its scheme.
  expect(parseServerEntry("db", entry)).toBe(problem);
});

test("everything in a plugin is found, and one bad part hides no other", () => {
  plugins.write({
    ".codex-plugin/plugin.json": {
      name: "full",
      agents: ["notes.txt"],
      mcpServers: ["a.json", "gone.json", "a.json"],
    },
    "a.json": { mcpServers: { db: { command: "db" }, bad: {} } },
    "skills/notes/SKILL.md": "x",
    "skills/empty/readme.md": "x",
    "commands/deploy.md": "x",
    "commands/a.b.md": "x",
    "agents/b.MD": "x",
    "notes.txt": "x",
    "bin/run": "x",
  });
  // A skill folder that is a link out of the plugin; the result lists only `notes`.
  symlinkSync("/etc", join(plugins.folder, "skills/outside"));
  const found = inspectPlugin(plugins.folder);
  // The order of the errors follows the reading. All files are opened first, so `gone.json` leads.
  // `a.json` is then parsed twice: the first pass reports `bad`, the second reports `db` as a
  // duplicate and `bad` again.
  expect(found).toMatchObject({
    ...{ skills: ["notes"], commands: [{ name: "deploy" }], agents: [{ name: "b" }], unsupported: ["bin"] },
    agentErrors: [{ error: "The agent file must be Markdown inside the plugin directory." }],
    serverErrors: [
      { server: "", error: "Server file not found: gone.json" },
      { server: "bad", error: "A stdio server needs a command." },
      { server: "db", error: "Server declared twice." },
      { server: "bad", error: "A stdio server needs a command." },
    ],
  });
  expect([...found.servers]).toEqual([["db", { type: "stdio", command: "db" }]]);
});

test("a manifest that lies outside the plugin is none", () => {
  plugins.write({ "other/plugin.json": { name: "a" }, "a/.codex-plugin/plugin.json": { name: "a" } });
  // The manifest in the second place is valid, so the error below shows that an escaping first one
  // is not passed over.
  symlinkSync(join(plugins.folder, "other"), join(plugins.folder, "a/.claude-plugin"));
  expect(inspectPlugin(join(plugins.folder, "a"))).toMatchObject({
    manifest: null,
    error: "Manifest .claude-plugin/plugin.json is missing or escapes the plugin directory.",
  });
});

test("consent is stored under a hash that never changes its form", () => {
  // The keys are out of order on purpose. JavaScript lists "9" and "10" before the others and in
  // numeric order, which differs from their order as texts.
  const entry = { type: "stdio", command: "a", env: { b: "2", a: "1", "10": "x", "9": "y" } } as const;
  // A literal digest, because consent already stored would no longer match if the way of hashing
  // changed.
  expect(mcpEntryHash(entry)).toBe("f171dd39be525bf21076b6c08996fc6f");
  expect(mcpEntryHash({ ...entry, timeout: 5 })).toBe(mcpEntryHash(entry));
  expect(mcpEntryHash({ ...entry, cwd: "/" })).not.toBe(mcpEntryHash(entry));
});

test("a program starts switched off, an address switched on, each under a name of its own", () => {
  const root = reference("CLAUDE_PLUGIN_ROOT");
  plugins.install("docs", {
    ".claude-plugin/plugin.json": { name: "docs", userConfig: { region: { default: "eu" } } },
    ".mcp.json": { b: { command: `${root}/run` }, a: { url: "https://docs.example.test" } },
  });
  // Sorted by server name, so `a` comes first though it is declared second. With two servers, each
  // name gets the plugin's name in front.
  expect(pluginMcpServers(plugins.store)).toMatchObject([
    { harnessName: "docs-a", enabled: true, config: { region: "eu" } },
    { harnessName: "docs-b", enabled: false, entry: { command: expect.stringMatching(/docs\/1.0.0\/run$/) } },
  ]);
  // `$&` has a meaning of its own in a replacement text for `String.replace`, so a folder with
  // such a name shows whether paths are put in literally.
  expect(substitutePluginPaths({ args: [root] }, "/a$&b", "")).toEqual({ args: ["/a$&b"] });
});
