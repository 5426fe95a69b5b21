import { PROVIDER_ID } from "../../../src/host/harness/child/preparation/config-documents.ts";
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
import { DONE, endedEarly, failureIn, postForEvents, refusedAnswer } from "./event-stream.ts";
import { ResponsesOrder } from "./responses-order.ts";

export async function askResponses(
  { model, key, effort, instructions, messages, tools, body }: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const { leftOut } = model;
  const reader = new ResponsesReader(draft);
  const order = model.provider === PROVIDER_ID ? new ResponsesOrder() : undefined;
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
    order?.check(event);
    const outcome = reader.take(event);
    if (outcome) return outcome;
  }
  throw endedEarly();
}

/** Also known from an earlier process, since only this model's own thoughts are left in its messages. */
const hasThought = ({ role, content }: Message) =>
  role === "assistant" && content.some(({ type }) => type === "thinking");

function inputItems(message: Message, index: number): JsonRecord[] {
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
  return message.content.flatMap((part, place): JsonRecord[] => {
    if (part.type === "toolCall") {
      const json = JSON.stringify(part.arguments);
      return [{ type: "function_call", call_id: part.id, name: part.name, arguments: json }];
    }
    // Other protocols seal thoughts in other ways.
    if (part.type === "thinking")
      return part.seal?.encrypted_content ? [{ type: "reasoning", ...part.seal }] : [];
    // Some servers accept an answer only with all that they would have sent themselves.
    const content = [{ type: "output_text", text: part.text, annotations: [] }];
    const id = `msg_${index}_${place}`;
    return [{ type: "message", id, role: "assistant", status: "completed", content, ...part.seal }];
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

/**
 * Reads an answer by what it brings, not by its order: many servers leave out numbers, ids, announcements, pieces, or
 * all but the finished items.
 */
export class ResponsesReader {
  #draft: MessageDraft;
  /** The first name of each item, by its id: some events have an index, others only the id. */
  #names = new Map<unknown, string>();
  /** The name of the item that was named last. Events without a name belong to it. */
  #last = "0";
  #calls = new Set<string>();
  /** The texts and thoughts that have come in pieces. */
  #grown = new Set<string>();

  constructor(draft: MessageDraft) {
    this.#draft = draft;
  }

  /** Returns the outcome after the last event. */
  take(event: JsonRecord): Outcome | undefined {
    const type = str(event.type);
    if (type === "response.failed" || type === "error") throw failureIn(event);
    if (type === "response.completed" || type === "response.incomplete") return this.#complete(event);
    const item = asRecord(event.item);
    const id = event.item_id ?? item?.id ?? item?.call_id;
    const name = event.output_index ?? this.#names.get(id) ?? id;
    if (name !== undefined) this.#last = String(name);
    if (id !== undefined) this.#names.set(id, this.#last);
    const place = `${this.#last}.${event.summary_index ?? event.content_index ?? 0}`;
    if (item) this.#takeItem(this.#last, item, type === "response.output_item.done");
    else if (type === "response.function_call_arguments.delta")
      this.#draft.callArguments(this.#last, str(event.delta));
    else if (type === "response.output_text.delta" || type === "response.refusal.delta")
      this.#grow("text", place, str(event.delta));
    else if (type === "response.reasoning_summary_text.delta" || type === "response.reasoning_text.delta")
      this.#grow("thinking", place, str(event.delta));
    else if (type === "response.output_text.done") this.#end("text", place, str(event.text));
    else if (type === "response.reasoning_summary_text.done") this.#end("thinking", place, str(event.text));
    return undefined;
  }

  #grow(kind: "text" | "thinking", place: string, delta: string): void {
    this.#grown.add(`${kind} ${place}`);
    this.#draft[kind](`${kind} ${place}`, delta);
  }

  #end(kind: "text" | "thinking", place: string, whole: string): void {
    if (!this.#grown.has(`${kind} ${place}`)) this.#grow(kind, place, whole);
    this.#draft.close(`${kind} ${place}`, whole || undefined);
  }

  #takeItem(name: string, item: JsonRecord, isWhole: boolean): void {
    // An announcement without an id would make another call of the finished one.
    if (item.type === "function_call" && (isWhole || asString(item.call_id))) {
      const callId = asString(item.call_id) || asString(item.id) || `call_${name}`;
      // Some servers use an id for several calls.
      const call = `${name} ${callId}`;
      if (!this.#calls.has(call)) this.#draft.call(name, callId, str(item.name));
      this.#calls.add(call).add(callId);
      if (isWhole) this.#draft.close(name, asString(item.arguments) ?? undefined);
    }
    if (!isWhole) return;
    const isThought = item.type === "reasoning";
    const parts = [item.summary, item.content].map(asArray).find((list) => list?.length) ?? [];
    const { phase } = item;
    for (const [index, value] of parts.entries()) {
      const part = asRecord(value);
      const text = str(part?.text) || str(part?.refusal);
      this.#end(isThought ? "thinking" : "text", `${name}.${index}`, text);
      // Newer models need it back, or they take what they said between two steps for their final answer.
      if (phase && text) this.#draft.seal(`text ${name}.${index}`, { phase });
    }
    if (isThought && this.#draft.model) this.#draft.model.thinks = true;
    if (isThought && asString(item.encrypted_content)) {
      const { id, summary = [], encrypted_content } = item;
      this.#draft.seal(`thinking ${name}.0`, { id, summary, encrypted_content });
    }
  }

  #complete({ type, ...event }: JsonRecord): Outcome {
    const response = asRecord(event.response);
    // Some servers end every answer with "response.completed".
    const cut = type === "response.incomplete" || response?.status === "incomplete";
    if (asRecord(response?.incomplete_details)?.reason === "content_filter") throw refusedAnswer();
    const isNew = this.#draft.content.length === 0;
    for (const [index, value] of (asArray(response?.output) ?? []).entries()) {
      const item = asRecord(value);
      const isCall = item?.type === "function_call";
      const isMissing = isCall ? !this.#calls.has(str(item.call_id) || str(item.id)) : isNew;
      if (item && isMissing && !(cut && isCall)) this.#takeItem(`final ${index}`, item, true);
    }
    const usage = asRecord(response?.usage);
    if (!usage) return { usage: NO_USAGE, cut };
    const cacheRead = asNumber(asRecord(usage.input_tokens_details)?.cached_tokens) ?? 0;
    const input = Math.max(0, (asNumber(usage.input_tokens) ?? 0) - cacheRead);
    return { usage: { input, output: asNumber(usage.output_tokens) ?? 0, cacheRead, cacheWrite: 0 }, cut };
  }
}
