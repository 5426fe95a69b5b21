import { asNumber, asRecord, asString, type JsonRecord, str } from "../../../src/shared/text/json-values.ts";
import { type Message, type ModelUsage, NO_USAGE } from "../conversation/records.ts";
import type { Outcome, Question } from "./ask-model.ts";
import type { MessageDraft } from "./draft.ts";
import { errorText, ModelFailure, postForEvents } from "./event-stream.ts";

export async function askMessages(
  { model, key, instructions, messages, tools, body }: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const base = model.baseUrl.replace(/\/+$/, "").replace(/\/v1$/, "");
  const events = postForEvents(
    `${base}/v1/messages`,
    { "anthropic-version": "2023-06-01", ...(key ? { "x-api-key": key } : {}) },
    {
      model: model.id,
      system: [{ type: "text", text: instructions, ...REMEMBERED }],
      messages: markTurns(alternate(messages)),
      ...(tools.length > 0
        ? {
            tools: tools.map(({ name, description, parameters }) => ({
              name,
              description,
              input_schema: parameters,
            })),
          }
        : {}),
      max_tokens: model.maxTokens,
      stream: true,
      ...body,
    },
    signal,
  );
  let usage = NO_USAGE;
  let stop: string | null = null;
  for await (const event of events) {
    if (event.type === "message_start") usage = addUsage(usage, asRecord(event.message)?.usage);
    else if (event.type === "error") throw new ModelFailure(errorText(JSON.stringify(event)));
    else if (event.type === "message_stop") return { usage, cut: stop === "max_tokens" };
    else if (event.type === "message_delta") {
      stop = asString(asRecord(event.delta)?.stop_reason) ?? stop;
      usage = addUsage(usage, event.usage);
    } else takeBlock(event, draft);
  }
  throw new ModelFailure("The model's answer ended before it was complete.");
}

/** Up to such a mark the server keeps what it has read, and takes a tenth of the price for it next time. */
const REMEMBERED = { cache_control: { type: "ephemeral" } };

/** The last turn for the next request, the one before for this: a server looks back over 20 parts only. */
function markTurns(turns: Turn[]): Turn[] {
  for (const turn of turns.filter(({ role }) => role === "user").slice(-2)) {
    const last = turn.content.pop();
    if (last) turn.content.push({ ...last, ...REMEMBERED });
  }
  return turns;
}

function takeBlock(event: JsonRecord, draft: MessageDraft): void {
  const index = asNumber(event.index);
  if (index === null) return;
  if (event.type === "content_block_stop") draft.close(index);
  const block = asRecord(event.content_block);
  if (block?.type === "tool_use") draft.call(index, str(block.id), str(block.name));
  else if (block?.type === "text") draft.text(index, str(block.text));
  else if (block?.type === "redacted_thinking") draft.seal(index, { redacted: str(block.data) });
  const delta = asRecord(event.delta);
  if (delta?.type === "signature_delta") draft.seal(index, { signature: str(delta.signature) });
  else if (delta?.type === "text_delta") draft.text(index, str(delta.text));
  else if (delta?.type === "thinking_delta") draft.thinking(index, str(delta.thinking));
  else if (delta?.type === "input_json_delta") draft.callArguments(index, str(delta.partial_json));
}

/** Later counts replace earlier ones: the protocol repeats its totals. */
function addUsage(usage: ModelUsage, value: unknown): ModelUsage {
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

/** The protocol wants the two sides to take turns, and results to come back from the user's side. */
function alternate(messages: readonly Message[]): Turn[] {
  const turns: Turn[] = [];
  for (const message of messages) {
    const role = message.role === "assistant" ? "assistant" : "user";
    const content = blocks(message);
    const last = turns.at(-1);
    if (content.length === 0) continue;
    if (last?.role === role) last.content.push(...content);
    else turns.push({ role, content });
  }
  return turns;
}

function blocks(message: Message): JsonRecord[] {
  if (message.role === "user") {
    return message.content.trim() === "" ? [] : [{ type: "text", text: message.content }];
  }
  if (message.role === "assistant") {
    return message.content.flatMap((part): JsonRecord[] => {
      if (part.type === "toolCall") {
        return [{ type: "tool_use", id: part.id, name: part.name, input: part.arguments }];
      }
      if (part.type === "thinking") {
        const { redacted, signature } = part.seal ?? {};
        if (redacted) return [{ type: "redacted_thinking", data: redacted }];
        return signature ? [{ type: "thinking", thinking: part.thinking, signature }] : [];
      }
      return part.text.trim() === "" ? [] : [{ type: "text", text: part.text }];
    });
  }
  // Blank texts are refused, and an empty file gives one.
  const content = message.content.map((part) =>
    part.type === "text"
      ? { type: "text", text: part.text.trim() === "" ? "(empty)" : part.text }
      : { type: "image", source: { type: "base64", media_type: part.mimeType, data: part.data } },
  );
  return [{ type: "tool_result", tool_use_id: message.toolCallId, content, is_error: message.isError }];
}
