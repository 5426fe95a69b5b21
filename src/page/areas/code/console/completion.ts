import type { SessionReference, Writing } from "../../../store/writing/writing.ts";
import { plain } from "../../../text/plain.ts";

/** A character before the caret that opens suggestions, with the text typed after it. */
export interface Trigger {
  kind: "file" | "session" | "skill";
  /** The character's position in the text. */
  start: number;
  query: string;
}

const KINDS: Record<string, Trigger["kind"]> = { "@": "file", "#": "session", "/": "skill", $: "skill" };

/** "@" and "#" open suggestions at the beginning of any word; "/" and "$" only at the beginning of the text. */
export function triggerAt(text: string, caret: number): Trigger | null {
  const match = /(?:^|\s)([@#/$])([^\s@#]*)$/.exec(text.slice(0, caret));
  const kind = KINDS[match?.[1] ?? ""];
  if (!match || !kind) return null;
  const start = caret - (match[2]?.length ?? 0) - 1;
  return kind === "skill" && start > 0 ? null : { kind, start, query: match[2] ?? "" };
}

export interface Suggestion {
  /** The text that replaces the character and what was typed after it. */
  insert: string;
  label: string;
  detail: string;
  reference?: SessionReference;
}

/** Whether Enter accepts this suggestion. A number after "#" matches many sessions that the person did not mean. */
export function isNamed(suggestion: Suggestion | undefined, trigger: Trigger | null): boolean {
  if (!suggestion || !trigger) return false;
  if (trigger.kind !== "session") return true;
  const [label, query] = [plain(suggestion.label), plain(trigger.query)];
  return label.startsWith(query) || (/\D/.test(query) && label.includes(` ${query}`));
}

/** The text after accepting a suggestion, and the new position of the caret. */
export function complete(
  writing: Writing,
  caret: number,
  trigger: Trigger,
  { insert, reference }: Suggestion,
): { writing: Writing; caret: number } {
  const { text, references } = writing;
  const rest = text.slice(caret);
  const gap = rest.startsWith(" ") ? "" : " ";
  const isNew = reference && !references.some(({ id }) => id === reference.id);
  return {
    writing: {
      ...writing,
      text: text.slice(0, trigger.start) + insert + gap + rest,
      references: isNew ? [...references, reference] : references,
    },
    caret: trigger.start + insert.length + 1,
  };
}
