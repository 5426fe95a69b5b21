/*
 * Runs the file, search and shell tools on real folders, git repositories and processes. A test
 * calls workIn, which creates a folder and returns helpers bound to it, to one conversation and to
 * one abort signal. Each result goes into that conversation, and the write tool's question whether
 * the model knows a file is answered from there, so the order of reads, edits and writes within a
 * test decides what is allowed. Tests of searches first bring a repository into a special state
 * with git itself, or put a script named git at the front of PATH.
 */
import { execFileSync, spawnSync } from "node:child_process";
import {
  closeSync,
  constants,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { createServer } from "node:net";
import { dirname, join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../src/host/files/temporary-folder.fixture.ts";
import { toolDiffDetail } from "../../../src/host/harness/history/tool-result.ts";
import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import { Conversation } from "../conversation/conversation.ts";
import { type ToolResult, textOf } from "../conversation/records.ts";
import { type CallSurroundings, NATIVE_TOOLS } from "./native-tools.ts";

// Some tests change PATH or LANG for this whole process, and a later test would otherwise start
// their script instead of git.
afterEach(() => void vi.unstubAllEnvs());

/** Creates a folder with these files, and the tools that work in it. */
function workIn(files: Record<string, string | Buffer>) {
  const cwd = temporaryFolder();
  // The conversation gets a folder of its own, since tests expect exact listings of cwd.
  const conversation = Conversation.create(temporaryFolder(), cwd);
  // Tests also use this later to change a file without the model's knowledge, which a call of the
  // write tool would record.
  const put = (name: string, content: string | Buffer) => {
    mkdirSync(dirname(join(cwd, name)), { recursive: true });
    writeFileSync(join(cwd, name), content);
  };
  for (const [name, content] of Object.entries(files)) put(name, content);
  const controller = new AbortController();
  const surroundings: CallSurroundings = {
    ...{ cwd, images: false, signal: controller.signal },
    ...{ guard() {}, report() {}, ask: async () => undefined },
    // Connects the tools with what `call` appends below: a file counts as known only by results of
    // this same conversation.
    knows: (file: string, digest: string) => conversation.knows(file, digest),
  };
  const call = async (name: string, args: JsonRecord): Promise<ToolResult> => {
    const result = (await NATIVE_TOOLS.find((tool) => tool.name === name)?.run(
      args,
      surroundings,
    )) as ToolResult;
    const message = { role: "toolResult" as const, toolCallId: "", toolName: name, timestamp: 0 };
    // Appended before the result is returned, so that the next call can already rely on it. A tool
    // that throws leaves nothing in the conversation.
    conversation.append({ ...message, isError: result.isError === true, ...result });
    return result;
  };
  // A refusal that a tool returns arrives here as a text, while one that it throws rejects. The
  // tests expect the one or the other accordingly.
  const said = async (name: string, args: JsonRecord) => textOf((await call(name, args)).content);
  // The signal stays aborted, so this helper is for the last call of a test. Another workIn has a
  // signal of its own.
  const stop = () => controller.abort();
  return { cwd, put, call, said, stop, bytes: (name: string) => readFileSync(join(cwd, name)) };
}

/**
 * Writes each sign up to U+00FF as the one byte of that number, so "\x80" becomes the byte 0x80,
 * which is "€" in Windows-1252.
 */
const latin = (text: string) => Buffer.from(text, "latin1");
/** A text in UTF-8 in which one line is not. */
const mixed = (before: string, stray: string, after: string) =>
  Buffer.concat([Buffer.from(before), latin(stray), Buffer.from(after)]);
/**
 * The mark at the beginning becomes the bytes FF FE, by which a reader recognises the order of the
 * bytes.
 */
const utf16 = (text: string) => Buffer.from(`\uFEFF${text}`, "utf16le");

// Each row has the bytes before, the passage, its replacement and the bytes after. In the row with
// stray bytes the line with the lone E9 isn't touched and must keep it, although the new line is
// written in UTF-8. In the last row "a\nb" must match "a\r\nb", and the line that is added gets
// "\r\n" too.
test.each<[string, Buffer, string, string, Buffer]>([
  ["ISO-8859-1", latin("ação\nber\n"), "ber", "é", latin("ação\né\n")],
  ["Windows-1252", latin("\x80 5\nber\n"), "ber", "€", latin("\x80 5\n\x80\n")],
  [
    "stray bytes",
    mixed("ação\nJosé\n", "Jos\xe9\n", "ber\n"),
    "ber",
    "→ é",
    mixed("ação\nJosé\n", "Jos\xe9\n", "→ é\n"),
  ],
  ["UTF-16", utf16("olá\nber\n"), "ber", "→", utf16("olá\n→\n")],
  ["a byte order mark", Buffer.from("\uFEFFolá"), "olá", "oi", Buffer.from("\uFEFFoi")],
  ["Windows line ends", Buffer.from("a\r\nb\r\nc"), "a\nb", "1\n2\n3", Buffer.from("1\r\n2\r\n3\r\nc")],
])("a changed file keeps %s", async (_, before, old_text, new_text, after) => {
  const { said, bytes } = workIn({ "a.txt": before });
  expect(await said("edit", { path: "a.txt", old_text, new_text })).toMatch(/^Changed/);
  // Compares bytes, since two encodings of the same text would look equal once they are decoded.
  expect(bytes("a.txt")).toEqual(after);
});

test("an edit that changes nothing is no success", async () => {
  const { call } = workIn({ "a.txt": "one" });
  expect((await call("edit", { path: "a.txt", old_text: "one", new_text: "one" })).isError).toBe(true);
});

test("a passage that was copied with other signs is shown its place", async () => {
  // The file has a tab, curly quotes and a long dash where old_text has four spaces, straight
  // quotes and a hyphen. An exact comparison fails, so the place can only come from a looser one.
  const { said } = workIn({ "a.py": "def f():\n\treturn “um” – dois\n" });
  const args = { path: "a.py", old_text: 'f():\n    return "um" - dois', new_text: "" };
  expect(await said("edit", args)).toMatch(/From line 1 /);
  expect(await said("edit", { ...args, old_text: "return three" })).toBe("old_text does not stand in a.py.");
});

test("a model that takes no pictures is told when a file is one", async () => {
  // The signature at the start of a PNG file is enough here. workIn sets `images` to false, which
  // stands for a model that takes no pictures.
  const { said } = workIn({ "screen.png": latin("\x89PNG\r\n\x1a\n\0") });
  expect(await said("read", { path: "screen.png" })).toContain("picture, which you can't see");
});

test("a line in two encodings is read and changed as a whole", async () => {
  // The "ã" takes two bytes in UTF-8, while the last "é" is the single byte E9, so neither
  // encoding alone fits the line.
  const line = Buffer.concat([Buffer.from("João, São, "), latin("Jos\xe9")]);
  const { said, bytes } = workIn({ "a.txt": line });
  expect(await said("read", { path: "a.txt" })).toBe("João, São, José");
  expect(await said("grep", { pattern: "São" })).toBe("a.txt:1: João, São, José");
  await said("edit", { path: "a.txt", old_text: "José", new_text: "José →" });
  // An E9 that was left as it is would be decoded to a replacement sign here. The changed line
  // must therefore be in UTF-8 from end to end, unlike an untouched line, which keeps its bytes.
  expect(String(bytes("a.txt"))).toBe("João, São, José →");
});

test("a whole new text takes the form of the old one, or is refused", async () => {
  const { said, bytes } = workIn({ "a.txt": latin("ação\r\nfim\r\n") });
  // The model sees neither "\r" nor the last line end. The write that follows lacks both, and the
  // tool has to add them again. Without this read it would be refused.
  expect(await said("read", { path: "a.txt" })).toBe("ação\nfim");
  await said("write", { path: "a.txt", content: "só\nisto" });
  expect(bytes("a.txt")).toEqual(latin("só\r\nisto\r\n"));
  await expect(said("write", { path: "a.txt", content: "→" })).rejects.toThrow(
    'ISO-8859-1, which has no "→"',
  );
  // The refusal must come before anything is written, or the old text would be lost to a failed
  // call.
  expect(bytes("a.txt")).toEqual(latin("só\r\nisto\r\n"));
  // A missing line end can be added.
  await said("write", { path: "b.txt", content: "b" });
  // No read is needed before this, since the model wrote the whole text itself.
  await said("write", { path: "b.txt", content: "b\n" });
  expect(String(bytes("b.txt"))).toBe("b\n");
  // A line end from elsewhere doesn't become that of all lines.
  await said("write", { path: "run.sh", content: "# pasted\r\ncd app\nmake\n" });
  // The old text has one "\r\n" and two "\n". Taking the first line end for the form of the file
  // would put "\r\n" into a shell script.
  await said("write", { path: "run.sh", content: "cd app\nmake all\n" });
  expect(String(bytes("run.sh"))).toBe("cd app\nmake all\n");
});

test("nothing is replaced that the model doesn't know as it is", async () => {
  const { said, put, bytes } = workIn({ "a.txt": "mine\n" });
  const write = () => said("write", { path: "a.txt", content: "x\n" });
  // The file exists, but nothing in the conversation shows its text yet.
  expect(await write()).toMatch(/read it/);
  await said("read", { path: "a.txt" });
  put("a.txt", "mine\nand more\n");
  // The earlier read doesn't count any more, since the file's content has changed after it.
  expect(await write()).toMatch(/read it/);
  // The edit succeeds, but the model still doesn't know the rest of the file.
  expect(await said("edit", { path: "a.txt", old_text: "mine", new_text: "ours" })).toMatch(/^Changed/);
  expect(await write()).toMatch(/read it/);
  // Nor does it after reading a part.
  await said("read", { path: "a.txt", limit: 1 });
  expect(await write()).toMatch(/read it/);
  expect(String(bytes("a.txt"))).toBe("ours\nand more\n");
  await said("read", { path: "a.txt", offset: 2 });
  // The line read before with limit 1 and this rest come from the same text and together cover the
  // file, so now it may be replaced.
  expect(await write()).toMatch(/^Replaced/);
  // The person undoes that: the model had read this text, but takes its own for the present one.
  put("a.txt", "ours\nand more\n");
  expect(await write()).toMatch(/read it/);
});

test("a pipe, which may never end, is not read", async () => {
  const { cwd, said } = workIn({});
  // Nobody has this pipe open for writing, so simply opening it to read would wait for a writer.
  // The refusal has to come from a look at the kind of file.
  execFileSync("mkfifo", [join(cwd, "pipe")]);
  await expect(said("read", { path: "pipe" })).rejects.toThrow(/no regular file/);
});

test("a search finds what there is, but for what is ignored", async () => {
  // No system has this locale. Letters such as "ç", which take two bytes, must still count as one
  // sign in "a[çc]ão" and be found without regard to case.
  vi.stubEnv("LANG", "xx_XX.UTF-8");
  const needle = "uma agulha: ação\n";
  const { cwd, said } = workIn({
    ...{ ".gitignore": "dist\n", "dist/a.js": needle, "src/a.ts": needle, "src/old.pas": latin(needle) },
    ...{ "lib/x.ts": needle, "lib/.gitignore": "tmp\n", "lib/tmp/x.ts": needle },
  });
  // One repository lies within the other. The outer one doesn't list the files of lib, so the
  // search has to enter it, and there the rules of lib's own .gitignore hold.
  for (const folder of [cwd, join(cwd, "lib")]) execFileSync("git", ["init", "--quiet"], { cwd: folder });
  symlinkSync("src/a.ts", join(cwd, "link.ts"));
  // Keeps the names alone and sorts them, since the order of the matches doesn't matter here.
  const places = async (args: JsonRecord) =>
    (await said("grep", args))
      .split("\n")
      .map((line) => line.split(":")[0])
      .sort();
  expect(await places({ pattern: "agulha" })).toEqual(["lib/x.ts", "src/a.ts", "src/old.pas"]);
  expect(await said("grep", { pattern: "a[çc]ão", files: "*.pas" })).toBe("src/old.pas:1: uma agulha: ação");
  // A comma doesn't separate patterns, so no file fits. The answer must repeat the pattern for the
  // model to notice.
  expect(await said("grep", { pattern: "ação", files: "*.pas,*.txt" })).toMatch(/^No file.*,\*\.txt/);
  expect(await places({ pattern: "AÇÃO", ignore_case: true, files: "**/*.ts" })).toEqual([
    "lib/x.ts",
    "src/a.ts",
  ]);
  expect(await places({ pattern: "agulha", path: "dist" })).toEqual(["dist/a.js"]);
  // Named as the path, the link is followed and the match is told under the file's real name. The
  // search of the whole folder above leaves the link out, so that the line doesn't come twice.
  expect(await places({ pattern: "agulha", path: "link.ts" })).toEqual(["src/a.ts"]);
  expect((await said("glob", { pattern: "*.{ts,js}" })).split("\n").sort()).toEqual([
    "lib/x.ts",
    "link.ts",
    "src/a.ts",
  ]);
  await expect(said("grep", { pattern: "(" })).rejects.toThrow(/parenthes/);
});

test.each(["a plain folder", "a repository"])("in %s, a search finds texts in UTF-16", async (kind) => {
  const table = "CREATE TABLE ação\r\n";
  const { cwd, said } = workIn({
    "a.txt": "ação",
    "sql/le.sql": utf16(table),
    "sql/be.sql": utf16(table).swap16(),
  });
  if (kind === "a repository") execFileSync("git", ["init", "--quiet"], { cwd });
  // The "$" must match before "\r\n" in both orders of bytes. swap16 changes a buffer in place,
  // which is harmless above, since utf16 creates a new one for each file.
  expect((await said("grep", { pattern: "a[çc]ão$" })).split("\n").sort()).toEqual([
    "a.txt:1: ação",
    "sql/be.sql:1: CREATE TABLE ação",
    "sql/le.sql:1: CREATE TABLE ação",
  ]);
  expect(await said("grep", { pattern: "table", ignore_case: true, files: "le.*" })).toMatch(
    /^sql\/le.sql:1: [^\n]+$/,
  );
  expect(await said("grep", { pattern: "needle" })).toBe("No matches.");
});

test("a warning of git's is no failure of the search", async () => {
  const { cwd, said } = workIn({ "a.txt": "ação\n", rules: "dist\n" });
  execFileSync("git", ["init", "--quiet"], { cwd });
  // Git reads no rules through a link, and says so.
  symlinkSync("rules", join(cwd, ".gitignore"));
  expect(await said("grep", { pattern: "ação" })).toMatch(/^a.txt:1: ação\n\[not everything .*\.gitignore/);
  // A search without matches must carry the remark as well, or the model would take "No matches."
  // for the whole truth.
  expect(await said("grep", { pattern: "needle" })).toMatch(/^No matches\.\n\[not everything .*\.gitignore/);
});

test("a link that leads in a circle stops no search", async () => {
  const { cwd, said } = workIn({ "a.txt": "needle\n" });
  // The link leads to itself, so the system refuses to open it. That error must concern this one
  // entry and not the whole search.
  symlinkSync("circle", join(cwd, "circle"));
  expect(await said("glob", { pattern: "*" })).toBe("a.txt");
  expect(await said("grep", { pattern: "needle" })).toBe("a.txt:1: needle");
  // In this syntax "\|" is the plain sign and doesn't separate alternatives, so the pattern finds
  // nothing although "needle" is there. The answer explains that.
  expect(await said("grep", { pattern: "needle\\|thread" })).toMatch(/^No matches\.\n.*alternatives/);
});

test("a search works where git keeps its files elsewhere, as for a separate working copy", async () => {
  const { cwd, said } = workIn({ "a.txt": "needle\n" });
  // This leaves a file named .git in the folder, not a folder, which code that looks for a
  // repository must accept too.
  execFileSync("git", ["init", "--quiet", "--separate-git-dir", join(temporaryFolder(), "git")], { cwd });
  expect(await said("grep", { pattern: "needle" })).toBe("a.txt:1: needle");
});

test("one file with very long lines takes nothing from a search but itself", async () => {
  const code = "const render = (props) => needle;\n";
  // The middle file is a single line of 17 × 30,000 = 510,000 characters, full of "const" and "="
  // but without "needle". The pattern has to try a vast number of combinations there before it
  // fails. z.ts comes after it by name and must still be searched.
  const { said } = workIn({
    ...{ "a.ts": code, "lib/all.min.js": "const f=(a,b)=>a;".repeat(30_000), "z.ts": code },
  });
  const found = (await said("grep", { pattern: "const.*=.*needle" })).split("\n");
  expect(found).toEqual([
    "a.ts:1: const render = (props) => needle;",
    "z.ts:1: const render = (props) => needle;",
    "[not searched, since their lines are too long for this pattern: lib/all.min.js]",
  ]);
});

test("of a very long line a search shows the part that it has found", async () => {
  const { said } = workIn({ "all.min.js": `${"é();".repeat(9000)}needle(1);${"f();".repeat(9000)}` });
  // The excerpt has 250 characters before the match and 500 in all: 250 + 10 for "needle(1);" +
  // 240. Each "é" is two bytes, so the match begins at character 36,000 but at byte 45,000, and
  // mixing up the two would cut out a wrong part.
  expect(await said("grep", { pattern: "need.e" })).toMatch(
    /^all.min.js:1: …[é();]{250}needle\(1\);[f();]{240}…$/,
  );
});

test.skipIf(process.platform === "win32")("a search ends also if git has ended before", async () => {
  const { said } = workIn({ "a.txt": "line\n" });
  const programs = temporaryFolder();
  // Calls without --column go on to the real git, by the PATH from before the change below. For
  // the search itself the script ends at once, while a process in the background writes 6000
  // matches a moment later. Whoever waits for the end of git must still read on, and stop after
  // 200 lines.
  const script = `#!/bin/sh
case "$*" in *--column*) ;; *) PATH='${process.env.PATH}' exec git "$@" ;; esac
(sleep 0.1; printf 'a.txt\\000%s\\0001\\000line\\n' $(seq 6000)) &
`;
  writeFileSync(join(programs, "git"), script, { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
  expect(await said("grep", { pattern: "line" })).toMatch(/a\.txt:200: line\n\[more matches/);
});

test.skipIf(process.platform === "win32")("a search that finds no end is given up", async () => {
  const { said } = workIn({});
  const programs = temporaryFolder();
  // As on a drive that no longer answers, where signals don't help either.
  writeFileSync(join(programs, "git"), "#!/bin/sh\ntrap '' TERM\nsleep 9 & wait; wait", { mode: 0o755 });
  vi.stubEnv("PATH", `${programs}:${process.env.PATH}`);
  // Taken before the spy is set, since the replacement would otherwise call itself. Divided by
  // 1000, the limit of five minutes passes in 0.3 seconds, long before the script's sleep of nine
  // ends.
  const { timeout } = AbortSignal;
  const limit = vi.spyOn(AbortSignal, "timeout").mockImplementation((ms) => timeout(ms / 1000));
  onTestFinished(() => limit.mockRestore());
  await expect(said("grep", { pattern: "x" })).rejects.toThrow("given up after 5 minutes");
});

test("a command that was stopped before it began is not said to have failed", async () => {
  const { said, stop } = workIn({});
  const answer = said("bash", { command: "echo hello" });
  // Runs before the command gets its line to begin, since runCommand first waits for its pipes.
  // The shell then reads nothing and ends with an error of its own, and the abort must be told
  // instead of that exit code.
  stop();
  await expect(answer).rejects.toThrow("aborted");
});

test("a line's end is found before Windows line ends, and submodules may be included by default", async () => {
  const { cwd, said } = workIn({ "a.cs": "use needle;\r\nneedle; x\r\n" });
  execFileSync("git", ["init", "--quiet"], { cwd });
  // With this setting git's grep also goes into submodules unless it is told otherwise. The
  // untracked a.cs must be found all the same.
  execFileSync("git", ["config", "submodule.recurse", "true"], { cwd });
  // The second line has "needle;" too, but not at its end. The first counts although a "\r"
  // follows.
  expect(await said("grep", { pattern: "needle;$" })).toBe("a.cs:1: use needle;");
  await expect(said("grep", { pattern: "(" })).rejects.toThrow(/'\('/);
});

test("files whose changes the repository doesn't show are searched, except for pictures", async () => {
  // For git both attributes make a file binary, which a search of texts passes over. Yet a lock
  // file is a readable text, so the two kinds must be told apart.
  const attributes = "*.lock -diff\n*.png binary\n";
  const { cwd, said } = workIn({
    ...{ ".gitattributes": attributes, "a.lock": "needle", "a.png": "needle" },
    "sub/b.lock": "a needle",
  });
  execFileSync("git", ["init", "--quiet"], { cwd });
  execFileSync("git", ["add", "."], { cwd });
  expect(await said("grep", { pattern: "needle" })).toBe("a.lock:1: needle\nsub/b.lock:1: a needle");
  // The attributes stand in the folder above the one that is searched and must be taken into
  // account from there.
  expect(await said("grep", { pattern: "needle", path: "sub" })).toBe("sub/b.lock:1: a needle");
  expect(await said("grep", { pattern: "needle", path: "a.lock" })).toBe("a.lock:1: needle");
});

test("a search starts no program that the repository names for missing files", async () => {
  const { cwd, said } = workIn({ ".gitignore": "dist\n", "a.txt": "needle\n" });
  const git = (...words: string[]) => execFileSync("git", words, { cwd, encoding: "utf8" }).trim();
  git("init", "--quiet");
  git("add", ".gitignore");
  const ignored = git("rev-parse", ":.gitignore");
  // With this mark git takes the rules from the index when the file is gone from the folder. The
  // next two steps remove the file and the stored object that the index names, so git can't read
  // the rules without fetching them.
  git("update-index", "--skip-worktree", ".gitignore");
  rmSync(join(cwd, ".gitignore"));
  rmSync(join(cwd, ".git/objects", ignored.slice(0, 2)), { recursive: true });
  // These settings tell git that missing objects come from "origin", and the last one names the
  // program to start for that. It would create the file "proof" in the folder.
  for (const [name = "", value = ""] of [
    ["core.repositoryFormatVersion", "1"],
    ["extensions.partialClone", "origin"],
    ["remote.origin.url", "."],
    ["remote.origin.uploadpack", "touch proof; false"],
  ]) {
    git("config", name, value);
  }
  expect(await said("grep", { pattern: "needle" })).toBe("a.txt:1: needle");
  expect(await said("glob", { pattern: "*.txt" })).toBe("a.txt");
  expect(await workIn({}).said("glob", { pattern: "**" })).toBe("No files found.");
  // The right results above aren't enough: they could also come from a search that had started the
  // program.
  expect(existsSync(join(cwd, "proof"))).toBe(false);
});

test("a file that git ignores is not taken for a missing one", async () => {
  const { cwd, said } = workIn({ ".gitignore": ".env\ndist/\n", ".env": "KEY=1\n", "dist/a.js": "a\n" });
  execFileSync("git", ["init", "-q"], { cwd });
  // Without the remark the model might add such a file to a commit, or wonder why a search doesn't
  // show it.
  expect(await said("glob", { pattern: ".env" })).toBe(".env\n[ignored by git]");
  expect(await said("glob", { pattern: "**/*.js" })).toBe("dist/a.js\n[ignored by git]");
});

test("packages are left out of a new repository, and a folder's name may look like a pattern", async () => {
  const needle = "needle";
  const { cwd, said } = workIn({ "app/[id]/page.tsx": needle, "node_modules/x/index.js": needle });
  execFileSync("git", ["init", "--quiet"], { cwd });
  // As a pattern, "[id]" stands for one letter, "i" or "d", and wouldn't match the folder of that
  // name. The brackets must also be tried as they are.
  expect(await said("glob", { pattern: "app/[id]/*.{ts,tsx}" })).toBe("app/[id]/page.tsx");
  expect(await said("glob", { pattern: "app/*" })).toBe("Only folders match: `read` lists them.");
  expect(await said("grep", { pattern: needle })).toBe("app/[id]/page.tsx:1: needle");
  const named = "node_modules/x/index.js:1: needle";
  expect(await said("grep", { pattern: needle, path: "node_modules/x" })).toBe(named);
  // A pattern that names the folder brings the packages back, just as a path does. Without either,
  // the search above leaves them out, though no .gitignore lists them.
  expect(await said("grep", { pattern: needle, files: "node_modules/**" })).toBe(named);
});

test("files are found in a folder with a long name", async () => {
  const { cwd, said } = workIn({ "src/shared/text/a.ts": "" });
  execFileSync("git", ["init", "--quiet"], { cwd });
  execFileSync("git", ["add", "."], { cwd });
  expect(await said("glob", { pattern: "src/shared/text/*.ts" })).toBe("src/shared/text/a.ts");
});

test("outside of repositories each folder's own list of what it ignores holds", async () => {
  const { said } = workIn({
    "a/.gitignore": "dist\n",
    "a/dist/x.js": "needle",
    "a/x.js": "needle",
    "a/empty.js": "",
  });
  expect(await said("grep", { pattern: "needle" })).toBe("a/x.js:1: needle");
  // An empty file has no lines, so a list that was made from the results of a text search would
  // lack it.
  expect((await said("glob", { pattern: "**/*.js" })).split("\n").sort()).toEqual(["a/empty.js", "a/x.js"]);
});

test.each(["a plain folder", "a repository", "a repository that stores it elsewhere", "an ignored folder"])(
  "in %s, searches don't read a film into memory",
  async (kind) => {
    const { cwd, put, said } = workIn({ "notes.txt": "needle", "film.mp4": "", "inner/a.txt": "" });
    const git = (...args: string[]) => execFileSync("git", args, { cwd });
    // The inner repository exists in all four cases, also within the plain folder.
    git("init", "--quiet", "inner");
    if (kind !== "a plain folder") git("init", "--quiet");
    if (kind.endsWith("elsewhere")) {
      // Added while the film is still empty, since git would otherwise read all of it. The filter
      // set afterwards concerns a file that git already knows and may want to compare.
      git("add", "film.mp4");
      put(".gitattributes", "*.mp4 filter=lfs -text");
    }
    if (kind === "an ignored folder") put(".git/info/exclude", "*");
    // Gives the file a length of 2^40 bytes without writing any. Reading it as a whole would
    // exhaust the memory, so the test would fail and not merely be slow.
    truncateSync(join(cwd, "film.mp4"), 2 ** 40);
    const files = (await said("glob", { pattern: "**/*.{mp4,txt}" })).split("\n");
    expect(files.sort()).toEqual(["film.mp4", "inner/a.txt", "notes.txt"]);
    expect(await said("grep", { pattern: "needle" })).toBe(
      "notes.txt:1: needle\n[not searched, since they are too large: film.mp4]",
    );
    // Naming the file as the path doesn't lift the limit on its size.
    expect(await said("grep", { pattern: "needle", path: "film.mp4" })).toMatch(/too large: film.mp4/);
  },
);

test.each(["inner/*.txt", "{inner,other}/a.txt", "*/a.txt", "**/inner/a.txt", "inner/**"])(
  "the pattern %s also finds files in a repository inside the folder",
  async (pattern) => {
    const { cwd, said } = workIn({ "inner/a.txt": "needle" });
    execFileSync("git", ["init", "--quiet", join(cwd, "inner")]);
    expect(await said("glob", { pattern })).toBe("inner/a.txt");
    // From here on the outer folder is a repository too and sees the inner one as a single entry
    // without its files. The same pattern is thus tested both with and without git's list of the
    // outer folder.
    execFileSync("git", ["init", "--quiet", cwd]);
    expect(await said("glob", { pattern })).toBe("inner/a.txt");
    expect(await said("grep", { pattern: "needle", files: pattern })).toBe("inner/a.txt:1: needle");
  },
);

test("a search doesn't leave the folder by a link that stands where its repository names another one", async () => {
  const { cwd, said } = workIn({ "a.txt": "needle" });
  const other = workIn({ "b.txt": "needle" }).cwd;
  for (const folder of [cwd, other]) execFileSync("git", ["init", "--quiet"], { cwd: folder });
  // The mode 160000 marks an entry for another repository, as submodules have. The index then
  // names "lib" as one, though no such folder was ever there.
  const entry = "160000 4b825dc642cb6eb9a060e54bf8d69288fbee4904\tlib\n";
  execFileSync("git", ["update-index", "--index-info"], { cwd, input: entry });
  // A search that enters "lib" because of the index would follow this link and find b.txt.
  symlinkSync(other, join(cwd, "lib"));
  expect(await said("glob", { pattern: "*.txt" })).toBe("a.txt");
  expect(await said("grep", { pattern: "needle" })).toBe("a.txt:1: needle");
});

test.each<[string, (project: string, elsewhere: string) => void]>([
  [
    "whose settings claim another folder",
    (cwd, elsewhere) => execFileSync("git", ["config", "core.worktree", elsewhere], { cwd }),
  ],
  [
    "with a link in the place of a folder",
    (cwd, elsewhere) => {
      rmSync(join(cwd, "keys"), { recursive: true });
      symlinkSync(join(elsewhere, "keys"), join(cwd, "keys"));
    },
  ],
])("a search reads no files outside of a project %s", async (_, claim) => {
  // Because of "-diff" git takes the files for binary, so the search has to look into them
  // separately. That way, too, must stay within the project. The file is empty here, and a match
  // could only come from the other folder, where the same name holds "secret".
  const { cwd, said } = workIn({ ".gitattributes": "* -diff", "keys/id": "" });
  execFileSync("git", ["init", "--quiet"], { cwd });
  execFileSync("git", ["add", "."], { cwd });
  claim(cwd, workIn({ "keys/id": "secret" }).cwd);
  expect(await said("grep", { pattern: "secret" })).toBe("No matches.");
});

test.skipIf(process.platform === "win32")("a pipe is not written to, and stays", async () => {
  const { cwd, said } = workIn({});
  execFileSync("mkfifo", ["events"], { cwd });
  // Somebody who listens, without whom opening the pipe would never end.
  const listener = openSync(join(cwd, "events"), constants.O_RDONLY | constants.O_NONBLOCK);
  onTestFinished(() => closeSync(listener));
  await expect(said("write", { path: "events", content: "stop" })).rejects.toThrow("no regular file");
  // A file that was prepared beside the pipe, to be put in its place, would show up here.
  expect(readdirSync(cwd)).toEqual(["events"]);
});

test("a file whose name came from a Mac is opened and changed, not made a second time", async () => {
  // Both look the same: the first has "ü" as one sign, the second as "u" with a combining mark. On
  // a file system that compares bytes they are two names.
  const [typed, fromMac] = ["f\u00fchrung.html", "fu\u0308hrung.html"];
  const { cwd, said } = workIn({ [fromMac]: "alt" });
  expect(await said("glob", { pattern: typed })).toBe(fromMac);
  expect(await said("read", { path: typed })).toBe("alt");
  await said("edit", { path: typed, old_text: "alt", new_text: "neu" });
  // Needs no second read: the model had read the whole text before its edit.
  await said("write", { path: typed, content: "ganz neu" });
  // A second entry would mean that the tools had created a file under the typed name.
  expect(readdirSync(cwd)).toEqual([fromMac]);
  expect(readFileSync(join(cwd, fromMac), "utf8")).toBe("ganz neu");
});

test("the pictures in a notebook hide neither its other lines nor a change, and are never written over unread", async () => {
  const notebook = ["{", '"título": "vendas",', "A".repeat(300_000), '"fim": 1', "}"].join("\n");
  const { call, said, bytes } = workIn({ "a.ipynb": notebook });
  const shown = await said("read", { path: "a.ipynb" });
  expect(shown.length).toBeLessThan(5000);
  // Of the line with 300,000 characters 4000 are shown, which leaves 296,000. The lines after it
  // must follow nevertheless.
  expect(shown).toMatch(/296000 more characters: read this line with limit 1\]\n"fim": 1\n\}$/);
  // Written back, the shown text would replace the picture by its beginning and the remark. A read
  // that cut a line therefore doesn't count as knowing the file.
  expect(await said("write", { path: "a.ipynb", content: shown })).toContain("haven't read");
  const { details } = await call("edit", { path: "a.ipynb", old_text: "vendas", new_text: "compras" });
  expect(toolDiffDetail("edit", { details })?.after).toContain("compras");
  expect(bytes("a.ipynb").toString()).toBe(notebook.replace("vendas", "compras"));
});

test("a long folder comes in parts, like a long file", async () => {
  const { said } = workIn(Object.fromEntries(Array.from({ length: 2100 }, (_, index) => [`a/${index}`, ""])));
  // A part has 2000 entries, so 100 of the 2100 remain and the next part begins at 2001.
  expect(await said("read", { path: "a" })).toMatch(/\n\n\[100 more lines; go on with offset 2001\]$/);
});

// The first row needs both outputs in one pipe, or their order would be lost, and one that can be
// opened again by name. In the third the editor from the settings would wait for a minute, so git
// gets an error with advice instead. In the last two the command itself names an editor that
// differs from the person's, and it is run.
test.each([
  ["echo a; echo b > /dev/stderr; echo c | tee /dev/stdout", /^a\nb\nc\nc\n$/],
  ["printf '\\033[1;31m\\033[Kred\\033[0m'", /^red$/],
  ["git init -q; git config core.editor 'sleep 60; :'; git commit --allow-empty", /GIT_EDITOR=true/],
  ["git init -q; EDITOR='echo Named >' git commit -q --allow-empty; git log --format=%s", /^Named$/m],
  ["git init -q; git -c core.editor='echo Named >' commit -q --allow-empty; git log --format=%s", /^Named$/m],
])("a command runs as in a terminal where nobody types: %s", async (command, said) => {
  expect(await workIn({}).said("bash", { command })).toMatch(said);
});

test("where a command has opened a terminal for the person, git opens their editor", async () => {
  const git =
    "git init -q; git config core.editor 'echo Theirs >'; git commit --allow-empty; git log --format=%s";
  // `script` gives git a terminal as its input. The check for one in GIT_EDITOR then succeeds, and
  // the editor from the settings runs even though it is the person's own.
  expect(await workIn({}).said("bash", { command: `script -qec "${git}" /dev/null` })).toContain("Theirs");
});

/**
 * The check for windows gets the connections from `ss`. Where that program doesn't exist, the
 * status is null and the next test is left out.
 */
const canSeeWindows = spawnSync("ss").status === 0;

test.runIf(canSeeWindows)(
  "an editor that a command has opened for the person stays when the command's time is over",
  async () => {
    const { cwd, said } = workIn({});
    // Listens under a name like that of a Wayland screen, so that a program connected to it counts
    // as one with a window.
    const screen = createServer().listen(join(cwd, "wayland-9"));
    onTestFinished(() => void screen.close());
    // The shell prints its process id and then becomes node by `exec`, so the number at the start
    // of the answer is that of the program with the window.
    const open = `echo $$; exec node -e 'net.connect("wayland-9")' browser`;
    const answer = await said("bash", { command: open, timeout: 3 });
    expect(answer).toContain("still open after 3 seconds");
    // The signal can only be sent if the process still exists, which shows that the time limit has
    // spared it. It also ends the process, which nothing else here would do.
    expect(process.kill(Number.parseInt(answer, 10), "SIGTERM")).toBe(true);
    // Nobody sees a browser that only runs tests.
    expect(await said("bash", { command: `${open} --headless`, timeout: 3 })).not.toContain("still open");
  },
);

test("a command that nobody here may end, as with sudo, doesn't hold the agent up after its time or a stop", async () => {
  // Every signal fails, also the one that asks whether a group is alive. The commands thus run on,
  // and only the timer in `stop` can bring an answer.
  const refused = vi.spyOn(process, "kill").mockImplementation(() => {
    throw new Error("kill EPERM");
  });
  onTestFinished(() => refused.mockRestore());
  const { said, stop } = workIn({});
  const stopped = said("bash", { command: "echo begun; sleep 8" });
  // A folder of its own also means a signal of its own, so this command meets its time limit and
  // not the stop. Both answers come about four seconds after the start, one second and then three
  // of waiting, well before the sleep of eight ends.
  const late = workIn({}).said("bash", { command: "echo begun; sleep 8", timeout: 1 });
  setTimeout(stop, 1000);
  const answer = "begun\n[can't be ended: still running]";
  expect(await Promise.all([stopped, late])).toEqual([answer, answer]);
});

test("a command that can't be started leaves no pipe open", async () => {
  const { said } = workIn({});
  // The listing opens a descriptor itself, but does so in both counts, so the comparison holds.
  const open = () => readdirSync("/dev/fd").length;
  const before = open();
  // Node refuses the null byte when the command is to be started. By then the pipes are already
  // open, and somebody has to close them.
  await expect(said("bash", { command: "echo \0" })).rejects.toThrow(/null bytes/);
  // Asks again and again, since the pipes may be closed a little after the call was rejected.
  await expect.poll(open).toBe(before);
});

test("a wrong folder for a command is told by its name", async () => {
  // Node reports a missing folder as if the program itself didn't exist, so the folder is looked
  // up before the start.
  await expect(workIn({}).said("bash", { command: "ls", cwd: "gone" })).rejects.toThrow(/ENOENT.*gone/);
});
