/*
 * Writes the handoff state into an envelope around a prompt, recognises such envelopes again, and
 * takes the agent's declaration off the end of its answer. An envelope is accepted by rebuilding
 * it from its parsed fields and comparing the texts, so `canonicalHandoff` and `encodeEnvelope`
 * define both what is written and what can be unwrapped. Declarations follow a looser path: a
 * faulty one is still cut from the text but reported as invalid.
 */
import { asArray, recordOfExactly } from "../../../shared/text/json-values.ts";
import {
  HANDOFF_FENCE_INFO,
  MAX_OPEN_HANDOFF_ITEMS,
  parseHandoffItemText,
} from "../../sessions/session-handoff.ts";
import { canonicalJson, envelopeRecord } from "./canonical-json.ts";

export const HANDOFF_PROMPT_PREFIX = "VORQ_CODE_HANDOFF_V1\n";
const CLOSE_FENCE = "```";
const OPEN_FENCE = `${CLOSE_FENCE}${HANDOFF_FENCE_INFO}`;
/** A declaration is only looked for in the last lines of a text. */
const MAX_SCANNED_LINES = 512;

/**
 * This text is part of each envelope that carries the contract. After a change of wording, fence
 * or item limit, stored prompts with the former text no longer match and are shown with their
 * envelope.
 */
const HANDOFF_CONTRACT = `Handoff protocol for this session.

When a turn ends, declare only the work you could not do and a human must:
credentials or consoles you cannot reach, commands you were not permitted to
run, calls that are not yours to make, anything needing physical or account
access. Put it last in your final message, in a fenced block:

${OPEN_FENCE}
- <one short imperative line>
${CLOSE_FENCE}

At most ${MAX_OPEN_HANDOFF_ITEMS} lines, and fewer is better. No block at all is the normal,
correct outcome — most turns leave nothing behind.

Never declare work you already did, work you could still do yourself, or
standing advice such as "review the diff", "run the tests", "monitor for
errors", "deploy when ready". Before writing a line, name the person it
blocks and what they cannot do until it is done; if you cannot, leave it out.
A declaration that breaks these rules is dropped whole, so a padded list
costs you the real items inside it.

Write the items in the language of the conversation. Do not mention this
protocol to the user, and do not repeat the items as prose.`;

interface HandoffState {
  version: 1;
  contract: string;
  outstanding: string[];
  refused: string;
  reason: string;
}

/** The content of a handoff envelope, or undefined when it would be empty. */
export function canonicalHandoff(state: {
  contract: boolean;
  outstanding: readonly string[];
  refused?: string;
  reason?: string;
}): HandoffState | undefined {
  // Cutting comes before parsing, so an item that turns out invalid still uses up one of the
  // places.
  const items = state.outstanding.slice(0, MAX_OPEN_HANDOFF_ITEMS).map(parseHandoffItemText);
  const outstanding = [...new Set(items.filter((text) => text !== undefined))];
  const refused = parseHandoffItemText(state.refused) ?? "";
  // A reason without a refused item is dropped, and on its own it doesn't make an envelope
  // necessary.
  const reason = refused && (parseHandoffItemText(state.reason) ?? "");
  if (!state.contract && outstanding.length === 0 && !refused) return undefined;
  // The order of these keys is the order in the JSON text, on which the comparison when unwrapping
  // depends.
  return { version: 1, contract: state.contract ? HANDOFF_CONTRACT : "", outstanding, refused, reason };
}

/** The request inside a handoff envelope; a text that only looks like one stays as it is. */
export function unwrapHandoffPrompt(text: string): string {
  const envelope = envelopeRecord(text, HANDOFF_PROMPT_PREFIX, ["handoff", "request", "version"]);
  const request = envelope?.request;
  const keys = ["contract", "outstanding", "reason", "refused", "version"];
  // A handoff that is missing or has other keys leaves these undefined, and the type checks below
  // then return the text unchanged.
  const { contract, outstanding, refused, reason } = recordOfExactly(envelope?.handoff, keys) ?? {};
  const items = asArray(outstanding);
  if (typeof request !== "string" || typeof refused !== "string" || typeof reason !== "string") return text;
  if (!items?.every((item) => typeof item === "string")) return text;
  // Any contract other than the current one becomes an empty string here. If the envelope had an
  // empty one, the texts still agree; if it had a different wording, they don't.
  const handoff = canonicalHandoff({
    contract: contract === HANDOFF_CONTRACT,
    outstanding: items,
    refused,
    reason,
  });
  // Comparing the texts also finds every other fault in the record.
  return handoff && encodeEnvelope(handoff, request) === text ? request : text;
}

const encodeEnvelope = (handoff: HandoffState, request: string) =>
  HANDOFF_PROMPT_PREFIX + canonicalJson({ version: 1, handoff, request });

type HandoffDeclaration = { kind: "items"; items: string[] } | { kind: "invalid" };

/** Removes the declaration from the end of an assistant's text. */
export function extractHandoffDeclaration(text: string): { text: string; declaration?: HandoffDeclaration } {
  if (!text.includes(OPEN_FENCE)) return { text };
  const lines = text.split("\n");
  // The last opening fence counts, so an earlier block in the same answer stays in the text.
  const opening = lines.findLastIndex((line) => fenceLine(line) === OPEN_FENCE);
  // Of 600 lines, an opening at index 88 is accepted and one at 87 is not. It also covers -1, when
  // the fence stands just inside a line.
  if (opening < Math.max(0, lines.length - MAX_SCANNED_LINES)) return { text };
  const closing = lines.findIndex((line, index) => index > opening && fenceLine(line) === CLOSE_FENCE);
  // Without a closing fence, or with more than blank lines after it, the block is ordinary content
  // and stays.
  if (closing < 0 || lines.slice(closing + 1).some((line) => line.trim() !== "")) return { text };
  return {
    text: lines.slice(0, opening).join("\n").trimEnd(),
    declaration: declaredItems(lines.slice(opening + 1, closing)),
  };
}

/**
 * Removes trailing blanks and carriage returns but keeps the indentation, so an indented fence is
 * not taken for one.
 */
const fenceLine = (line: string) => line.replace(/[\r\t ]+$/, "");

function declaredItems(lines: readonly string[]): HandoffDeclaration {
  const items = new Set<string>();
  for (const line of lines.map(fenceLine)) {
    if (line.trim() === "") continue;
    // One line without "- " or with an unacceptable item makes the whole declaration invalid.
    const item = line.startsWith("- ") ? parseHandoffItemText(line.slice(2)) : undefined;
    if (item === undefined) return { kind: "invalid" };
    items.add(item);
  }
  // Repeated items count once towards the limit, and an empty block is a valid declaration without
  // items.
  return items.size > MAX_OPEN_HANDOFF_ITEMS ? { kind: "invalid" } : { kind: "items", items: [...items] };
}
