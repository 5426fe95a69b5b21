import { errorMessage } from "../../../src/shared/text/error-message.ts";
import { asRecord, type JsonRecord, parseJson } from "../../../src/shared/text/json-values.ts";
import type { AssistantPart, Seal, ToolCallPart } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";

/** Receives the events of a part while it is streamed. */
type PartEvent = (event: JsonRecord) => void;

interface OpenPart {
  index: number;
  part: AssistantPart;
  /** The arguments of a call so far, as incomplete JSON. */
  json: string;
  closed: boolean;
}

/** An index that no part of an answer has. */
const WAIT = -1;
/** This much of unreadable arguments is told before and after the fault. */
const NEAR = 60;

/**
 * An assistant message while it is being streamed. `key` is the protocol's identifier of a part. If the connection
 * breaks, the content so far is kept, since the person has seen it.
 */
export class MessageDraft {
  readonly content: AssistantPart[] = [];
  readonly isSeen: boolean;
  /** The model that writes it. The person may choose another one for the next message meanwhile. */
  model: Model | undefined;
  /** Whether the model refused to answer, or its server refused the conversation. */
  isRefused = false;
  /** Calls whose arguments aren't a JSON object, with an explanation for the model. */
  readonly faults = new Map<string, string>();
  #parts = new Map<string | number, OpenPart>();
  #report: PartEvent;
  #callIds: ReadonlySet<string>;
  #isWaiting = false;

  /**
   * `callIds` are the ids of earlier calls, since some servers use the same ones again in each answer. Without `report`,
   * the person sees nothing of it.
   */
  constructor(report?: PartEvent, callIds: ReadonlySet<string> = new Set()) {
    this.isSeen = report !== undefined;
    this.#report = report ?? (() => {});
    this.#callIds = callIds;
  }

  /** Drops what has come of an answer that is asked for again. */
  clear(): void {
    this.content.length = 0;
    this.#parts.clear();
    this.faults.clear();
  }

  /** Shows the reason for a delay as a thought. It doesn't become part of the answer. */
  showWait(reason: string): void {
    if (!this.#isWaiting) this.#report({ type: "thinking_start", contentIndex: WAIT });
    this.#isWaiting = true;
    this.#report({ type: "thinking_delta", contentIndex: WAIT, delta: `${reason}\n\n` });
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

  /**
   * Stores data that the server needs back with a part. If the part doesn't exist yet, an empty thought is created.
   */
  seal(key: string | number, seal: Seal): void {
    const open = this.#parts.get(key) ?? this.#open(key, { type: "thinking", thinking: "" });
    open.part.seal = { ...open.part.seal, ...seal };
  }

  /** Ends a text that turned out to be a thought. */
  becomeThought(key: string | number, seal: Seal): void {
    const open = this.#openPart(key);
    if (open?.part.type !== "text") return;
    // A blank text takes back what was streamed.
    this.#report({ type: "text_end", contentIndex: open.index, content: "\n" });
    open.part = { type: "thinking", thinking: open.part.text, seal };
    this.content[open.index] = open.part;
    this.close(key);
  }

  /** Some servers give the arguments at once, most in pieces. */
  call(key: string | number, id: string, name: string, args: JsonRecord = {}): void {
    const isTaken = this.#callIds.has(id) || this.calls().some((call) => call.id === id);
    const ownId = isTaken ? `call_${crypto.randomUUID()}` : id;
    this.#open(key, { type: "toolCall", id: ownId, name, arguments: args });
  }

  callArguments(key: string | number, delta: string): void {
    const open = this.#parts.get(key);
    if (open?.part.type !== "toolCall" || delta === "") return;
    open.json += delta;
    this.#report({ type: "toolcall_delta", contentIndex: open.index, delta });
  }

  /** Ends a part; `whole` is its complete text or arguments, if the protocol repeats them. */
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
    this.#endWait();
    for (const key of this.#parts.keys()) this.close(key);
  }

  calls(): ToolCallPart[] {
    return this.content.filter((part) => part.type === "toolCall");
  }

  #openPart(key: string | number): OpenPart | undefined {
    const open = this.#parts.get(key);
    return open?.closed ? undefined : open;
  }

  #endWait(): void {
    if (this.#isWaiting) this.#report({ type: "thinking_end", contentIndex: WAIT });
    this.#isWaiting = false;
  }

  #open(key: string | number, part: AssistantPart): OpenPart {
    this.#endWait();
    const open = { index: this.content.length, part, json: "", closed: false };
    this.content.push(part);
    this.#parts.set(key, open);
    if (part.type !== "toolCall") {
      this.#report({ type: `${part.type}_start`, contentIndex: open.index });
    }
    return open;
  }

  #readArguments(part: ToolCallPart, json: string): void {
    if (json.trim() === "") return;
    const written = withEscapes(json);
    try {
      const value: unknown = JSON.parse(written);
      // Some servers encode the arguments twice.
      const args = asRecord(typeof value === "string" ? parseJson(value) : value);
      if (args) part.arguments = args;
      else this.faults.set(part.id, "The arguments must be a JSON object.");
    } catch (error) {
      const reason = errorMessage(error);
      const place = Number(/at position (\d+)/.exec(reason)?.[1]);
      // The model gets the call back without its arguments, so it would not see what it wrote.
      const there = place ? ` in: ${written.slice(Math.max(0, place - NEAR), place + NEAR)}` : "";
      this.faults.set(part.id, `The arguments are not valid JSON: ${reason}${there}`);
    }
  }
}

/** Some models write line ends and tabs into the texts of their arguments as they are. */
function withEscapes(json: string): string {
  const escaped = (text: string) => text.replace(/[\n\r\t]/g, (sign) => JSON.stringify(sign).slice(1, -1));
  return json.replace(/"[^"\\]*(?:\\.[^"\\]*)*"?/g, escaped);
}
