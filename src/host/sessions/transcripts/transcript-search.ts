/*
 * Finds past conversations by title, by the person's prompts and, on request, by everything said
 * in them. A caller gets its sources from the registry and passes them to searchSessions, which
 * merges prompt hits, transcript hits and title matches into one result per session. The
 * transcript search first looks for candidate places in text extracted from a file, then reads
 * just those lines again and checks each parsed message. The order of the sources carries through
 * to the results, so callers decide what comes first. Extracted text is shared between searches,
 * except when tool results are wanted.
 */
import { closeSync, openSync, readSync, statSync } from "node:fs";
import type {
  SessionSearchResult,
  TranscriptHit,
  TranscriptRole,
} from "../../../shared/sessions/session-search.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { searchKey } from "../../../shared/text/search-key.ts";
import { log } from "../../diagnostics/log.ts";
import { hasNoMemory } from "../registry-entry.ts";
import { readRegistry } from "../registry-store.ts";
import { searchPrompts } from "./prompt-index.ts";
import { foldedKey, type MessagePlace, parseMessage, placesOf, SpokenTextReader } from "./spoken-text.ts";
import { SpokenTexts } from "./spoken-texts.ts";
import { type TranscriptSource, transcriptOf } from "./transcript-file.ts";
import { flatten, foldLine, snippetAround } from "./transcript-lines.ts";

interface TranscriptSearch {
  limit?: number;
  roles?: readonly TranscriptRole[];
  /** Whether to search whole conversations, not only the person's prompts. */
  deep?: boolean;
}

const MAX_CONVERSATIONS = 50;
/**
 * Also the point at which a result says there may be more, so the two uses must stay equal.
 */
const MAX_HITS_PER_SESSION = 5;
const MAX_TRANSCRIPT_BYTES = 32 * 1024 * 1024;
const MIN_QUERY = 2;
const SPOKEN_ROLES: readonly TranscriptRole[] = ["user", "assistant"];

/** Texts read by earlier searches. */
const spokenTexts = new SpokenTexts();

/**
 * The conversations of sessions that `canRead` accepts, the latest first; without it, only sessions that belong to no
 * project memory.
 */
export function transcriptSources(canRead = hasNoMemory): TranscriptSource[] {
  const sources: TranscriptSource[] = [];
  for (const [sessionId, entry] of readRegistry()) {
    const file = transcriptOf(entry.raw);
    // Subagent sessions are left out even when `canRead` would accept them.
    if (!file || entry.subagent || !canRead(entry)) continue;
    const { title, cwd, updatedAt } = entry;
    sources.push({ sessionId, title, cwd, file, updatedAt });
  }
  return sources.sort((left, right) => right.updatedAt - left.updatedAt);
}

/** The sessions that contain the query, one result for each: matching titles first, then the latest. */
export async function searchSessions(
  sources: readonly TranscriptSource[],
  query: string,
  search: TranscriptSearch = {},
): Promise<SessionSearchResult[]> {
  const key = searchKey(query.trim());
  // The length is measured on the search key, after trimming, so spaces around a single letter
  // don't make it long enough.
  if (key.length < MIN_QUERY) return [];
  const found = new Map<string, SessionSearchResult>();
  const record = (hits: TranscriptHit[]) => {
    for (const result of groupByConversation(hits, query)) found.set(result.sessionId, result);
  };
  // Before the search in prompts, which may start background work that would slow this down.
  const said = search.deep === true ? await searchTranscripts(sources, query, search) : [];
  // Recorded before the transcript hits, because a later record replaces the whole result of the
  // same session. The match counts of the two searches are therefore not added together.
  record(await searchPrompts(sources, query, MAX_HITS_PER_SESSION));
  record(said);

  // Walking the sources, not the map, keeps their order. A session without hits still gets a
  // result when its title contains the key.
  const results = sources.flatMap(
    (source) =>
      found.get(source.sessionId) ?? (searchKey(source.title).includes(key) ? foundByName(source) : []),
  );
  // The cut comes after the sorting, so that an old session with a matching title isn't pushed out
  // by newer ones.
  return namedFirst(results).slice(0, limitOf(search));
}

/** The messages that contain the query, sorted by conversation. */
export async function searchTranscripts(
  sources: readonly TranscriptSource[],
  query: string,
  search: TranscriptSearch = {},
): Promise<TranscriptHit[]> {
  const key = searchKey(query.trim());
  if (key.length < MIN_QUERY) return [];
  const limit = limitOf(search);
  const searchOne = transcriptSearcher(key, search.roles ?? SPOKEN_ROLES);
  const hits: TranscriptHit[] = [];
  let conversations = 0;
  for (const source of sources) {
    // Counts conversations with hits, not files read. With a limit of 2, reading goes on past
    // files without a match and stops after the second that has one.
    if (conversations >= limit) break;
    try {
      const found = await searchOne(source);
      if (found.length > 0) conversations++;
      hits.push(...found);
    } catch (error) {
      // One unreadable transcript costs only its own hits; the search goes on with the next
      // source.
      log("transcripts", "could not read", source.file, errorMessage(error));
    }
  }
  return hits;
}

/** One result for each session, preferring matches in the person's own words. */
function groupByConversation(hits: readonly TranscriptHit[], query: string): SessionSearchResult[] {
  const key = searchKey(query.trim());
  const results = new Map<string, SessionSearchResult>();
  for (const hit of hits) {
    const result = results.get(hit.sessionId);
    if (!result) {
      // Every title includes the empty string, so an empty key has to be excluded explicitly.
      const named = key !== "" && searchKey(hit.title).includes(key);
      results.set(hit.sessionId, { ...hit, matches: 1, more: false, named });
      continue;
    }
    result.matches++;
    // The transcript search stops at five hits, so a fifth match means there may be others; a
    // session with exactly five is marked too.
    result.more = result.matches >= MAX_HITS_PER_SESSION;
    // The first hit in the person's words stays. If the hits are assistant, user, user, the second
    // one replaces the first and the third is only counted.
    if (result.role === "user" || hit.role !== "user") continue;
    const { messageId, role, at, turnIndex, snippet, offset, length } = hit;
    Object.assign(result, { messageId, role, at, turnIndex, snippet, offset, length });
  }
  return namedFirst([...results.values()]);
}

/**
 * Prepares what is the same for each file once, and returns the function that searches one source.
 * The needle is used on the extracted text, the key on the message itself.
 */
function transcriptSearcher(key: string, roles: readonly TranscriptRole[]) {
  const reader = new SpokenTextReader();
  const needle = foldedKey(key);
  const withTools = roles.includes("toolResult");

  return async (source: TranscriptSource): Promise<TranscriptHit[]> => {
    const { file, sessionId, title, cwd } = source;
    const stats = statSync(file, { throwIfNoEntry: false });
    // A transcript that is gone or too large counts as one without hits, not as an error. A file
    // of exactly the maximum size is still searched.
    if (!stats || stats.size > MAX_TRANSCRIPT_BYTES) return [];
    // Text read with tool results bypasses the shared store, so it can't be handed to a later
    // search that doesn't want them.
    const text = withTools
      ? await reader.read(file, true)
      : await spokenTexts.get(file, stats, () => reader.read(file));
    const hits: TranscriptHit[] = [];
    for (const { place, line } of linesAt(file, placesOf(needle, text))) {
      const message = parseMessage(line);
      // A candidate place may belong to a role that wasn't asked for, so the role is checked on
      // the parsed message.
      if (!message || !roles.includes(message.role)) continue;
      const flat = flatten(message.text);
      // The index found in the folded text is used on `flat` for the snippet, which relies on
      // foldLine keeping character positions.
      const at = foldLine(flat).indexOf(key);
      // Only an explicit false from `holds` drops a message; a source without that function
      // accepts them all.
      if (at < 0 || source.holds?.(message.id) === false) continue;
      hits.push({
        sessionId,
        messageId: message.id,
        title,
        cwd,
        role: message.role,
        at: message.at,
        turnIndex: place.turnIndex,
        ...snippetAround(flat, at, key.length),
      });
      // Leaving the loop also ends the generator, which then closes the file.
      if (hits.length === MAX_HITS_PER_SESSION) break;
    }
    return hits;
  };
}

/**
 * Opens the file at the first place, so a text without candidates costs no open. Offsets and
 * lengths are in bytes. The finally block also runs when the consumer breaks off or throws.
 */
function* linesAt(file: string, places: Iterable<MessagePlace>) {
  let descriptor: number | undefined;
  try {
    for (const place of places) {
      descriptor ??= openSync(file, "r");
      const line = Buffer.allocUnsafe(place.length);
      readSync(descriptor, line, 0, place.length, place.offset);
      yield { place, line: line.toString() };
    }
  } finally {
    if (descriptor !== undefined) closeSync(descriptor);
  }
}

/**
 * Keeps the limit from 1 to 50: 0 becomes 1, 200 becomes 50, and a missing limit means 50.
 */
const limitOf = ({ limit = MAX_CONVERSATIONS }: TranscriptSearch) =>
  Math.min(Math.max(limit, 1), MAX_CONVERSATIONS);

/**
 * Splits without sorting, so each of the two groups keeps the order it came in.
 */
const namedFirst = (results: SessionSearchResult[]) => [
  ...results.filter(({ named }) => named),
  ...results.filter(({ named }) => !named),
];

/**
 * A result for a title match alone. No message stands behind it, hence a turn index of -1 and no
 * matches, and its time is that of the session.
 */
function foundByName({ sessionId, title, cwd, updatedAt }: TranscriptSource): SessionSearchResult {
  return {
    sessionId,
    messageId: "",
    title,
    cwd,
    role: "user",
    at: updatedAt,
    turnIndex: -1,
    snippet: "",
    offset: 0,
    length: 0,
    matches: 0,
    more: false,
    named: true,
  };
}
