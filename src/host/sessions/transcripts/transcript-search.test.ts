/*
 * Runs the searches against real conversation files in a temporary folder, from the written JSON
 * line to the hit with its turn, snippet and offset. One helper builds a line, another writes
 * lines to a file and answers the source to search. The tests of prompts share the module's state
 * with its background work, so they wait for that work before they look at its results. Expected
 * turns and places follow from the order of the lines and the letters of the texts.
 */
import { appendFileSync, rmSync, statSync, truncateSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import { setLogSink } from "../../diagnostics/log.ts";
import { temporaryFolder } from "../../files/temporary-folder.fixture.ts";
import { goalPrompt } from "../../harness/prompts/goal.ts";
import { sessionReferencePrompt } from "../../harness/prompts/session-reference.ts";
import { undoneChangesPrompt } from "../../harness/prompts/undone-changes.ts";
import { saveRegistry } from "../registry-store.ts";
import type { SessionGoal } from "../session-goal.ts";
import { promptsSettled, searchPrompts } from "./prompt-index.ts";
import { SpokenTexts } from "./spoken-texts.ts";
import type { TranscriptSource } from "./transcript-file.ts";
import { snippetAround } from "./transcript-lines.ts";
import { searchSessions, searchTranscripts, transcriptSources } from "./transcript-search.ts";

let root: string;
let count: number;
beforeEach(() => {
  root = temporaryFolder();
  vi.stubEnv("VORQ_STORE_ROOT", join(root, "store"));
  count = 0;
});
// Background work finds the index file's path only when it runs, so it must end before the
// variable is restored; otherwise it would use another store.
afterEach(async () => {
  await promptsSettled();
  vi.unstubAllEnvs();
});

/**
 * The key order matters: "message" opening with the role and then a content list is the form whose
 * texts are taken without a full parse. The default id ends in the first nine characters of the
 * text, so "second" from the user gets "user-second".
 */
const says = (role: string, text: string, id = `${role}-${text.slice(0, 9)}`) => {
  const content = [
    { type: "thinking", thinking: "unspoken" },
    { type: "text", text },
  ];
  return JSON.stringify({ type: "message", id, timestamp: 5, message: { role, content } });
};
/**
 * The counter is raised before `updatedAt` is computed, so the first source gets 99 and the next
 * 98: sources made earlier count as more recent.
 */
function conversation(lines: string[], title = "untitled"): TranscriptSource {
  const sessionId = `s${count++}`;
  const file = join(root, `${sessionId}.jsonl`);
  writeFileSync(file, `${lines.join("\n")}\n`);
  return { sessionId, title, cwd: "/project", file, updatedAt: 100 - count };
}
const deep = (sources: TranscriptSource[], query: string) => searchSessions(sources, query, { deep: true });
const found = async (text: string, query: string) =>
  (await searchTranscripts([conversation([says("assistant", text)])], query)).length === 1;

// FoldedText drops "^" in both rows with "a^b", but `foldLine` strips accents only from a text
// with a character beyond ASCII, such as "ã". In the last two rows the word stands in the line,
// yet only in the thinking part or as the role, never in a spoken text.
test.each([
  ["um Café forte", "cafe", true],
  ["um CAFE forte", "Café", true],
  ["decomposed cafe\u0301", "café", true],
  ["Tiếng Việt, ЙОГУРТ, 한국어", "tieng viet, йогурт, 한국어", true],
  ["over\n  two lines", "over two", true],
  ['it says "hi" \\o/', 'says "hi" \\o/', true],
  ["😀 and 👍🏽", "😀 and 👍", true],
  ["only ASCII: a^b", "a^b", false],
  ["not only ASCII: a^b ã", "a^b", true],
  ["é", "é", false],
  ["anything", "unspoken", false],
  ["anything", "assistant", false],
])("in %j the query %j is found: %s", async (text, query, expected) => {
  expect(await found(text, query)).toBe(expected);
});

test("lines are read however they are written", async () => {
  // Without the `u` flag the pattern matches UTF-16 units, so the emoji becomes two escapes, d83d
  // and de00. The reader has to join them: 0x10000 + (0x3d << 10) + 0x200 is 0x1f600.
  const escaped = says("assistant", "a caf\u00e9 \u{1f600}").replace(
    /[^\0-\x7f]/g,
    (unit) => `\\u${unit.charCodeAt(0).toString(16).padStart(4, "0")}`,
  );
  // The spaces around the colons break the byte pattern for the role, so this line is parsed
  // completely.
  const spaced = says("assistant", "spaced words").replace(/":/g, '" : ');
  // Here the id and the time stand inside the message and the content is a plain string, so the
  // fallbacks in `spoken` supply them. The carriage return added below is white space to the JSON
  // parser.
  const chat = JSON.stringify({
    type: "message",
    message: { id: "c1", role: "assistant", content: "plain words", createdAt: 7 },
  });
  const source = conversation([escaped, spaced, `${chat}\r`]);
  expect(await searchTranscripts([source], "cafe \u{1f600}")).toHaveLength(1);
  expect(await searchTranscripts([source], "spaced words")).toHaveLength(1);
  expect(await searchTranscripts([source], "plain words")).toMatchObject([{ messageId: "c1", at: 7 }]);
});

test("a hit knows its turn; blank and overlong messages of the person are none", async () => {
  // The text alone has as many characters as a line may have, so the JSON around it takes the line
  // over the limit. It then gives no message and begins no turn, which is why "word after" still
  // belongs to turn 0.
  const long = says("user", "x".repeat(512 * 1024));
  const lines = [says("assistant", "word before"), says("user", "word"), says("user", " "), long];
  const source = conversation([
    ...lines,
    says("assistant", "word after"),
    says("toolResult", "word of a tool"),
  ]);
  const turns = async (roles?: ("user" | "assistant" | "toolResult")[]) => {
    const hits = await searchTranscripts([source], "word", roles && { roles });
    return hits.map(({ role, turnIndex }) => `${role} ${turnIndex}`);
  };
  expect(await turns()).toEqual(["assistant -1", "user 0", "assistant 0"]);
  expect(await turns(["toolResult"])).toEqual(["toolResult 0"]);
});

test("of a request only what the person typed is found, and one of files alone still counts", async () => {
  const files = "\n\nVORQ_CODE_ATTACHMENTS_V1\n- /stored/chart.png";
  const goal: SessionGoal = { version: 1, status: "active", objective: "Ship it" };
  const asked = sessionReferencePrompt(`as in [#Sales](#session:s9)${files}`);
  // The first message consists of attachments alone. Blankness is tested before the additions are
  // cut off, so it still counts as a message and begins turn 0, though its file names can't be
  // found.
  const source = conversation([
    says("user", files.trimStart()),
    says("user", "Subagent result. Delivery ID: 1. Run ID: 2.\n\nfound by itself"),
    says(
      "user",
      `${goalPrompt(goal, undoneChangesPrompt(asked))}\n\nExplicitly requested subagent a result:\n{"added":1}`,
    ),
  ]);
  // These words come from the additions: "stored" from the attachments, "by itself" from the
  // subagent's result, "added" from the requested result and "ship it" from the goal.
  for (const query of ["stored", "session:s9", "prior task", "by itself", "added", "undid", "ship it"])
    expect(await deep([source], query)).toEqual([]);
  // The files alone are turn 0 and the subagent's result is none, so this request is turn 1.
  expect(await deep([source], "#sales")).toMatchObject([{ turnIndex: 1, snippet: "…#Sales" }]);
});

test("a missing, huge, damaged or unreadable conversation costs its own hits only", async () => {
  const [missing, huge, folder, damaged, sound] = [0, 1, 2, 3, 4].map(() =>
    conversation([says("assistant", "needle")]),
  ) as [TranscriptSource, TranscriptSource, TranscriptSource, TranscriptSource, TranscriptSource];
  rmSync(missing.file);
  // Growing the file fills it with zero bytes after the first line, which stays whole and contains
  // the word. The line reader alone would find it, so it is the file's size that rules it out.
  truncateSync(huge.file, 32 * 1024 * 1024 + 1);
  folder.file = root;
  const line = says("assistant", "needle");
  // The cut takes away `edle"}]}}`, so the first line ends in "ne" and can't match. The second is
  // not JSON, and the reader must get past both to count the last line once.
  writeFileSync(damaged.file, `${line.slice(0, -9)}\n\u0000\ufffd{]\n${line}`);
  const logged: unknown[] = [];
  setLogSink((scope, message, file) => logged.push([scope, message, file]));
  const results = await deep([missing, huge, folder, damaged, sound], "needle");
  setLogSink();
  expect(logged).toContainEqual(["transcripts", "could not read", folder.file]);
  expect(results.map(({ sessionId, matches }) => [sessionId, matches])).toEqual([
    [damaged.sessionId, 1],
    [sound.sessionId, 1],
  ]);
});

test("searches at the same time read a conversation once", async () => {
  const read = vi.fn(async () => ({ folded: Buffer.alloc(0), starts: [], places: [] }));
  const texts = new SpokenTexts();
  const search = () => texts.get("a.jsonl", { size: 1, mtimeMs: 1 }, read);
  // Both calls reach `#readOnce` before the read resolves, so the second one finds the promise
  // kept under "1 1 a.jsonl" and shares it.
  await Promise.all([search(), search()]);
  expect(read).toHaveBeenCalledTimes(1);
});

test("what is said after a search is found by the next one", async () => {
  const source = conversation([says("user", "hello")]);
  expect(await searchTranscripts([source], "needle")).toEqual([]);
  // The longer file has a new size, so its stamp changes even if the modification time should stay
  // the same.
  appendFileSync(source.file, `${says("assistant", "the needle")}\n`);
  expect(await searchTranscripts([source], "needle")).toHaveLength(1);
});

describe("results", () => {
  test("titles first, then the latest; the person's own words stand for a session", async () => {
    // Seven messages match but the count stops at 5, with `more` set. The agent's match comes
    // first in the file, at turn -1, yet the person's is shown. This session is also the more
    // recent one, so only the title can put the other before it.
    const many = conversation([says("assistant", "needle 0"), ...Array(6).fill(says("user", "needle 1"))]);
    const titled = conversation([says("user", "other")], "About a Needle");
    const results = await deep([many, titled], "needle");
    expect(results).toMatchObject([
      { sessionId: titled.sessionId, named: true, matches: 0, snippet: "", turnIndex: -1 },
      { sessionId: many.sessionId, matches: 5, more: true, role: "user", snippet: "needle 1", turnIndex: 0 },
    ]);
    expect(await searchSessions([many, titled], "needle", { limit: 0 })).toHaveLength(1);
  });

  test.each([
    "A função `total` e a `formatar` mudaram: agora a soma conta",
    "Ac\u0327a\u0303o 한국어 e\u0301 😀: agora a s\u006f\u0301ma conta",
  ])("the letters that were found are marked: %s", async (text) => {
    const [hit] = await searchTranscripts([conversation([says("assistant", text)])], "soma");
    const { snippet = "", offset = 0, length = 0 } = hit ?? {};
    // The second text writes "ó" as a letter and a combining accent, so the marked part has five
    // units until NFC joins them. Backticks, accents and Korean syllables before the match change
    // the length when folded, so an offset not mapped back would mark other letters.
    expect(snippet.slice(offset, offset + length).normalize("NFC")).toMatch(/^s[oó]ma$/);
  });

  test("a snippet begins with the word of the match", () => {
    // The match "name" begins at 25 and its word at 19, so the start moves back six places; with
    // the ellipsis the offset is 1 + 6 = 7.
    expect(snippetAround("Please look at the foldername now", 25, 4)).toEqual({
      snippet: "…foldername now",
      offset: 7,
      length: 4,
    });
    // A word with no beginning in reach is cut 16 characters before the match: the start is 24,
    // and the offset 1 + 16 = 17.
    const long = snippetAround(`${"x".repeat(40)}key${"y".repeat(200)}`, 40, 3);
    expect(long.snippet).toBe(`…${"x".repeat(16)}key${"y".repeat(140)}…`);
    expect(long.offset).toBe(17);
  });
});

describe("prompts", () => {
  test("a search reads four new conversations, the others follow", async () => {
    const sources = Array.from({ length: 10 }, () => conversation([says("user", "needle")]));
    // A blank query returns before the index is refreshed, so all ten conversations are still
    // unread for the next search.
    expect(await searchPrompts(sources, " ", 5)).toEqual([]);
    expect(await searchPrompts(sources, "needle", 5)).toHaveLength(4);
    await promptsSettled();
    expect(await searchPrompts(sources, "needle", 5)).toHaveLength(10);
  });

  test("they are read anew only when the file changed, and forgotten with it", async () => {
    const source = conversation([
      says("user", "first"),
      says("assistant", 'no "user" here'),
      says("user", "second"),
    ]);
    // A fixed time can be set again after the file is rewritten. "SECRET" is as long as "second",
    // so size and time both match the index entry and the old prompts stay in use. The line break
    // appended later changes the size by one byte, and the file is read anew.
    const at = new Date(1_700_000_000_123.5);
    utimesSync(source.file, at, at);
    const search = (query: string) => searchPrompts([source], query, 5);
    expect(await search("second")).toMatchObject([{ turnIndex: 1, at: 5, messageId: "user-second" }]);
    writeFileSync(
      source.file,
      `${[says("user", "first"), says("assistant", 'no "user" here'), says("user", "SECRET")].join("\n")}\n`,
    );
    utimesSync(source.file, at, at);
    expect(await search("secret")).toEqual([]);
    appendFileSync(source.file, "\n");
    expect(await search("secret")).toHaveLength(1);
    rmSync(source.file);
    expect(await search("secret")).toEqual([]);
  });

  test("a conversation under way does not write the whole index at every search", async () => {
    const source = conversation([says("user", "first")]);
    const search = async (query: string) => {
      const found = await searchPrompts([source], query, 5);
      // A write that has become due runs in the background, so the file is examined only after it.
      await promptsSettled();
      return {
        found,
        written: statSync(join(root, "store", "prompt-index.json"), { throwIfNoEntry: false })?.ino,
      };
    };
    const { written } = await search("first");
    appendFileSync(source.file, `${says("user", "second")}\n`);
    // The second search falls within the write interval, so the new prompt is found in memory
    // while the index file stays as it was.
    expect(await search("second")).toMatchObject({ found: [{ turnIndex: 1 }], written });
  });

  test("five hundred prompts of four thousand characters are kept", async () => {
    const lines = Array.from({ length: 501 }, (_, index) => says("user", `prompt-${index}.`));
    // The 2000 pairs fill exactly 4000 characters, so "needle" begins just past the part that is
    // kept.
    lines[0] = says("user", `${"x ".repeat(2000)}needle`);
    const source = conversation(lines);
    // Turns count from 0, so 499 is the last of the five hundred prompts and reading stops before
    // the line of "prompt-500.".
    expect(await searchPrompts([source], "prompt-499.", 5)).toMatchObject([{ turnIndex: 499 }]);
    expect(await searchPrompts([source], "prompt-500.", 5)).toEqual([]);
    expect(await searchPrompts([source], "needle", 5)).toEqual([]);
  });
});

test("sources are the sessions with a conversation of their own, the latest first", () => {
  const session = (updatedAt: number, raw: Record<string, unknown>) => ({
    cwd: "/project",
    title: "t",
    createdAt: 0,
    updatedAt,
    raw,
  });
  // The three entries to be left out have the highest times, so one that slipped through would
  // stand at the front of the list.
  saveRegistry({
    older: session(1, { ompSessionFile: "/a" }),
    latest: session(2, { ompSessionFile: "/b" }),
    bound: { ...session(3, { ompSessionFile: "/c" }), projectMemoryScopeId: "scope" },
    child: {
      ...session(4, { ompSessionFile: "/d" }),
      subagent: { runId: "r", parentSessionId: "older", parentTurnId: "t" },
    },
    empty: session(5, { ompSessionFile: "" }),
  });
  expect(transcriptSources().map(({ sessionId }) => sessionId)).toEqual(["latest", "older"]);
  expect(transcriptSources(() => true)).toHaveLength(3);
});
