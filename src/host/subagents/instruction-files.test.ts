/*
 * Runs loadAgentInstructions() on real files and links in a temporary folder. The setup before
 * each test lays out a personal folder and a repository side by side, and the tests add
 * instruction files to them. They cover the order of the sections, where the search upwards ends,
 * links, and the two size limits.
 */
import { chownSync, mkdirSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { setLanguage } from "../../shared/language/ui-language.ts";
import { temporaryFolder } from "../files/temporary-folder.fixture.ts";
import { projectPlaces } from "../skills/skill-places.ts";
import { loadAgentInstructions } from "./instruction-files.ts";

let root: string;
let userRoot: string;
let repo: string;

// The tests compare English error texts, hence the language. An empty .git folder is enough to
// mark the repository's root.
beforeEach(() => {
  setLanguage("en");
  root = temporaryFolder();
  userRoot = join(root, "user");
  repo = join(root, "repo");
  mkdirSync(userRoot);
  mkdirSync(join(repo, ".git"), { recursive: true });
});
afterEach(() => {
  setLanguage("pt-BR");
});

/**
 * Returns the path because the expected section headings repeat it.
 */
function write(path: string, text: string): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
  return path;
}

const load = (cwd: string) => loadAgentInstructions(cwd, { userRoot });

test("personal first, then from the repository's root down to the folder, one file each", async () => {
  write(join(root, "AGENTS.md"), "above the repository");
  // The byte order mark and the blank lines at the ends go with trim(); the blank line inside
  // stays.
  const personal = write(join(userRoot, "AGENTS.md"), "\uFEFF\n\nmine\n\nstill mine\n");
  const top = write(join(repo, "CLAUDE.md"), "root");
  const middle = write(join(repo, "a/AGENTS.md"), "middle");
  write(join(repo, "a/CLAUDE.md"), "not read beside the other");
  // A blank file yields "" rather than undefined, which ends the search in this folder before
  // CLAUDE.md is tried.
  write(join(repo, "a/b/AGENTS.md"), "  \n");
  write(join(repo, "a/b/CLAUDE.md"), "not read either: the first file is there, if empty");
  expect(await load(join(repo, "a/b"))).toBe(
    `## Instructions from ${personal}\n\nmine\n\nstill mine\n\n` +
      `## Instructions from ${top}\n\nroot\n\n## Instructions from ${middle}\n\nmiddle`,
  );
});

test("without a repository the folder alone counts, and nothing at all is no failure", async () => {
  write(join(root, "AGENTS.md"), "above");
  mkdirSync(join(root, "plain"));
  expect(await load(join(root, "plain"))).toBe("");
  // A folder that doesn't exist has no real path, so the loader goes on with the resolved one and
  // finds no files.
  expect(await load(join(root, "never/made"))).toBe("");
});

// Only root can give files away.
test.skipIf(process.getuid?.() !== 0)(
  "another user who can write above the folder gives no orders",
  async () => {
    write(join(repo, "AGENTS.md"), "theirs");
    const mine = dirname(write(join(repo, "mine/AGENTS.md"), "mine"));
    const skillFolders = async () => (await projectPlaces(mine)).map((place) => dirname(dirname(place.root)));
    expect(await load(mine)).toContain("theirs");
    expect(await skillFolders()).toContain(repo);
    // With the marker owned by another user, the repository no longer counts and only the folder
    // itself is searched.
    chownSync(join(repo, ".git"), 1234, 1234);
    expect(await load(mine)).not.toContain("theirs");
    expect(await skillFolders()).not.toContain(repo);
  },
);

test("a file reached twice counts once; one that leads outside, or is none, fails the load", async () => {
  write(join(repo, "AGENTS.md"), "shared");
  mkdirSync(join(repo, "sub"));
  symlinkSync(join(repo, "AGENTS.md"), join(repo, "sub/AGENTS.md"));
  // Files are remembered by real path, and the root is read before "sub", so the link adds
  // nothing.
  expect((await load(join(repo, "sub"))).match(/shared/g)).toHaveLength(1);

  mkdirSync(join(repo, "out"));
  symlinkSync(write(join(root, "secret"), "x"), join(repo, "out/AGENTS.md"));
  await expect(load(join(repo, "out"))).rejects.toThrow(
    `Instruction file escapes its allowed root: ${join(repo, "out/AGENTS.md")}`,
  );
  // A folder with the file's name has a real path inside the root, so it gets as far as the check
  // for a regular file.
  mkdirSync(join(repo, "odd/AGENTS.md"), { recursive: true });
  await expect(load(join(repo, "odd"))).rejects.toThrow("Instruction path is not a regular file");
});

test("sizes: a file up to 1 MiB, the whole cut at a line's end", async () => {
  // "é" takes two bytes in UTF-8, so this is exactly 1,048,576 bytes, the largest file allowed.
  // The last line break within the first 32,768 bytes follows the heading, so the whole long line
  // is dropped.
  const file = write(join(repo, "AGENTS.md"), "é".repeat(512 * 1024));
  const oneLine = await load(repo);
  expect(oneLine).toBe(`## Instructions from ${file}\n\n[Instructions truncated at 32768 bytes.]`);
  write(file, `${"é".repeat(512 * 1024)}x`);
  await expect(load(repo)).rejects.toThrow("Instruction file exceeds 1048576 bytes");

  // 400 lines of 100 bytes make 40,000: well under the limit for one file, but over the combined
  // one.
  write(file, `${"a".repeat(99)}\n`.repeat(400));
  const cut = await load(repo);
  expect(cut).toMatch(/a{99}\n\n\[Instructions truncated at 32768 bytes\.\]$/);
  // The notice takes 40 bytes and the two line breaks before it 2, which come on top of the limit.
  expect(Buffer.byteLength(cut)).toBeLessThanOrEqual(32_768 + 42);
});
