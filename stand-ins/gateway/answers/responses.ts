/*
 * Translates between the Responses format and the gateway's own Dialogue and Turn. Reading checks
 * each input item and tool and throws a refusal for what it doesn't support. Writing first builds
 * the complete response from a turn; the stream is then derived from that finished object, so its
 * deltas add up to the same output. Within the stream, one generator frames the items and a second
 * one yields the growing content of a single item.
 */
import { randomUUID } from "node:crypto";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { Dialogue, Entry, Turn } from "../practice/dialogue.ts";
import { badRequest } from "../refusal.ts";
import { imagesIn, inPieces, parseArguments, readTool, tokensOf } from "./shared.ts";

/** Parses the body of a Responses request, as strictly as a real model server. */
export function readResponsesRequest(body: JsonRecord): Dialogue {
  if (!asString(body.model)) throw badRequest("model is missing");
  // The presence of the key is enough for a refusal, even if its value is null or an empty list.
  if ("include" in body) throw badRequest("include is not supported");
  // A plain string is short for a single user message. Anything that is neither a string nor a
  // list ends as an empty list and is refused below.
  const entries =
    typeof body.input === "string"
      ? [{ kind: "user" as const, text: body.input }]
      : (asArray(body.input) ?? []).map((item, index) => readItem(asRecord(item), `input[${index}]`));
  if (entries.length === 0) throw badRequest("input is missing or empty");
  // The ids are collected from the whole input first, so an output is accepted wherever its call
  // stands. The reader in completions.ts is stricter and wants the call earlier.
  const calls = new Set(entries.flatMap((entry) => (entry.kind === "call" ? [entry.id] : [])));
  const stray = entries.find((entry) => entry.kind === "result" && !calls.has(entry.callId));
  if (stray) throw badRequest("a function_call_output answers a call that is not in the input");
  return {
    instructions: str(body.instructions),
    entries,
    tools: (asArray(body.tools) ?? []).map((value, index) => {
      const tool = asRecord(value);
      if (tool?.type !== "function") throw badRequest(`tools[${index}] is no function`);
      // Strict must be given as true or false; leaving it out is refused, while false is fine.
      if (typeof tool.strict !== "boolean") throw badRequest(`tools[${index}] does not state strict`);
      return readTool(tool, `tools[${index}]`);
    }),
    thinks: asString(asRecord(body.reasoning)?.effort) !== null,
  };
}

function readItem(item: JsonRecord | null, place: string): Entry {
  if (item?.type === "function_call") {
    // The entry takes call_id as its id, not the item's own id, because the output refers to its
    // call by call_id.
    const [id, name] = [asString(item.call_id), asString(item.name)];
    if (!id || !name) throw badRequest(`${place} needs call_id and name`);
    return { kind: "call", id, name, args: parseArguments(item.arguments, place) };
  }
  if (item?.type === "function_call_output") {
    const callId = asString(item.call_id);
    if (!callId) throw badRequest(`${place} needs call_id`);
    return { kind: "result", callId, text: contentText(item.output, `${place}.output`) };
  }
  // The type may be left out, so an item with only a role and content counts as a message. An item
  // that isn't an object skips this and is refused at the end.
  if (item && (item.type === undefined || item.type === "message")) {
    const text = contentText(item.content, `${place}.content`);
    if (item.role === "assistant") return { kind: "assistant", text };
    if (item.role === "user") return { kind: "user", text, images: imagesIn(item.content, "input_image") };
    throw badRequest(`${place} has the role ${item.role}, which is not supported here`);
  }
  throw badRequest(`${place} has the type ${item?.type}, which is not supported`);
}

function contentText(content: unknown, place: string): string {
  if (typeof content === "string") return content;
  const parts = asArray(content);
  if (!parts) throw badRequest(`${place} is neither a text nor a list`);
  const texts = parts.map((value) => {
    const part = asRecord(value);
    // An image is allowed but has no text. For user messages readItem collects the images
    // separately with imagesIn.
    if (part?.type === "input_image") return "";
    if (part?.type !== "input_text" && part?.type !== "output_text") {
      throw badRequest(`${place} holds a part of the type ${part?.type}`);
    }
    return str(part.text);
  });
  // Empty texts are removed before joining, so an image between two texts leaves no blank line.
  // Content with only images gives an empty string.
  return texts.filter(Boolean).join("\n");
}

/** The complete response object for a request. */
export function responseOf(turn: Turn, body: JsonRecord): JsonRecord {
  const items = itemsOf(turn);
  // The whole turn is measured, reasoning included, so the reasoning count in the usage is a
  // detail of this number and not an addition to it.
  const outputTokens = tokensOf(JSON.stringify(turn));
  const inputTokens = tokensOf(JSON.stringify([body.instructions, body.input, body.tools]));
  return {
    id: `resp_${randomUUID()}`,
    object: "response",
    created_at: Math.floor(Date.now() / 1000),
    completed_at: Math.floor(Date.now() / 1000),
    status: "completed",
    error: null,
    incomplete_details: null,
    background: false,
    instructions: body.instructions ?? null,
    max_output_tokens: body.max_output_tokens ?? null,
    max_tool_calls: null,
    metadata: {},
    model: body.model,
    output: items,
    output_text: turn.text ?? "",
    parallel_tool_calls: true,
    previous_response_id: null,
    store: false,
    text: { format: { type: "text" } },
    tool_choice: body.tool_choice ?? "auto",
    tools: body.tools ?? [],
    truncation: "disabled",
    user: null,
    usage: usageOf(inputTokens, outputTokens, tokensOf(turn.reasoning ?? "")),
  };
}

/**
 * Reasoning isn't added to the total: 10 input, 5 output and 2 reasoning tokens make 15.
 */
function usageOf(input: number, output: number, reasoning: number): JsonRecord {
  return {
    input_tokens: input,
    input_tokens_details: { cached_tokens: 0 },
    output_tokens: output,
    output_tokens_details: { reasoning_tokens: reasoning },
    total_tokens: input + output,
  };
}

/**
 * The order is reasoning, message, call, and it fixes each item's output_index in the stream. An
 * empty reasoning gives no item, but an empty text does, because only undefined means that there
 * is no message.
 */
function itemsOf({ reasoning, text, call }: Turn): JsonRecord[] {
  const items: JsonRecord[] = [];
  if (reasoning) {
    const summary = [{ type: "summary_text", text: reasoning }];
    items.push({ type: "reasoning", id: `rs_${randomUUID()}`, summary, status: "completed" });
  }
  if (text !== undefined) {
    items.push({
      type: "message",
      id: `msg_${randomUUID()}`,
      role: "assistant",
      status: "completed",
      content: [{ type: "output_text", text, annotations: [] }],
    });
  }
  if (call) {
    items.push({
      type: "function_call",
      id: `fc_${randomUUID()}`,
      call_id: `call_${randomUUID()}`,
      name: call.name,
      arguments: JSON.stringify(call.args),
      status: "completed",
    });
  }
  return items;
}

/**
 * The same response as a stream: events are numbered without gaps, and every item is announced before its content.
 */
export function* responseEvents(response: JsonRecord): Generator<JsonRecord> {
  let number = 0;
  // Each call takes the next number, so an event must be yielded right where it is made. The two
  // opening events get 0 and 1, and the first announced item gets 2.
  const event = (type: string, members: JsonRecord) => ({ type, sequence_number: number++, ...members });
  // The opening events show the response before any work: no output, zero usage and no completion
  // time. The convenience member output_text is left out of them.
  const { output_text: _, ...begun } = {
    ...response,
    completed_at: null,
    status: "in_progress",
    output: [],
    usage: usageOf(0, 0, 0),
  } as JsonRecord;
  yield event("response.created", { response: begun });
  yield event("response.in_progress", { response: begun });
  for (const [index, item] of (response.output as JsonRecord[]).entries()) {
    const place = { output_index: index };
    // For each item type, the member that will grow, in its empty form. A new type in itemsOf
    // needs an entry here, or it would be announced with its content already filled in.
    const empty = { reasoning: { summary: [] }, message: { content: [] }, function_call: { arguments: "" } };
    // The spread comes last so that it replaces the full content: a call keeps its name and
    // call_id but is announced with arguments "".
    const announced = { ...item, status: "in_progress", ...empty[item.type as keyof typeof empty] };
    yield event("response.output_item.added", { ...place, item: announced });
    // The growth events know nothing of the item's position, so output_index and item_id are added
    // here.
    for (const [type, members] of growth(item)) yield event(type, { ...place, item_id: item.id, ...members });
    // The closing event repeats the item in full, with the status "completed" that itemsOf gave
    // it.
    yield event("response.output_item.done", { ...place, item });
  }
  yield event("response.completed", { response });
}

/**
 * Yields pairs of event type and members and leaves the numbering to the caller. Arguments of a
 * call have only deltas and a done event; texts are also enclosed by events for the part that
 * holds them.
 */
function* growth(item: JsonRecord): Generator<[string, JsonRecord]> {
  if (item.type === "function_call") {
    const json = str(item.arguments);
    for (const delta of inPieces(json)) yield ["response.function_call_arguments.delta", { delta }];
    yield ["response.function_call_arguments.done", { name: item.name, arguments: json }];
    return;
  }
  const reasons = item.type === "reasoning";
  // Reasoning and messages grow in the same way and differ only in event names and in the name of
  // the index, so one sequence below serves both.
  const [partName, textName, index] = reasons
    ? ["response.reasoning_summary_part", "response.reasoning_summary_text", { summary_index: 0 }]
    : ["response.content_part", "response.output_text", { content_index: 0 }];
  // Reading only the first part is enough, and index 0 is right, because itemsOf gives each
  // summary and each content exactly one part.
  const part = (asArray(reasons ? item.summary : item.content) ?? []).map(asRecord)[0];
  const text = str(part?.text);
  // The part is announced with empty text, then filled by deltas, and both done events repeat the
  // full text. The text must be done before the part around it.
  yield [`${partName}.added`, { ...index, part: { ...part, text: "" } }];
  for (const delta of inPieces(text)) yield [`${textName}.delta`, { ...index, delta }];
  yield [`${textName}.done`, { ...index, text }];
  yield [`${partName}.done`, { ...index, part }];
}
