/*
 * Sends a conversation to a server of the Messages protocol and feeds the streamed answer into a
 * draft. Messages first become content blocks, neighbours with the same role are joined into
 * turns, and the last user turns get the cache mark. Then the events are read in order: blocks and
 * their deltas go to the draft, while usage and stop reason stay in local variables until the
 * closing event returns them. An error event, a refusal or a stream without its closing event
 * throws instead.
 */
import { asNumber, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import { failureMarked, type Message, type ModelUsage, NO_USAGE } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import type { Outcome, Question } from "./ask-model.ts";
import type { MessageDraft } from "./draft.ts";
import { endedEarly, failureIn, postForEvents, refusedAnswer } from "./event-stream.ts";

/**
 * The draft is filled while the events arrive, so after a throw it may already hold part of an
 * answer.
 */
export async function askMessages(
  { model, key, instructions, messages, tools, body }: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  // Once a server has refused `cache_control`, its name is in `leftOut`, and spreading the empty
  // object leaves the marks out everywhere.
  const remembered = model.leftOut.has("cache_control") ? {} : REMEMBERED;
  // Slashes must go first, since the second pattern only matches at the end: a base ending in
  // "/v1/" loses "/" and then "/v1", so the path below doesn't contain it twice.
  const base = model.baseUrl.replace(/\/+$/, "").replace(/\/v1$/, "");
  // `body` is spread last, so its fields replace those built here. Without tools the field is left
  // out rather than sent as an empty list.
  const events = postForEvents(
    `${base}/v1/messages`,
    { "anthropic-version": "2023-06-01", ...(key ? { "x-api-key": key } : {}) },
    {
      model: model.id,
      max_tokens: model.maxTokens,
      ...(tools.length > 0
        ? {
            tools: tools.map(({ name, description, parameters }) => ({
              name,
              description,
              input_schema: parameters,
            })),
          }
        : {}),
      system: [{ type: "text", text: instructions, ...remembered }],
      messages: markTurns(alternate(messages, model), remembered),
      ...body,
    },
    signal,
  );
  let usage = NO_USAGE;
  let stop: string | null = null;
  for await (const event of events) {
    if (event.type === "message_start") usage = addUsage(usage, asRecord(event.message)?.usage);
    else if (event.type === "error") throw failureIn(event);
    else if (event.type === "message_stop") {
      return { usage, cut: stop === "max_tokens" || stop === "model_context_window_exceeded" };
    } else if (event.type === "message_delta") {
      // A delta without a stop reason keeps the one that came before.
      stop = asString(asRecord(event.delta)?.stop_reason) ?? stop;
      if (stop === "refusal") throw refusedAnswer();
      usage = addUsage(usage, event.usage);
    } else takeBlock(event, draft);
  }
  // Reached only if the events run out before `message_stop`, so half an answer isn't returned as
  // a whole one.
  throw endedEarly();
}

/** Makes the server cache the request up to this part, which is then much cheaper in the next request. */
const REMEMBERED = { cache_control: { type: "ephemeral" } };

/**
 * Marks the last two user turns: the last one for the next request, and the one before to find the present cache,
 * since a server only looks back over 20 parts.
 */
function markTurns(turns: Turn[], mark: JsonRecord): Turn[] {
  // The filtered list holds the same turn objects, so exchanging their last part changes `turns`
  // itself. If there is only one user turn, just that one is marked.
  for (const turn of turns.filter(({ role }) => role === "user").slice(-2)) {
    const last = turn.content.pop();
    if (last) turn.content.push({ ...last, ...mark });
  }
  return turns;
}

function takeBlock(event: JsonRecord, draft: MessageDraft): void {
  const index = asNumber(event.index);
  if (index === null) return;
  // A stop event has no block or delta, so nothing below applies to it.
  if (event.type === "content_block_stop") draft.close(index);
  const block = asRecord(event.content_block);
  // A block's start may already carry content, which is passed on like the later pieces. The
  // arguments of a call may come whole here or as pieces of JSON in `input_json_delta`.
  if (block?.type === "tool_use")
    draft.call(index, str(block.id), str(block.name), asRecord(block.input) ?? {});
  else if (block?.type === "text") draft.text(index, str(block.text));
  else if (block?.type === "redacted_thinking") draft.seal(index, { redacted: str(block.data) });
  const delta = asRecord(event.delta);
  if (delta?.type === "signature_delta") draft.seal(index, { signature: str(delta.signature) });
  else if (delta?.type === "text_delta") draft.text(index, str(delta.text));
  else if (delta?.type === "thinking_delta") draft.thinking(index, str(delta.thinking));
  else if (delta?.type === "input_json_delta") draft.callArguments(index, str(delta.partial_json));
}

/** Later values replace earlier ones, since the protocol repeats its totals. */
function addUsage(usage: ModelUsage, value: unknown): ModelUsage {
  // A missing count keeps the old value, but 0 replaces it. After input 1200 and output 1 at the
  // start, a delta with only output 350 gives 1200 and 350.
  const counts = asRecord(value);
  return {
    input: asNumber(counts?.input_tokens) ?? usage.input,
    output: asNumber(counts?.output_tokens) ?? usage.output,
    cacheRead: asNumber(counts?.cache_read_input_tokens) ?? usage.cacheRead,
    cacheWrite: asNumber(counts?.cache_creation_input_tokens) ?? usage.cacheWrite,
  };
}

interface Turn {
  role: string;
  content: JsonRecord[];
}

/** The protocol requires alternating turns, with tool results in the user's turns. */
function alternate(messages: readonly Message[], model: Model): Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    // Tool results have a role of their own in the records and become part of the user's turn
    // here.
    const role = message.role === "assistant" ? "assistant" : "user";
    const content = blocks(message, model);
    const last = turns.at(-1);
    // Must come before the joining: a blank user message between two assistant messages vanishes,
    // and those two then form one turn.
    if (content.length === 0) continue;
    // Two tool results followed by a user's text become one user turn with three parts.
    if (last?.role === role) last.content.push(...content);
    else turns.push({ role, content });
  }
  return turns;
}

function blocks(message: Message, { thoughts }: Model): JsonRecord[] {
  if (message.role === "user") {
    return message.content.trim() === "" ? [] : [{ type: "text", text: message.content }];
  }
  if (message.role === "assistant") {
    const parts = message.content.flatMap((part): JsonRecord[] => {
      if (part.type === "toolCall") {
        return [{ type: "tool_use", id: part.id, name: part.name, input: part.arguments }];
      }
      if (part.type === "thinking") {
        // Sealed thoughts go back with their seal whatever `thoughts` says. One without a seal is
        // sent only to servers that want all thoughts, and otherwise dropped.
        const { redacted, signature } = part.seal ?? {};
        if (redacted) return [{ type: "redacted_thinking", data: redacted }];
        if (signature) return [{ type: "thinking", thinking: part.thinking, signature }];
        return thoughts === "all" ? [{ type: "thinking", thinking: part.thinking }] : [];
      }
      return [{ type: "text", text: part.text }];
    });
    const types = parts.map(({ type }) => type);
    // A redacted thought doesn't count here. With "all", a text and a call become a blank thought,
    // the text and the call.
    const lacksThought = thoughts === "all" && types.includes("tool_use") && !types.includes("thinking");
    return lacksThought ? [{ type: "thinking", thinking: " " }, ...parts] : parts;
  }
  // The protocol refuses pictures in a result that is marked as an error.
  const isMarkable = message.content.every((part) => part.type === "text");
  // `isMarkable` only says that all parts are text, not that the call failed. A failed result with
  // a picture therefore goes out with `is_error` false, and its content comes from
  // `failureMarked`.
  const content = (isMarkable ? message.content : failureMarked(message)).map((part) =>
    part.type === "text"
      ? { type: "text", text: part.text }
      : { type: "image", source: { type: "base64", media_type: part.mimeType, data: part.data } },
  );
  return [
    {
      type: "tool_result",
      tool_use_id: message.toolCallId,
      content,
      is_error: message.isError && isMarkable,
    },
  ];
}
