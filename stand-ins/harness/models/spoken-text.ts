import { asRecord, asString, parseJson } from "../../../src/shared/text/json-values.ts";
import type { MessageDraft } from "./draft.ts";

const BEGIN = "<think>";
const END = "</think>";

/** The field of a thought that its server had left in the text, and wants back there. */
export const IN_TEXT = "content";

export const withThoughts = (thoughts: string, text: string) =>
  `${BEGIN}\n${thoughts.trimEnd()}\n${END}\n\n${text}`;

/**
 * The name of the tool that a text calls at its end. Small models often write calls so, and their server leaves them in
 * the text.
 */
export function writtenCall(text: string): string | null {
  const parts = text.split(/<tool_call>|```\w*\n|(?=<function=)/);
  const last = (parts.findLast((part) => part.trim() !== "") ?? "").trim();
  const json = asRecord(parseJson(last.replace(/(?:```|<\/tool_call>)$/, "")));
  if (json) return asRecord(json.arguments ?? json.parameters) && asString(json.name);
  return last.endsWith("</function>") || last.endsWith("</tool_call>")
    ? (/^<function=([\w-]+)>/.exec(last)?.[1] ?? null)
    : null;
}

/**
 * Adds the text of an answer to a draft. Many servers leave the model's thoughts at its beginning, between marks. Some of
 * them have given the model the first mark, so that only the second one comes, on a line of its own.
 */
export class SpokenText {
  readonly #draft: MessageDraft;
  #place: "beginning" | "thoughts" | "unmarked" | "text" = "beginning";
  /** What came without a mark so far. */
  #unmarked = "";
  /** The end of what has arrived, if it may be a part of a mark. */
  #held = "";
  #followsMark = false;

  constructor(draft: MessageDraft) {
    this.#draft = draft;
  }

  add(piece: string): void {
    this.#held += piece;
    if (this.#place === "beginning") {
      const begun = this.#held.trimStart();
      if (BEGIN.startsWith(begun) || END.startsWith(begun)) return;
      if (begun.startsWith(BEGIN)) this.#pass(BEGIN, "thoughts");
      else if (begun.startsWith(END)) this.#pass(END, "text");
      else this.#place = "unmarked";
    }
    if (this.#place === "thoughts") this.#tellUntil(END);
    else if (this.#place === "unmarked") this.#tellUntil(`\n${END}`);
    if (this.#place === "text") this.#tell(this.#held.length);
  }

  /** Adds what was held back. */
  end(): void {
    if (this.#held.trim() !== "") this.#tell(this.#held.length);
  }

  #tellUntil(mark: string): void {
    const end = this.#held.indexOf(mark);
    const last = this.#held.lastIndexOf(mark.charAt(0));
    const isOpen = last >= 0 && mark.startsWith(this.#held.slice(last));
    this.#tell(end >= 0 ? end : isOpen ? last : this.#held.length);
    if (end < 0) return;
    const isThought = this.#place === "unmarked" && !this.#unmarked.includes(BEGIN);
    if (isThought) this.#draft.becomeThought("text", { field: IN_TEXT });
    if (isThought || this.#place === "thoughts") this.#pass(mark, "text");
    else this.#place = "text";
  }

  #pass(mark: string, next: "thoughts" | "text"): void {
    this.#held = this.#held.slice(this.#held.indexOf(mark) + mark.length);
    this.#place = next;
    this.#followsMark = true;
  }

  #tell(length: number): void {
    const told = this.#held.slice(0, length);
    this.#held = this.#held.slice(length);
    const text = this.#followsMark ? told.trimStart() : told;
    if (text === "") return;
    this.#followsMark = false;
    if (this.#place === "thoughts") {
      this.#draft.seal("thinking", { field: IN_TEXT });
      this.#draft.thinking("thinking", text);
    } else {
      if (this.#place === "unmarked") this.#unmarked += text;
      this.#draft.close("thinking");
      this.#draft.text("text", text);
    }
  }
}
