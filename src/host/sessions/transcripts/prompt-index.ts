import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as otherWork } from "node:timers/promises";
import type { TranscriptHit } from "../../../shared/sessions/session-search.ts";
import { cutText } from "../../../shared/text/cut-text.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asArray, asNumber, asRecord, asString, str } from "../../../shared/text/json-values.ts";
import { searchKey } from "../../../shared/text/search-key.ts";
import { log } from "../../diagnostics/log.ts";
import { MAX_JSON_FILE_BYTES, readJson, writeJson } from "../../state/json-file.ts";
import { storeRoot } from "../../state/state-directory.ts";
import { FileLineReader, NextOccurrence } from "./line-reader.ts";
import type { TranscriptSource } from "./transcript-file.ts";
import { flatten, foldLine, parseLine, snippetAround } from "./transcript-lines.ts";

/** One prompt of the person in a conversation. */
interface IndexedPrompt {
  /** Milliseconds since 1970; 0 when unknown. */
  at: number;
  id: string;
  text: string;
  /** The number of prompts before it. */
  turn: number;
}

interface IndexedFile {
  size: number;
  mtime: number;
  prompts: IndexedPrompt[];
}

/** By the path of the conversation file. */
type PromptIndex = Map<string, IndexedFile>;

const VERSION = 5;
const MAX_PROMPTS_PER_SESSION = 500;
const MAX_PROMPT_CHARS = 4000;
/** How many changed files a search reads before it answers; the rest is read in the background. */
const REFRESH_BUDGET = 4;
/**
 * The file is large, and a running conversation changes before every search, so it is not written each time.
 * Unwritten changes are kept in memory, and can be read again from the conversations.
 */
const WRITE_INTERVAL_MS = 60_000;
const USER = Buffer.from('"user"');

interface State {
  /** The index for the present file, including changes that are not written yet. */
  memo?: { stamp: string; index: PromptIndex };
  isChanged: boolean;
  /** When the index was last written, by `performance.now()`. */
  writtenAt: number;
  /** Background work, one task after the other. */
  background: Promise<void>;
}

const state: State = {
  isChanged: false,
  writtenAt: Number.NEGATIVE_INFINITY,
  background: Promise.resolve(),
};
const foldedPrompts = new WeakMap<IndexedPrompt, string>();

/** The prompts that contain the query, at most `most` for each conversation. */
export async function searchPrompts(
  sources: readonly TranscriptSource[],
  query: string,
  most: number,
): Promise<TranscriptHit[]> {
  const key = searchKey(query.trim());
  if (key === "") return [];
  const index = await refreshPrompts(sources, REFRESH_BUDGET);
  const hits: TranscriptHit[] = [];
  for (const source of sources) {
    const { file, sessionId, title, cwd } = source;
    let found = 0;
    for (const prompt of index.get(file)?.prompts ?? []) {
      if (found === most) break;
      const place = foldedText(prompt).indexOf(key);
      if (place < 0 || source.holds?.(prompt.id) === false) continue;
      found++;
      const { id: messageId, at, turn: turnIndex, text } = prompt;
      const snippet = snippetAround(text, place, key.length);
      hits.push({ sessionId, messageId, title, cwd, role: "user", at, turnIndex, ...snippet });
    }
  }
  return hits;
}

/** Reads up to `budget` changed conversations; the others follow in the background. */
async function refreshPrompts(
  sources: readonly TranscriptSource[],
  budget = Number.POSITIVE_INFINITY,
): Promise<PromptIndex> {
  const known = readIndex();
  const changed: PromptIndex = new Map();
  const reader = new FileLineReader();
  for (const { file } of sources) {
    if (changed.size >= budget) {
      later(() => refreshPrompts(sources));
      break;
    }
    const stats = examine(file);
    if (!stats) continue;
    const { size, mtimeMs: mtime } = stats;
    const entry = known.get(file);
    if (entry?.size === size && entry.mtime === mtime) continue;
    try {
      changed.set(file, { size, mtime, prompts: await readPrompts(file, reader) });
    } catch (error) {
      log("prompts", "could not read", file, errorMessage(error));
    }
  }

  // Read again, since another refresh may have changed it meanwhile.
  const index = changed.size > 0 ? readIndex() : known;
  const gone = [...index.keys()].filter((file) => !existsSync(file));
  for (const file of gone) index.delete(file);
  for (const [file, entry] of changed) index.set(file, entry);
  if (changed.size > 0 || gone.length > 0) {
    remember(index);
    state.isChanged = true;
    const isDue = performance.now() - state.writtenAt > WRITE_INTERVAL_MS;
    // Written at once when a conversation was deleted, so that its text does not stay on the disk.
    if (isDue || gone.length > 0) later(writeIndex);
  }
  return index;
}

/** Removes a deleted conversation's prompts from the index, so that they don't stay on the disk. */
export function forgetPrompts(file: string): void {
  const index = readIndex();
  if (!index.delete(file)) return;
  remember(index);
  state.isChanged = true;
  writeIndex();
}

/** Resolves when all background work is done. */
export async function promptsSettled(): Promise<void> {
  for (let awaited: unknown; awaited !== state.background; ) {
    awaited = state.background;
    await awaited;
  }
}

/** The stored index; parts that can't be read are missing, and will be read from the conversations again. */
function readIndex(): PromptIndex {
  if (state.memo?.stamp === indexStamp()) return new Map(state.memo.index);
  const stored = asRecord(readJson(indexFile()));
  const files = stored?.version === VERSION ? asRecord(stored.files) : null;
  if (!files) return new Map();
  const index: PromptIndex = new Map();
  for (const [path, value] of Object.entries(files)) {
    const entry = asRecord(value);
    const [size, mtime] = [asNumber(entry?.size), asNumber(entry?.mtime)];
    if (size !== null && mtime !== null)
      index.set(path, { size, mtime, prompts: readStored(entry?.prompts) });
  }
  remember(index);
  return new Map(index);
}

async function readPrompts(file: string, reader = new FileLineReader()): Promise<IndexedPrompt[]> {
  const prompts: IndexedPrompt[] = [];
  const nextUser = new NextOccurrence(USER);
  await reader.read(file, (bytes, start, end) => {
    const message = nextUser.from(bytes, start) < end ? parseLine(bytes.toString("utf8", start, end)) : null;
    if (message?.role === "user") {
      const text = cutText(flatten(message.text), MAX_PROMPT_CHARS);
      prompts.push({ at: message.at, id: message.id, text, turn: prompts.length });
    }
    return prompts.length < MAX_PROMPTS_PER_SESSION;
  });
  return prompts;
}

/** Runs in the background, after the search has been answered. */
function later(run: () => unknown): void {
  const turn = state.background.then(() => otherWork());
  state.background = turn.then(run).then(
    () => {},
    (error) => log("prompts", "could not finish the index:", errorMessage(error)),
  );
}

/** If the file would get too large, the conversations that changed longest ago are left out. */
function writeIndex(): void {
  const { memo } = state;
  if (!memo || !state.isChanged) return;
  state.isChanged = false;
  state.writtenAt = performance.now();
  let room = MAX_JSON_FILE_BYTES - 100;
  const fitting = new Set<string>();
  for (const [path, entry] of [...memo.index].sort(([, left], [, right]) => right.mtime - left.mtime)) {
    room -= storedSize({ [path]: entry });
    if (room < 0) break;
    fitting.add(path);
  }
  const files = Object.fromEntries([...memo.index].filter(([path]) => fitting.has(path)));
  writeJson(indexFile(), { version: VERSION, files });
  remember(memo.index);
}

/** The size in bytes of an entry in the index file, where it is indented by one more level. */
function storedSize(entry: Record<string, IndexedFile>): number {
  const text = JSON.stringify(entry, null, 2);
  return Buffer.byteLength(text) + 2 * text.split("\n").length;
}

function readStored(value: unknown): IndexedPrompt[] {
  const prompts: IndexedPrompt[] = [];
  for (const candidate of asArray(value) ?? []) {
    const prompt = asRecord(candidate);
    const text = asString(prompt?.text);
    if (!text) continue;
    const turn = asNumber(prompt?.turn) ?? prompts.length;
    prompts.push({ at: asNumber(prompt?.at) ?? 0, id: str(prompt?.id), text, turn });
  }
  return prompts;
}

function foldedText(prompt: IndexedPrompt): string {
  let folded = foldedPrompts.get(prompt);
  if (folded === undefined) {
    folded = foldLine(prompt.text);
    foldedPrompts.set(prompt, folded);
  }
  return folded;
}

function remember(index: PromptIndex): void {
  state.memo = { stamp: indexStamp(), index: new Map(index) };
}

const indexFile = () => join(storeRoot(), "prompt-index.json");

function indexStamp(): string {
  const stats = examine(indexFile());
  return `${indexFile()} ${stats?.size} ${stats?.mtimeMs}`;
}

function examine(file: string) {
  try {
    return statSync(file, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
