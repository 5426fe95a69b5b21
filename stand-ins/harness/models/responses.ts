import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import { failureMarked, type Message, NO_USAGE, type ResultPart, textOf } from "../conversation/records.ts";
import type { Outcome, Question } from "./ask-model.ts";
import type { MessageDraft } from "./draft.ts";
import { DONE, endedEarly, failureIn, ModelFailure, postForEvents, refusedAnswer } from "./event-stream.ts";

export async function askResponses(
  { model, key, effort, instructions, messages, tools, body }: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const { leftOut } = model;
  const reader = new ResponsesReader(draft);
  const events = postForEvents(
    `${model.baseUrl}/responses`,
    key ? { authorization: `Bearer ${key}` } : {},
    {
      model: model.id,
      ...(effort ? { reasoning: { effort, ...(leftOut.has("summary") ? {} : { summary: "auto" }) } } : {}),
      max_output_tokens: model.maxTokens,
      store: false,
      ...((model.efforts.length > 0 || model.thinks || messages.some(hasThought)) && !leftOut.has("include")
        ? { include: ["reasoning.encrypted_content"] }
        : {}),
      tool_choice: "auto",
      tools: tools.map((tool) => ({ type: "function", ...tool, strict: false })),
      instructions,
      input: messages.flatMap(inputItems),
      ...body,
    },
    signal,
  );
  for await (const event of events) {
    if (event === DONE) break;
    const outcome = reader.take(event);
    if (outcome) return outcome;
  }
  throw endedEarly();
}

/** Also known from an earlier process, since only this model's own thoughts are left in its messages. */
const hasThought = ({ role, content }: Message) =>
  role === "assistant" && content.some(({ type }) => type === "thinking");

function inputItems(message: Message): JsonRecord[] {
  if (message.role === "user") {
    return [{ role: "user", content: message.content }];
  }
  if (message.role === "toolResult") {
    return [
      {
        type: "function_call_output",
        call_id: message.toolCallId,
        output: toolOutput(failureMarked(message)),
      },
    ];
  }
  return message.content.flatMap((part): JsonRecord[] => {
    if (part.type === "toolCall") {
      const json = JSON.stringify(part.arguments);
      return [{ type: "function_call", call_id: part.id, name: part.name, arguments: json }];
    }
    // Other protocols seal thoughts in other ways.
    if (part.type === "thinking")
      return part.seal?.encrypted_content ? [{ type: "reasoning", ...part.seal }] : [];
    return [{ role: "assistant", content: part.text }];
  });
}

function toolOutput(parts: readonly ResultPart[]): string | JsonRecord[] {
  if (parts.every((part) => part.type === "text")) return textOf(parts);
  return parts.map((part) =>
    part.type === "text"
      ? { type: "input_text", text: part.text }
      : { type: "input_image", image_url: `data:${part.mimeType};base64,${part.data}` },
  );
}

interface Item {
  type: string;
  closed: boolean;
}

/** Reads the event stream and checks its order strictly; an error ends the request with the reason. */
export class ResponsesReader {
  #draft: MessageDraft;
  #sequence: number | undefined;
  #once = new Set<string>();
  #items = new Map<number, Item>();

  constructor(draft: MessageDraft) {
    this.#draft = draft;
  }

  /** Returns the outcome after the last event. */
  take(event: JsonRecord): Outcome | undefined {
    const type = str(event.type);
    if (type === "response.failed" || type === "error") throw failureIn(event);
    this.#count(event);
    if (type === "response.completed" || type === "response.incomplete") return this.#complete(event, type);
    this.#grow(type, event);
    return undefined;
  }

  #grow(type: string, event: JsonRecord): void {
    switch (type) {
      case "response.created":
      case "response.in_progress":
        if (this.#once.has(type)) throw invalid(`${type} came twice`);
        this.#once.add(type);
        break;
      case "response.output_item.added":
        this.#announce(event);
        break;
      case "response.output_text.delta":
      case "response.refusal.delta":
        this.#draft.text(this.#part(event, "message"), str(event.delta));
        break;
      case "response.output_text.done":
        this.#draft.close(this.#part(event, "message"), str(event.text));
        break;
      case "response.reasoning_summary_text.delta":
      case "response.reasoning_text.delta":
        this.#draft.thinking(this.#part(event, "reasoning"), str(event.delta));
        break;
      case "response.reasoning_summary_text.done":
        this.#draft.close(this.#part(event, "reasoning"), str(event.text));
        break;
      case "response.function_call_arguments.delta":
        this.#part(event, "function_call");
        this.#draft.callArguments(String(event.output_index), str(event.delta));
        break;
      case "response.output_item.done":
        this.#finish(event);
    }
  }

  /** If a server numbers its events, there must be no gap. Some servers don't number them. */
  #count(event: JsonRecord): void {
    const number = asNumber(event.sequence_number);
    if (number === null) {
      if (this.#sequence !== undefined) throw invalid(`${event.type} has no sequence_number`);
      return;
    }
    if (this.#sequence !== undefined && number !== this.#sequence + 1) {
      throw invalid(`sequence_number ${number} follows ${this.#sequence}`);
    }
    this.#sequence = number;
  }

  #announce(event: JsonRecord): void {
    const index = indexOf(event);
    const item = asRecord(event.item);
    if (!item) throw invalid("an announced item is missing");
    if (this.#items.has(index)) throw invalid(`item ${index} was announced twice`);
    this.#items.set(index, { type: str(item.type), closed: false });
    if (item.type !== "function_call") return;
    const [callId, name] = [asString(item.call_id), asString(item.name)];
    if (!callId || !name) throw invalid(`call ${index} was announced without call_id or name`);
    this.#draft.call(String(index), callId, name);
  }

  /** The draft's key for the part that an event belongs to. */
  #part(event: JsonRecord, type: string): string {
    const index = indexOf(event);
    const item = this.#items.get(index);
    if (item?.type !== type) throw invalid(`${event.type} for item ${index}, which is no announced ${type}`);
    if (item.closed) throw invalid(`${event.type} for item ${index}, which is complete`);
    return `${index}.${event.summary_index ?? event.content_index ?? 0}`;
  }

  #finish(event: JsonRecord): void {
    const index = indexOf(event);
    const announced = this.#items.get(index);
    const item = asRecord(event.item);
    if (!announced || !item) throw invalid(`item ${index} was completed without being announced`);
    announced.closed = true;
    if (item.type === "reasoning" && this.#draft.model) this.#draft.model.thinks = true;
    if (item.type === "reasoning" && asString(item.encrypted_content)) {
      const { id, summary = [], encrypted_content } = item;
      this.#draft.seal(`${index}.0`, { id, summary, encrypted_content });
    }
    if (item.type !== "function_call") return;
    if (!asString(item.id) || !asString(item.status)) throw invalid(`call ${index} has no id or no status`);
    this.#draft.close(String(index), str(item.arguments));
  }

  #complete(event: JsonRecord, type: string): Outcome {
    const cut = type === "response.incomplete";
    for (const [index, item] of this.#items) {
      if (!cut && item.type === "function_call" && !item.closed)
        throw invalid(`call ${index} was never closed`);
    }
    const response = asRecord(event.response);
    if (asRecord(response?.incomplete_details)?.reason === "content_filter") throw refusedAnswer();
    asArray(response?.output)?.forEach((item, index) => {
      if (cut || asRecord(item)?.type !== "function_call" || this.#items.has(index)) return;
      throw invalid(`the finished answer lists call ${index}, which was never announced`);
    });
    const usage = asRecord(response?.usage);
    if (!usage) return { usage: NO_USAGE, cut };
    const cacheRead = asNumber(asRecord(usage.input_tokens_details)?.cached_tokens) ?? 0;
    const input = Math.max(0, (asNumber(usage.input_tokens) ?? 0) - cacheRead);
    return { usage: { input, output: asNumber(usage.output_tokens) ?? 0, cacheRead, cacheWrite: 0 }, cut };
  }
}

function indexOf(event: JsonRecord): number {
  const index = asNumber(event.output_index);
  if (index === null) throw invalid(`${event.type} has no output_index`);
  return index;
}

function invalid(reason: string): ModelFailure {
  return new ModelFailure(`The model's event stream is not valid: ${reason}.`);
}
