/*
 * Compares a deep search of many transcripts with grep over the same files, and a following search
 * with the first. Both figures share one promise, so whichever is asked first starts the run and
 * the other takes its result from there. A round makes the files look changed, then times grep, a
 * first search and one for other words. The order matters, since only the last search meets files
 * that have been searched since their change. Neither phrase occurs in the written texts, so no
 * match can end the work early.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promptsSettled } from "../src/host/sessions/transcripts/prompt-index.ts";
import type { TranscriptSource } from "../src/host/sessions/transcripts/transcript-file.ts";
import { searchSessions } from "../src/host/sessions/transcripts/transcript-search.ts";
import type { Figure } from "./figure.ts";

/**
 * With the size below, 400 files of at least 500,000 characters make some 200 million in all.
 */
const CONVERSATIONS = 400;
const BYTES_EACH = 500_000;
const ROUNDS = 9;

let measured: Promise<{ cold: number; warm: number }> | undefined;

/** Both come out of one run over the same files. */
export const figures: Figure[] = [
  {
    name: "search.cold",
    goal: "<=3",
    async measure() {
      // The promise is stored, not its result, so a caller that comes during the run joins it
      // instead of starting another.
      measured ??= measure();
      return (await measured).cold;
    },
  },
  {
    name: "search.warm",
    goal: "<=0.2",
    async measure() {
      measured ??= measure();
      return (await measured).warm;
    },
  },
];

async function measure() {
  const root = mkdtempSync(join(tmpdir(), "vorq-bench-"));
  process.env.VORQ_STORE_ROOT = join(root, "store");
  try {
    const sources = writeConversations(join(root, "conversations"));
    const search = (query: string) => searchSessions(sources, query, { deep: true });
    // The best time of each: other work on the machine can only make it longer.
    const best = { grep: Infinity, first: Infinity, next: Infinity };
    const time = async (name: keyof typeof best, run: () => unknown) => {
      const start = performance.now();
      await run();
      best[name] = Math.min(best[name], performance.now() - start);
    };
    for (let round = 0; round < ROUNDS; round++) {
      // Changed files are read again, as by a process that has just started.
      const now = new Date();
      for (const { file } of sources) utimesSync(file, now, now);
      await time("grep", () => grepFor("unheard-of", join(root, "conversations")));
      await time("first", () => search("unheard-of"));
      // Other words than before, so that a kept result of the first query can't answer it.
      await time("next", () => search("never said"));
      // Waited for outside the timed parts, so that work still under way doesn't run into the next
      // round.
      await promptsSettled();
    }
    return { cold: best.first / best.grep, warm: best.next / best.first };
  } finally {
    rmSync(root, { recursive: true, force: true });
  }
}

function grepFor(text: string, folder: string): void {
  try {
    execFileSync("grep", ["-r", "-i", "-F", text, folder]);
  } catch (error) {
    // 1: nothing found.
    if ((error as { status?: number }).status !== 1) throw error;
  }
}

/** Mostly what tools answered, as in real conversations, and with accents in every text. */
function writeConversations(folder: string): TranscriptSource[] {
  mkdirSync(folder);
  for (let index = 0; index < CONVERSATIONS; index++) {
    const lines = ['{"type":"session","version":3}'];
    for (let size = 0, turn = 0; size < BYTES_EACH; turn++) {
      // Turn 0 is the user's, 1 the assistant's, 2 a tool's, and the last two alternate until
      // every 25th turn is the user's again. The tool line of turn 2 answers call c1 from turn 1.
      const line = turn % 25 === 0 ? userLine(turn) : turn % 2 === 0 ? toolLine(turn) : assistantLine(turn);
      lines.push(line);
      size += line.length;
    }
    writeFileSync(join(folder, `${index}.jsonl`), `${lines.join("\n")}\n`);
  }
  return readdirSync(folder).map((name) => ({
    sessionId: name,
    title: name,
    cwd: folder,
    file: join(folder, name),
    updatedAt: 0,
  }));
}

const WORDS =
  "the agent reads a file, writes its tests and runs them while a seção não está pronta; const result = await build(target) returns no error in the session folder".split(
    " ",
  );
const prose = (length: number, seed: number) => {
  let text = "";
  // The steps depend on the word number alone, so a seed gives the same text each time: from 1 it
  // takes words 1, 3, 7, 10 and 11, with a line break after 11.
  for (let word = seed; text.length < length; word += 1 + (word % 5)) {
    text += WORDS[word % WORDS.length] + (word % 11 === 0 ? "\n" : " ");
  }
  return text;
};

const messageLine = (id: number, message: object) =>
  JSON.stringify({
    type: "message",
    id: `m${id}`,
    parentId: `m${id - 1}`,
    timestamp: "2025-01-01T00:00:00Z",
    message,
  });
const userLine = (id: number) =>
  messageLine(id, { role: "user", content: [{ type: "text", text: prose(300, id) }], timestamp: 1 });
/**
 * The wanted lengths run from 1,000 to just under 12,000 characters: turn 2 asks for 2,954 and
 * turn 12 for 1,724.
 */
const toolLine = (id: number) =>
  messageLine(id, {
    role: "toolResult",
    toolCallId: `c${id - 1}`,
    toolName: "read",
    content: [{ type: "text", text: prose(1000 + ((id * 977) % 11_000), id) }],
    isError: false,
  });
const assistantLine = (id: number) =>
  messageLine(id, {
    role: "assistant",
    content: [
      { type: "thinking", thinking: prose(300, id) },
      { type: "text", text: prose(200, id + 7) },
      { type: "toolCall", id: `c${id}`, name: "read", arguments: { path: `/project/src/file-${id}.ts` } },
    ],
    model: "m",
    usage: { input: 1, output: 2 },
  });
