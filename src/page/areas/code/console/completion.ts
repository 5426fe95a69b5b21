import type { SessionReference, Writing } from "../../../store/writing/writing.ts";
import { plain } from "../../../text/plain.ts";

/** What stands before the caret and asks for suggestions. */
export interface Trigger {
  kind: "file" | "session" | "skill";
  /** Where its sign stands in the text. */
  start: number;
  query: string;
}

const KINDS: Record<string, Trigger["kind"]> = { "@": "file", "#": "session", "/": "skill", $: "skill" };

/** "@" and "#" begin a word anywhere; "/" and "$" count only as the first sign of the text. */
export function triggerAt(text: string, caret: number): Trigger | null {
  const match = /(?:^|\s)([@#/$])([^\s@#]*)$/.exec(text.slice(0, caret));
  const kind = KINDS[match?.[1] ?? ""];
  if (!match || !kind) return null;
  const start = caret - (match[2]?.length ?? 0) - 1;
  return kind === "skill" && start > 0 ? null : { kind, start, query: match[2] ?? "" };
}

export interface Suggestion {
  /** What takes the place of the sign and what was typed after it. */
  insert: string;
  label: string;
  detail: string;
  reference?: SessionReference;
}

/** Whether Enter can mean this suggestion: a number behind "#" fits many sessions that nobody thought of. */
export function isNamed(suggestion: Suggestion | undefined, trigger: Trigger | null): boolean {
  if (!suggestion || !trigger || trigger.query === "") return false;
  if (trigger.kind !== "session") return true;
  const [label, query] = [plain(suggestion.label), plain(trigger.query)];
  return label.startsWith(query) || (/\D/.test(query) && label.includes(` ${query}`));
}

/** The writing with a suggestion taken over, and where the caret goes. */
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
