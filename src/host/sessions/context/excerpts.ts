/*
 * Turns a session's goal, open handoff items and timeline into a bounded list of cleaned excerpts,
 * and can narrow that list without a model. While collecting, excerpts compete for one byte budget
 * in the order they are added, so that order decides what is kept; afterwards they are put back
 * into history order. The reference of an excerpt carries its original index, which the final sort
 * relies on.
 */
import { MAX_SESSION_CONTEXT_ID_BYTES } from "../../../shared/sessions/session-references.ts";
import { parseSessionText } from "../../../shared/text/session-text.ts";
import { boundedUtf8Size } from "../../../shared/text/utf8-size.ts";
import type { TimelineItem } from "../../../shared/timeline/timeline-item.ts";
import type { SessionGoal } from "../session-goal.ts";
import { MAX_OPEN_HANDOFF_ITEMS, type SessionHandoff } from "../session-handoff.ts";
import type { SessionContextStrategy } from "./context-input.ts";
import { byteLength, cleanText, relevanceTo } from "./excerpt-text.ts";
import { toolEvidence } from "./tool-evidence.ts";

/** The origin of an excerpt. Its index is the place among all items of the handoff, or of the history. */
export type SessionContextReference =
  { kind: "goal" } | { kind: "handoff"; index: number } | { kind: "message"; index: number; partId?: string };

export interface SessionContextExcerpt {
  text: string;
  /** Only for messages. */
  role?: "user" | "assistant" | "tool";
  reference: SessionContextReference;
}

export interface SessionHistory {
  /** Oldest first. */
  entries: readonly TimelineItem[];
  goal?: SessionGoal | undefined;
  handoff?: SessionHandoff | undefined;
}

export const MAX_SESSION_CONTEXT_EXCERPTS = 32;
const MAX_SESSION_CONTEXT_ENTRIES = 512;
const MAX_CANDIDATE_BYTES = 131_072 - 20_000;
const MAX_HANDOFF_MESSAGES = 12;

/**
 * Everything in a session that may be useful, within the limits: first its goal and open items, then the messages,
 * oldest first.
 */
export function collectExcerpts(
  { entries, goal, handoff }: SessionHistory,
  strategy: SessionContextStrategy,
  query: string,
  checkAborted: () => void,
): { candidates: SessionContextExcerpt[]; truncated: boolean } {
  const candidates: SessionContextExcerpt[] = [];
  let truncated = entries.length > MAX_SESSION_CONTEXT_ENTRIES;
  // Starts at 2 and counts one more for each excerpt, like the brackets and commas of a JSON
  // array.
  let size = 2;
  const add = (excerpt: SessionContextExcerpt) => {
    const clean = cleanText(excerpt.text);
    truncated ||= clean.truncated;
    if (clean.text === "") return;
    const candidate = { ...excerpt, text: clean.text };
    const needed = byteLength(candidate) + 1;
    // An excerpt that doesn't fit is skipped whole and marks the result as truncated, but later,
    // smaller ones can still be added.
    if (size + needed > MAX_CANDIDATE_BYTES) {
      truncated = true;
      return;
    }
    size += needed;
    candidates.push(candidate);
  };

  if (goal) add({ text: `Goal (${goal.status}): ${goal.objective}`, reference: { kind: "goal" } });
  // The index is taken before other items are dropped: of three items with the middle one not
  // open, the excerpts get 0 and 2.
  const open = (handoff?.items ?? []).flatMap(({ text, state }, index): SessionContextExcerpt[] =>
    state === "open" ? [{ text, reference: { kind: "handoff", index } }] : [],
  );
  truncated ||= open.length > MAX_OPEN_HANDOFF_ITEMS;
  open.slice(0, MAX_OPEN_HANDOFF_ITEMS).forEach(add);

  const messages: SessionContextExcerpt[] = [];
  // With 600 entries and a limit of 512 this is 88, so entries 599 down to 88 are read.
  const oldest = Math.max(0, entries.length - MAX_SESSION_CONTEXT_ENTRIES);
  // Newest first, so that the latest messages get the budget before older ones, and equally
  // relevant ones stay in that order.
  for (let index = entries.length - 1; index >= oldest; index--) {
    checkAborted();
    const message = messageExcerpt(entries[index], index);
    truncated ||= message?.truncated ?? false;
    if (message && message.excerpt.text !== "") messages.push(message.excerpt);
  }
  // The most important messages are added first; when one is too long, a shorter one may still fit.
  (strategy === "relevant" ? byRelevance(messages, query) : messages).forEach(add);
  // The goal and the handoff items share place -1; since the sort is stable, they keep the order
  // in which they were added, goal first.
  return { candidates: candidates.sort((left, right) => placeOf(left) - placeOf(right)), truncated };
}

/** Chooses excerpts without a model. */
export function selectLocalExcerpts(
  candidates: readonly SessionContextExcerpt[],
  strategy: SessionContextStrategy,
  query: string,
): SessionContextExcerpt[] {
  // Relies on the candidates being oldest first: the last 12 messages are then the latest. Goal
  // and handoff items are kept whatever the query is.
  if (strategy === "handoff") {
    const messages = candidates.filter(isMessage);
    return [
      ...candidates.filter((candidate) => !isMessage(candidate)),
      ...messages.slice(-MAX_HANDOFF_MESSAGES),
    ];
  }
  const relevance = relevanceTo(query);
  // Without a match the result is empty. Otherwise it is in order of relevance, not of history,
  // and goal or handoff items need a match too.
  const relevant = candidates.filter(({ text }) => relevance(text) > 0);
  return byRelevance(relevant, query).slice(0, MAX_SESSION_CONTEXT_EXCERPTS);
}

export const isMessage = ({ reference }: SessionContextExcerpt) => reference.kind === "message";

/** The position in the history; excerpts that are not messages come first. */
export const placeOf = ({ reference }: SessionContextExcerpt) =>
  reference.kind === "message" ? reference.index : -1;

/** Sorted by relevance; equally relevant ones keep their order. */
function byRelevance(excerpts: readonly SessionContextExcerpt[], query: string): SessionContextExcerpt[] {
  const relevance = relevanceTo(query);
  return excerpts
    .map((excerpt) => ({ excerpt, score: relevance(excerpt.text) }))
    .sort((left, right) => right.score - left.score)
    .map(({ excerpt }) => excerpt);
}

function messageExcerpt(item: TimelineItem | undefined, index: number) {
  if (!item || item.kind === "reasoning" || item.kind === "note") return null;
  const said = item.kind === "tool" ? toolEvidence(item.tool) : { text: item.text, truncated: false };
  const clean = cleanText(said.text);
  // A part id that fails the check is left out, while the message itself stays and can be found by
  // its index.
  const reference = {
    kind: "message" as const,
    index,
    ...(isPartId(item.partId) && { partId: item.partId }),
  };
  const excerpt: SessionContextExcerpt = { text: clean.text, role: item.kind, reference };
  return { excerpt, truncated: said.truncated || clean.truncated };
}

function isPartId(id: string): boolean {
  if (boundedUtf8Size(id, MAX_SESSION_CONTEXT_ID_BYTES) === null || /[/\\]/.test(id)) return false;
  // A code point takes at least one byte in UTF-8, so the byte check above is the stricter one of
  // the two limits.
  const policy = { maxCodePoints: MAX_SESSION_CONTEXT_ID_BYTES, lineBreaks: "forbid" } as const;
  return parseSessionText(id, policy) !== undefined;
}
