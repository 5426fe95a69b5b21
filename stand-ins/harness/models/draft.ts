import { asRecord, type JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { AssistantPart, Seal, ToolCallPart } from "../conversation/records.ts";

/** What a part reports while it is streamed. */
type PartEvent = (event: JsonRecord) => void;

interface OpenPart {
  index: number;
  part: AssistantPart;
  /** The arguments of a call as they came: JSON in pieces. */
  json: string;
  closed: boolean;
}

/**
 * An assistant message while the model writes it. `key` is whatever the protocol numbers its parts by.
 * What is here when a call breaks off is what the person saw, and what is kept.
 */
export class MessageDraft {
  readonly content: AssistantPart[] = [];
  /** Calls whose arguments are no JSON object, with the reason for the model. */
  readonly faults = new Map<string, string>();
  #parts = new Map<string | number, OpenPart>();
  #report: PartEvent;

  constructor(report: PartEvent) {
    this.#report = report;
  }

  has(key: string | number): boolean {
    return this.#parts.has(key);
  }

  text(key: string | number, delta: string): void {
    if (delta === "") return;
    const open = this.#openPart(key) ?? this.#open(key, { type: "text", text: "" });
    if (open.part.type !== "text") return;
    open.part.text += delta;
    this.#report({ type: "text_delta", contentIndex: open.index, delta });
  }

  thinking(key: string | number, delta: string): void {
    if (delta === "") return;
    const open = this.#openPart(key) ?? this.#open(key, { type: "thinking", thinking: "" });
    if (open.part.type !== "thinking") return;
    open.part.thinking += delta;
    this.#report({ type: "thinking_delta", contentIndex: open.index, delta });
  }

  /** Keeps what a server wants back with a part; one that is sealed without a text is made for it. */
  seal(key: string | number, seal: Seal): void {
    const open = this.#parts.get(key) ?? this.#open(key, { type: "thinking", thinking: "" });
    if (open.part.type !== "text") open.part.seal = { ...open.part.seal, ...seal };
  }

  call(key: string | number, id: string, name: string): void {
    this.#open(key, { type: "toolCall", id, name, arguments: {} });
  }

  callArguments(key: string | number, delta: string): void {
    const open = this.#parts.get(key);
    if (open?.part.type !== "toolCall" || delta === "") return;
    open.json += delta;
    this.#report({ type: "toolcall_delta", contentIndex: open.index, delta });
  }

  /** Ends a part; `whole` is its complete text or arguments where the protocol repeats them. */
  close(key: string | number, whole?: string): void {
    const open = this.#parts.get(key);
    if (!open || open.closed) return;
    open.closed = true;
    const { part, index } = open;
    if (part.type === "text") {
      part.text = whole ?? part.text;
      this.#report({ type: "text_end", contentIndex: index, content: part.text });
    } else if (part.type === "thinking") {
      part.thinking = whole ?? part.thinking;
      this.#report({ type: "thinking_end", contentIndex: index, content: part.thinking });
    } else {
      this.#readArguments(part, whole ?? open.json);
    }
  }

  closeAll(): void {
    for (const key of this.#parts.keys()) this.close(key);
  }

  calls(): ToolCallPart[] {
    return this.content.filter((part) => part.type === "toolCall");
  }

  #openPart(key: string | number): OpenPart | undefined {
    const open = this.#parts.get(key);
    return open?.closed ? undefined : open;
  }

  #open(key: string | number, part: AssistantPart): OpenPart {
    const open = { index: this.content.length, part, json: "", closed: false };
    this.content.push(part);
    this.#parts.set(key, open);
    if (part.type !== "toolCall") {
      this.#report({ type: `${part.type}_start`, contentIndex: open.index });
    }
    return open;
  }

  #readArguments(part: ToolCallPart, json: string): void {
    try {
      const value = asRecord(JSON.parse(json.trim() === "" ? "{}" : json));
      if (value) part.arguments = value;
      else this.faults.set(part.id, "The arguments must be a JSON object.");
    } catch {
      this.faults.set(part.id, "The arguments are not valid JSON.");
    }
  }
}
