/*
 * Translates between the Chat Completions format and the gateway's own Dialogue and Turn. Reading
 * turns the messages into instructions, ordered entries and tools, and throws a refusal at the
 * first malformed part. Writing goes in two steps: a turn becomes a complete completion object,
 * and the event generator cuts that same object into chunks, so streamed and whole answers have
 * the same content.
 */
import { randomUUID } from "node:crypto";
import { asArray, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import type { Dialogue, Entry, Turn } from "../practice/dialogue.ts";
import { badRequest } from "../refusal.ts";
import { imagesIn, inPieces, parseArguments, readTool, tokensOf } from "./shared.ts";

export function readCompletionsRequest(body: JsonRecord): Dialogue {
  if (!asString(body.model)) throw badRequest("model is missing");
  const messages = (asArray(body.messages) ?? []).map(asRecord);
  if (messages.length === 0) throw badRequest("messages is missing or empty");
  const instructions: string[] = [];
  const entries: Entry[] = [];
  for (const [index, message] of messages.entries()) {
    const place = `messages[${index}]`;
    // The content is read before the role is looked at, so malformed content is refused for every
    // role.
    const text = contentText(message?.content, place);
    // System and developer texts are collected from any position and joined, so their place among
    // the other messages is lost.
    if (message?.role === "system" || message?.role === "developer") instructions.push(text);
    else if (message?.role === "user")
      entries.push({ kind: "user", text, images: imagesIn(message.content, "image_url") });
    else if (message?.role === "assistant") entries.push(...assistantEntries(message, text, place));
    else if (message?.role === "tool") {
      const callId = str(message.tool_call_id);
      // Only entries read so far are searched, so a tool result must come after the assistant
      // message that made its call.
      if (!entries.some((entry) => entry.kind === "call" && entry.id === callId)) {
        throw badRequest(`${place} answers a call that was not made`);
      }
      entries.push({ kind: "result", callId, text });
    } else throw badRequest(`${place} has the role ${message?.role}`);
  }
  return {
    instructions: instructions.join("\n"),
    entries,
    tools: (asArray(body.tools) ?? []).map((value, index) => {
      // The definition of a tool sits one level down, under "function". If that is missing,
      // readTool receives null.
      return readTool(asRecord(asRecord(value)?.function), `tools[${index}]`);
    }),
    thinks: asString(body.reasoning_effort) !== null,
  };
}

function assistantEntries(message: JsonRecord, text: string, place: string): Entry[] {
  const calls = (asArray(message.tool_calls) ?? []).map((value): Entry => {
    const call = asRecord(value);
    const named = asRecord(call?.function);
    const [id, name] = [asString(call?.id), asString(named?.name)];
    if (!id || !name) throw badRequest(`a call in ${place} has no id or no name`);
    return { kind: "call", id, name, args: parseArguments(named?.arguments, place) };
  });
  // Empty text adds no entry, so a message that only calls tools becomes just its calls. Otherwise
  // the text comes before them.
  return text === "" ? calls : [{ kind: "assistant", text }, ...calls];
}

function contentText(content: unknown, place: string): string {
  // Missing content counts as empty, since an assistant message that only calls tools may have
  // none.
  if (content === null || content === undefined) return "";
  if (typeof content === "string") return content;
  const parts = asArray(content);
  if (!parts) throw badRequest(`the content of ${place} is neither a text nor a list`);
  // A part without text, such as an image, adds an empty string: the text "a" followed by an image
  // gives "a" and a line break.
  return parts.map((part) => str(asRecord(part)?.text)).join("\n");
}

export function completionOf(turn: Turn, body: JsonRecord): JsonRecord {
  // The counts are derived from the JSON text of the request and the turn, so names and
  // punctuation count too.
  const prompt = tokensOf(JSON.stringify([body.messages, body.tools]));
  const answer = tokensOf(JSON.stringify(turn));
  // Either undefined or a list with one call. The message and the finish reason both depend on it,
  // so they can't disagree.
  const calls = turn.call && [
    {
      id: `call_${randomUUID()}`,
      type: "function",
      function: { name: turn.call.name, arguments: JSON.stringify(turn.call.args) },
    },
  ];
  return {
    id: `chatcmpl-${randomUUID()}`,
    object: "chat.completion",
    created: Math.floor(Date.now() / 1000),
    model: body.model,
    choices: [
      {
        index: 0,
        message: {
          role: "assistant",
          content: turn.text ?? null,
          ...(turn.reasoning ? { reasoning_content: turn.reasoning } : {}),
          ...(calls ? { tool_calls: calls } : {}),
        },
        finish_reason: calls ? "tool_calls" : "stop",
      },
    ],
    usage: { prompt_tokens: prompt, completion_tokens: answer, total_tokens: prompt + answer },
  };
}

export function* completionEvents(completion: JsonRecord, body: JsonRecord): Generator<JsonRecord> {
  const [choice] = completion.choices as [{ message: JsonRecord; finish_reason: string }];
  const { message, finish_reason } = choice;
  // What remains in head is the same in each chunk: id, created, model and the chunk's object
  // name. Usage is taken out so that it appears only in the last event, on request.
  const { usage, choices: _, ...head } = { ...completion, object: "chat.completion.chunk" } as JsonRecord;
  const chunk = (delta: JsonRecord, finish: string | null = null) => ({
    ...head,
    choices: [{ index: 0, delta, finish_reason: finish }],
  });
  // The role is sent once, ahead of the content; the later deltas carry only what is new.
  yield chunk({ role: "assistant", content: "" });
  for (const piece of inPieces(str(message.reasoning_content))) yield chunk({ reasoning_content: piece });
  for (const piece of inPieces(str(message.content))) yield chunk({ content: piece });
  for (const [index, call] of ((message.tool_calls ?? []) as JsonRecord[]).entries()) {
    const named = call.function as JsonRecord;
    // The first chunk of a call carries its id and name with empty arguments. The chunks after it
    // have only the index, by which a client joins the pieces to the right call.
    yield chunk({ tool_calls: [{ ...call, index, function: { name: named.name, arguments: "" } }] });
    for (const piece of inPieces(str(named.arguments))) {
      yield chunk({ tool_calls: [{ index, function: { arguments: piece } }] });
    }
  }
  // The finish reason comes in a chunk of its own, after all content; until then it is null.
  yield chunk({}, finish_reason);
  // Usage follows the finish chunk with an empty choices list, and only if the request asked for
  // it in stream_options.
  if (asRecord(body.stream_options)?.include_usage === true) yield { ...head, choices: [], usage };
}
