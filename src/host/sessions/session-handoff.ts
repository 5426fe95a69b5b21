/*
 * Checks handoff lists and answers questions about them. `parseSessionHandoff` builds a new list
 * item by item and gives undefined as soon as one is invalid or repeated; the limit on open items
 * is checked last, on the finished list. The order of the items is kept.
 */
import { isDeepStrictEqual } from "node:util";
import { recordOfExactly } from "../../shared/text/json-values.ts";
import { parseSessionText, type SessionTextPolicy } from "../../shared/text/session-text.ts";

interface HandoffItem {
  text: string;
  state: "open" | "done" | "refused";
}

/** What an agent or person has to know to continue the work. */
export interface SessionHandoff {
  version: 1;
  items: HandoffItem[];
}

const SESSION_HANDOFF_VERSION = 1;
const MAX_HANDOFF_ITEMS = 20;
/**
 * Counts within the 20 items: 5 open and 15 done ones are accepted, 6 open ones alone are not.
 */
export const MAX_OPEN_HANDOFF_ITEMS = 5;
const MAX_HANDOFF_ITEM_CODE_POINTS = 200;
/** The language name of the code block in which an assistant declares handoff items. */
export const HANDOFF_FENCE_INFO = "vorq-handoff";

const ITEM_TEXT_POLICY: SessionTextPolicy = {
  maxCodePoints: MAX_HANDOFF_ITEM_CODE_POINTS,
  lineBreaks: "forbid",
};

/** A checked copy of the value, or undefined when any item is invalid. */
export function parseSessionHandoff(value: unknown): SessionHandoff | undefined {
  const record = recordOfExactly(value, ["items", "version"]);
  if (record?.version !== SESSION_HANDOFF_VERSION || !Array.isArray(record.items)) return undefined;
  // An empty list is invalid too, so a parsed handoff has at least one item.
  if (record.items.length === 0 || record.items.length > MAX_HANDOFF_ITEMS) return undefined;
  const items: HandoffItem[] = [];
  for (const candidate of record.items) {
    const item = parseHandoffItem(candidate);
    // Texts are compared after trimming and without regard to state, so an open "a" and a done "a
    // " are duplicates.
    if (!item || items.some(({ text }) => text === item.text)) return undefined;
    items.push(item);
  }
  const handoff: SessionHandoff = { version: SESSION_HANDOFF_VERSION, items };
  return openHandoffItems(handoff).length > MAX_OPEN_HANDOFF_ITEMS ? undefined : handoff;
}

function parseHandoffItem(value: unknown): HandoffItem | undefined {
  const record = recordOfExactly(value, ["state", "text"]);
  const text = parseHandoffItemText(record?.text);
  const state = record?.state;
  if (text === undefined || (state !== "open" && state !== "done" && state !== "refused")) return undefined;
  return { text, state };
}

export function parseHandoffItemText(value: unknown): string | undefined {
  return parseSessionText(value, ITEM_TEXT_POLICY)?.trim();
}

/**
 * No handoff gives an empty list, so callers need no check of their own.
 */
export function openHandoffItems(handoff: SessionHandoff | undefined): HandoffItem[] {
  return handoff?.items.filter(({ state }) => state === "open") ?? [];
}

/**
 * The order of the items matters; two missing handoffs are the same.
 */
export function sameSessionHandoff(
  left: SessionHandoff | undefined,
  right: SessionHandoff | undefined,
): boolean {
  return isDeepStrictEqual(left, right);
}
