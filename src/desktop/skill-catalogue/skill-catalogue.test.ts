import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { startGateway } from "../../../stand-ins/gateway/gateway.ts";
import { type PackedFile, zipArchive } from "../../../stand-ins/gateway/skills/zip-archive.ts";
import { temporaryStore } from "../../host/files/temporary-folder.fixture.ts";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { createFakeShell } from "../../shell/fake-shell.ts";
import type { GatewaySkills } from "./gateway-skills.ts";
import { skillCatalogue } from "./skill-catalogue.ts";
import { readZipFiles } from "./zip-files.ts";

// The refusals below are matched by their English words, and `t` holds a Portuguese text for each
// as well.
setLanguage("en");
let folder: string;
beforeEach(() => {
  folder = temporaryStore();
});

const manifest = (name: string) => `---\nname: ${name}\ndescription: ${name}\n---\nDo it.`;

/**
 * Builds a catalogue over a gateway held in memory. `bundle` is what any id downloads, and `more`
 * replaces single methods of the gateway.
 */
function catalogue(bundle: Buffer = Buffer.alloc(0), more: Partial<GatewaySkills> = {}) {
  const shell = createFakeShell({ folders: { resources: join(folder, "resources") } });
  const gateway: GatewaySkills = {
    // Only "letter" gets into the list: "PDF" is taken by a preconfigured skill whatever its case,
    // and "bad name" is no valid skill name.
    custom: async () =>
      ["letter", "PDF", "bad name"].map((name) => ({ id: `id-${name}`, name, description: "" })),
    preconfigured: async () => ["pdf", "other"].map((name) => ({ name, description: "" })),
    // Cuts off "id-", so "id-letter" answers "letter" and passes the comparison of names made
    // before a download.
    nameOf: async (id) => id.slice(3),
    bundle: async () => bundle,
    ...more,
  };
  const { requests = {} } = skillCatalogue(shell, async () => gateway);
  // The cast suits "catalog" and "documents"; "enable" and "disable" answer with an empty object.
  const ask = async (method: "catalog" | "enable" | "disable" | "documents", params = {}) =>
    (await requests[`app/skills/${method}`]?.(params, {}, params)) as { skills: unknown[] };
  return { shell, ask };
}
/**
 * Lists everything in the skills folder, so a staging folder left behind by a failed installation
 * would show up too.
 */
const installed = () => (existsSync(join(folder, "skills")) ? readdirSync(join(folder, "skills")) : []);

test("why the account's skills can't be read is said in plain words", async () => {
  const gateway = await startGateway();
  // No key yet, so the first read is turned away as unauthorized.
  writeFileSync(join(folder, "settings.json"), JSON.stringify({ language: "en", baseUrl: gateway.baseUrl }));
  const { requests = {} } = skillCatalogue(createFakeShell());
  const read = async () => requests["app/skills/catalog"]?.({}, {}, {});
  await expect(read()).rejects.toThrow(/^Your session isn't authorized\. Sign in/);
  // Rewriting the settings is enough, because each read connects anew and takes its address and
  // key from them.
  const signIn = (baseUrl: string) =>
    writeFileSync(
      join(folder, "settings.json"),
      JSON.stringify({ language: "en", baseUrl, apiKey: "practice" }),
    );
  // Speaking TLS to a server of plain HTTP fails before there is any answer, which must read as a
  // connection problem.
  signIn(gateway.baseUrl.replace("http:", "https:"));
  await expect(read()).rejects.toThrow(/^Couldn't (?:reach|connect)/);
  signIn(gateway.baseUrl);
  // A page in place of the skills, as a network's sign-in page would send it. It must not pass for
  // an empty list.
  gateway.play({
    route: "/skills",
    headers: { "content-type": "text/html" },
    body: "<p>Welcome to our network",
  });
  await expect(read()).rejects.toThrow("The gateway responded in an unexpected format.");
  gateway.play({ route: "/skills", body: "<p>Welcome to our network" });
  await expect(read()).rejects.toThrow("The gateway responded in an unexpected format.");
  const timeout = AbortSignal.timeout.bind(AbortSignal);
  const hurried = vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => timeout(ms / 50));
  gateway.play({ route: "/skills", waitHead: 60_000 });
  await expect(read()).rejects.toThrow("The gateway took too long to respond.");
  hurried.mockRestore();
  await gateway.close();
});

test("a gateway that names skills without end doesn't fill the window with them", async () => {
  const named = async () =>
    Array.from({ length: 5000 }, (_, number) => ({ id: "id", name: `s${number}`, description: "" }));
  // Each kind is cut at 1000, hence the bound of 2000. Both lists hold the same names here, and
  // the account's skills hide their namesakes, so fewer may remain.
  const { ask } = catalogue(undefined, { custom: named, preconfigured: named });
  expect((await ask("catalog")).skills.length).toBeLessThanOrEqual(2000);
});

test("what the account has, what comes along and what lies here stand in one list", async () => {
  mkdirSync(join(folder, "skills/mine"), { recursive: true });
  writeFileSync(join(folder, "skills/mine/SKILL.md"), manifest("mine"));
  const { ask } = catalogue();
  const { skills } = await ask("catalog");
  // An array must match in length and order too, so this also shows that "PDF" and "bad name" are
  // gone. "other" can't be installed because the application doesn't ship it.
  expect(skills).toMatchObject([
    { name: "pdf", source: "preconfigured", enabled: false, installable: true },
    { name: "other", source: "preconfigured", installable: false },
    { name: "letter", source: "custom", id: "id-letter", installable: true },
    { name: "mine", source: "local", enabled: true, installable: false },
  ]);
});

test("a skill of the account is installed from its archive, whole or not at all", async () => {
  // "Letter" and "letter" count as the same name, the folder entry is skipped, and backslashes
  // become slashes: the last file ends up as "parts/a.txt" once "letter/" is cut off.
  const bundle = zipArchive([
    { name: "letter/SKILL.md", text: manifest("Letter") },
    { name: "letter/", text: "" },
    { name: "letter\\parts\\a.txt", text: "a" },
  ]);
  const { ask } = catalogue(bundle);
  await ask("enable", { name: " letter ", id: "id-letter", source: "custom" });
  expect(readFileSync(join(folder, "skills/letter/parts/a.txt"), "utf8")).toBe("a");
  // Without a source the request counts as "custom". The existing folder stops it before the
  // gateway is asked.
  await expect(ask("enable", { name: "letter", id: "id-letter" })).rejects.toThrow("already enabled");
  expect(installed()).toEqual(["letter"]);
});

// Each case pairs a part of the expected message with the files that cause it. They fail at
// different stages: links while the archive is read, the manifest count and the common folder
// before staging, and paths, duplicates and the declared name once staging has begun.
test.each<[string, PackedFile[]]>([
  [
    "attempted to escape",
    [
      { name: "SKILL.md", text: manifest("letter") },
      { name: "../out", text: "x" },
    ],
  ],
  [
    "Invalid path",
    [
      { name: "SKILL.md", text: manifest("letter") },
      { name: "/tmp/out", text: "x" },
    ],
  ],
  [
    "outside the skill folder",
    [
      { name: "a/SKILL.md", text: manifest("letter") },
      { name: "b", text: "x" },
    ],
  ],
  [
    "exactly one SKILL.md",
    [
      { name: "SKILL.md", text: "" },
      { name: "a/skill.md", text: "" },
    ],
  ],
  ["does not match the skill", [{ name: "SKILL.md", text: manifest("another") }]],
  ["Symbolic links", [{ name: "SKILL.md", text: "", isLink: true }]],
  [
    "file already exists",
    [{ name: "SKILL.md", text: manifest("letter") }, ...Array(2).fill({ name: "a", text: "x" })],
  ],
])("an archive is refused: %s", async (message, files) => {
  const { ask } = catalogue(zipArchive(files));
  await expect(ask("enable", { name: "letter", id: "id-letter" })).rejects.toThrow(message);
  // Even a case that fails after its first file was written leaves nothing behind.
  expect(installed()).toEqual([]);
  expect(existsSync(join(folder, "out"))).toBe(false);
});

test("the skills that come along are sound, found by their names, and go to the trash", async () => {
  const { shell, ask } = catalogue();
  mkdirSync(join(folder, "resources"));
  const { cpSync } = await import("node:fs");
  cpSync(resolve("src/desktop/skill-catalogue/shipped"), join(folder, "resources/skills"), {
    recursive: true,
  });
  // "PDF" is copied from the shipped folder "pdf" but keeps its capitals at the destination, which
  // the next lines rely on.
  for (const name of ["PDF", "docx", "pptx", "xlsx"]) await ask("enable", { name, source: "preconfigured" });
  // "PDF" repeats "pdf", while "txt" and 5 name no preconfigured skill, so one kind remains.
  const documents = await ask("documents", { kinds: ["pdf", "PDF", "txt", 5] });
  expect(documents.skills).toEqual([{ name: "pdf", directory: join(folder, "skills/PDF") }]);
  const trash = vi.spyOn(shell.system, "trash").mockResolvedValue();
  await ask("disable", { name: "PDF" });
  // Disabling what isn't there succeeds and moves nothing, hence the single call below.
  await ask("disable", { name: "gone" });
  expect(trash.mock.calls).toEqual([[join(folder, "skills/PDF")]]);
  await expect(ask("disable", { name: "../x" })).rejects.toThrow("Invalid skill name.");
});

test("an archive that would unpack without end is refused before it does", () => {
  // One byte over the limit for an entry. This message comes from the check of the declared sizes,
  // which precedes any unpacking.
  const bomb = zipArchive([{ name: "a", text: "x".repeat(10 * 1024 * 1024 + 1) }]);
  expect(() => readZipFiles(bomb)).toThrow('Entry "a" is too large to read.');
  // Two bytes against a total of one: the limit for the sum applies even where each entry is
  // small.
  expect(() => readZipFiles(zipArchive([{ name: "a", text: "aa" }]), { files: 1, totalBytes: 1 })).toThrow(
    "bundle is too large",
  );
  // An end record takes 22 bytes, so 21 can't hold one; 100 zeros could, but contain no signature.
  expect(() => readZipFiles(Buffer.alloc(21))).toThrow("file too short");
  expect(() => readZipFiles(Buffer.alloc(100))).toThrow("end of central directory not found");
});
