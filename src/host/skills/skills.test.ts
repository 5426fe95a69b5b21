/*
 * Runs the whole path of a skill against real files: front matter and metadata, the search through
 * project, home, store and plugins, and the prompt built from what was found. A new `PluginFolder`
 * and an environment that points into it are made before each test, and the helpers read both when
 * they are called. Tests therefore write their files first and look afterwards. Expected lists are
 * compared in full, so they also fix the order of the places and show which skills must be
 * missing.
 */
import { mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { CLOUD_FOLDER } from "../../shared/places/place.ts";
import { parseCanonicalEnvelope } from "../../shared/prompts/skill-envelope.ts";
import { SkillAnalyticsProvenance } from "../analytics/skill-provenance.ts";
import type { BridgeServices } from "../bridge/bridge-services.ts";
import { PluginFolder } from "../plugins/plugin.fixture.ts";
import { readFrontMatter } from "./metadata/front-matter.ts";
import { skillMetadataFor } from "./metadata/skill-metadata.ts";
import { listSkills, skillDirectories } from "./skill-list.ts";
import { projectPlaces, type SkillEnvironment } from "./skill-places.ts";
import { skillPrompt } from "./skill-prompt.ts";
import { skills } from "./skills.ts";

// The error texts and the default request expected below are the English ones.
setLanguage("en");
let files: PluginFolder;
let environment: SkillEnvironment;
beforeEach(() => {
  files = new PluginFolder();
  const at = (name: string) => join(files.folder, name);
  environment = {
    ...{ home: at("home"), codexHome: at("home/.codex"), claudeConfigDir: at("home/.claude") },
    ...{ managedSkills: at("store/skills"), managedLabel: "$VORQ_STORE_ROOT/skills", storeRoot: files.store },
  };
});

const skill = (name: string, description = name) =>
  `---\nname: ${name}\ndescription: ${description}\n---\nDo it.`;
/**
 * Built-in skills are left out, so the expected lists hold just what a test has put on disk.
 */
const ids = async (cwd?: string) =>
  (await listSkills(cwd, environment)).map(({ id }) => id).filter((id) => !id.startsWith("builtin/"));
/**
 * Parses the finished prompt back into its envelope, so tests can compare single fields instead of
 * the encoded text.
 */
const prompt = async (name: string, args = "") =>
  parseCanonicalEnvelope(await skillPrompt(files.workspace, name, args, undefined, environment));

// The value read from a line; null when the line makes all others invalid too.
test.each<[string, string | null]>([
  ["foo # note", "foo"],
  ["foo#bar", "foo#bar"],
  ["a: b", null],
  ['"a: b" # note', "a: b"],
  ['"a"#b', null],
  ['"tab\\there \\x41\\u00e9"', "tab\there Aé"],
  ['"bell\\a"', null],
  ['"open', null],
  ["'it''s'", "it's"],
  ["yes", "yes"],
  ["TRUE", null],
  ["1.2.3", null],
  ["0x10", "0x10"],
  ["- a", null],
  ["", null],
  ["|\n    one\n\n  two", "one\n\ntwo"],
  [">-\n  one\n  two\n\n  three", "one two\nthree"],
  ["|2\n one", null],
])("the value %j reads as %j", (written, value) => {
  // The closing dashes have a space after them and must still end the block. The list in `other`
  // does not spoil a valid description, and the body is found even in the rows where the front
  // matter is invalid.
  const read = readFrontMatter(`---\ndescription: ${written}\nother: [1]\n--- \nbody`);
  expect([read.valid, read.description ?? null]).toEqual([value !== null, value]);
  expect(read.body).toBe("body");
});

test("a text without end opens nothing, a name given twice is none", () => {
  // Front matter has to open on the very first line, so one empty line before it makes everything
  // plain text.
  expect(readFrontMatter("\n---\nname: a\n---\n").present).toBe(false);
  // Four dashes do not close the block: it counts as present but invalid, unlike a text that has
  // no front matter.
  expect(readFrontMatter("---\nname: a\n----\n")).toMatchObject({ present: true, valid: false });
  expect(readFrontMatter("---\nname: a\nname: a\n---\n")).toEqual({ present: true, valid: false, body: "" });
  // A long run of spaces must not block the host.
  expect(readFrontMatter(`---\nname: a${" ".repeat(30_000)}b\n---\n`).valid).toBe(true);
});

test("each kind of skill has its own rule for what makes one", () => {
  const plain = "# Release notes\n\nMore.";
  // With no front matter, a claude skill takes its name from the folder and its description from
  // the heading, while codex and vorq find no skill in the same text.
  expect(skillMetadataFor("claude", plain, "notes")).toMatchObject({
    name: "notes",
    description: "Release notes",
  });
  expect([skillMetadataFor("codex", plain, "notes"), skillMetadataFor("vorq", plain, "notes")]).toEqual([
    null,
    null,
  ]);
  // A description of 1025 characters makes codex reject the skill. Claude accepts 2000 and cuts
  // them to 1536, and there the written name "a" becomes just the display name, since the folder
  // "b" gives the real one.
  expect(skillMetadataFor("codex", skill("a", "x".repeat(1025)), "notes")).toBe(null);
  expect(skillMetadataFor("claude", skill("a", "x".repeat(2000)), "b")).toMatchObject({
    ...{ name: "b", displayName: "a", description: "x".repeat(1536) },
  });
  expect(skillMetadataFor("vorq", "---\nname: Nice\n---\n", "b")).toEqual({
    ...{ name: "b", displayName: "Nice", description: "Local skill." },
  });
  // Holds colour codes and terminal links, one link sequence ended by an escape and backslash and
  // the other by a bell. Both endings must be recognised, or link data would show up in the
  // description.
  const coloured = "\x1b[1mBold\x1b[0m and \x1b]8;;x\x1b\\linked\x1b]8;;\x07 `code`";
  expect(skillMetadataFor("claude", coloured, "b")?.description).toBe("Bold and linked code");
});

test("skills come from the project, from the home folder and from plugins, each with a lasting id", async () => {
  // Several of these must not be listed: the project's "Deploy" loses to "deploy" in the home
  // folder although the case differs, the one under "synced" is left out, and "My Skill" has a
  // space, which `SKILL_NAME` does not allow.
  files.write({
    "project/.git/HEAD": "",
    "project/packages/web/.claude/skills/lint/SKILL.md": "Lint.",
    "project/packages/web/deep/.claude/skills/deeper/SKILL.md": "Deeper.",
    "project/.agents/skills/tools/fmt/SKILL.md": skill("fmt"),
    "project/.claude/skills/Deploy/SKILL.md": "Hidden by the person's own.",
    "home/.claude/skills/deploy/SKILL.md": "Deploy.",
    "home/.ssh/id_rsa": "No skill.",
    "home/.claude/skills/synced/plan/SKILL.md": "A name that is taken.",
    "store/skills/PDF/SKILL.md": skill("PDF"),
    "store/skills/My Skill/SKILL.md": skill("x"),
  });
  const web = join(files.workspace, "packages/web");
  for (const [name, target] of [
    ["leak", "home/.ssh/id_rsa"],
    ["shared", "home/.claude/skills/deploy/SKILL.md"],
  ] as const) {
    // Both manifests are links, and the name of the target decides: "leak" leads to id_rsa and is
    // dropped, "shared" leads to a file called SKILL.md and is listed. It appears beside "deploy"
    // with the same text, because a skill is told apart by its real folder and not by its
    // manifest.
    mkdirSync(join(web, ".claude/skills", name));
    symlinkSync(join(files.folder, target), join(web, ".claude/skills", name, "SKILL.md"));
  }
  // The slash in "packages/web" is written as %2F, so the owning folder stays one segment of the
  // id. The slash in "tools/fmt" separates segments of the skill's own path.
  expect(await ids(web)).toEqual([
    "project/claude/packages%2Fweb/lint",
    "project/claude/packages%2Fweb/shared",
    "project/agents/root/tools/fmt",
    "project/claude/deep/deeper",
    "global/claude/deploy",
    "global/vorq/PDF",
  ]);
  // Without a project folder, what remains is the person's own skill and the managed one.
  expect(await ids()).toEqual(["global/claude/deploy", "global/vorq/PDF"]);
  // Requested names are trimmed and compared without regard to case, and the lowercase form is the
  // key: " Pdf" answers as "pdf". A name without a skill gets no entry.
  expect(await skillDirectories(undefined, [" Pdf", "docx"], environment)).toEqual(
    new Map([["pdf", join(files.store, "skills/PDF")]]),
  );
});

test("a plugin's skill answers to its owner's name, and to its own where that is free", async () => {
  const installed = files.install("acme", {
    "skills/review/SKILL.md": "Review.",
    "skills/help/SKILL.md": "Help.",
    "commands/ship.md": "Ship $ARGUMENTS, first $1, then $3 and $10.",
  });
  // This folder lies outside the plugin and is linked into its skills, so "acme:out" must not be
  // among the names below.
  const secret = join(files.folder, "secret");
  mkdirSync(secret);
  writeFileSync(join(secret, "SKILL.md"), "Secret.");
  symlinkSync(secret, join(installed, "skills/out"));
  const names = (await listSkills(undefined, environment)).map(({ name }) => name);
  // "review" and "ship" are listed with and without their owner, but "help" just as "acme:help".
  // The last three are the built-in skills.
  expect(names).toEqual([
    "acme:help",
    "acme:review",
    "review",
    "acme:ship",
    "ship",
    "plan",
    "goal",
    "grill-me",
  ]);
  // The trimmed request has the words "a", "$&" and "R$5", so $1 becomes "a" and $3 becomes "R$5".
  // "$10" stays, since a digit follows the "$1". The inserted "$&" and "$5" stay too, because the
  // replacement comes from a function and the text is passed over once.
  expect(await prompt("ship", " a  $& R$5 ")).toMatchObject({
    manifest: "Ship a  $& R$5, first a, then R$5 and $10.",
    request: "a  $& R$5",
    display: "/ship a  $& R$5",
    metadata: { id: "plugin/acme%40shop/alias/ship", invocation: "@plugin/acme%40shop/alias/ship" },
  });
});

test("a session without a project has its skills too, and one in the cloud none of the folder that we run in", async () => {
  // The request below has no parameter for an environment, so the process variables have to lead
  // to the test's folders.
  vi.stubEnv("VORQ_STORE_ROOT", files.store);
  vi.stubEnv("HOME", files.folder);
  const { requests } = skills({ skills: new SkillAnalyticsProvenance() } as BridgeServices);
  const params = { cwd: "", name: "plan", args: "the move" };
  expect(await requests?.["skills/prompt"]?.(params, {}, params)).toMatchObject({
    prompt: expect.stringContaining('"display": "/plan the move"'),
  });
  vi.unstubAllEnvs();
  expect(await projectPlaces(CLOUD_FOLDER)).toEqual([]);
});

test("an agent in the cloud is not sent to a folder of this computer", async () => {
  files.write({ "home/.claude/skills/one/SKILL.md": skill("one") });
  // The skill and the environment are the same in both calls, so the directory can differ through
  // `cwd` alone.
  const folderFor = async (cwd: string) =>
    parseCanonicalEnvelope(await skillPrompt(cwd, "one", "", undefined, environment))?.metadata.directory;
  expect(await folderFor(files.workspace)).toMatch(/one$/);
  expect(await folderFor(CLOUD_FOLDER)).toBeUndefined();
});

test("a change anywhere shows at the next look", async () => {
  files.write({ "home/.claude/skills/one/SKILL.md": "One." });
  await new Promise((resolve) => setTimeout(resolve, 60));
  // Cuts off the three built-in skills at the end of the list.
  const described = async () =>
    (await listSkills(files.workspace, environment))
      .slice(0, -3)
      .map(({ name, description }) => `${name}: ${description}`);
  expect(await described()).toEqual(["one: One."]);
  // "Two." is as long as "One.", so the file's size can't give the change away.
  files.write({ "home/.claude/skills/one/SKILL.md": "Two." });
  expect((await prompt("one"))?.manifest).toBe("Two.");
  expect(await described()).toEqual(["one: Two."]);
  files.write({ "project/.agents/skills/new/SKILL.md": skill("new") });
  files.install("acme", { "commands/ship.md": "Ship." });
  // The new skill and the plugin appeared after the earlier looks, so a search must also notice
  // places where it found nothing before.
  expect(await described()).toEqual(["new: new", "one: Two.", "acme:ship: Ship.", "ship: Ship."]);
});

test("a name that means several is asked about, a skill that is not there is told", async () => {
  // The folder is "a" but the name is "plan", like the built-in skill, so the name matches twice
  // and the error offers both ids.
  files.write({ "home/.agents/skills/a/SKILL.md": skill("plan") });
  await expect(prompt("plan")).rejects.toThrow("@global/agents/a, @builtin/plan");
  expect(await prompt("@builtin/plan")).toMatchObject({
    request: "Run the skill and explain the result.",
    display: "/@builtin/plan",
  });
  // A leading "@" asks for an id, so the search by name, which would find "plan", is not tried.
  await expect(prompt("@plan")).rejects.toThrow('Skill "@plan" was not found.');
  // One byte over the limit is enough, and the length is checked before the skill is looked up.
  await expect(prompt("goal", "x".repeat(512 * 1024 + 1))).rejects.toThrow("The skill request is too large.");
});
