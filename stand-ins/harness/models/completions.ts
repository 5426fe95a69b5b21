import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import { failureMarked, type Message, type ModelUsage, NO_USAGE, textOf } from "../conversation/records.ts";
import type { Outcome, Question } from "./ask-model.ts";
import type { MessageDraft } from "./draft.ts";
import { errorText, ModelFailure, postForEvents } from "./event-stream.ts";

export async function askCompletions(
  { model, key, effort, instructions, messages, tools, body }: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const events = postForEvents(
    `${model.baseUrl}/chat/completions`,
    key ? { authorization: `Bearer ${key}` } : {},
    {
      model: model.id,
      messages: [{ role: "system", content: instructions }, ...messages.flatMap(chatMessages)],
      ...(tools.length > 0 ? { tools: tools.map((tool) => ({ type: "function", function: tool })) } : {}),
      ...(effort ? { reasoning_effort: effort } : {}),
      [limitName(model)]: model.maxTokens,
      stream: true,
      stream_options: { include_usage: true },
      ...body,
    },
    signal,
  );
  let usage = NO_USAGE;
  let finish: string | null = null;
  for await (const event of events) {
    if (event.error) throw new ModelFailure(errorText(JSON.stringify(event)));
    usage = readUsage(event) ?? usage;
    const choice = asRecord(asArray(event.choices)?.[0]);
    const delta = asRecord(choice?.delta);
    if (delta) takeDelta(delta, draft);
    finish = asString(choice?.finish_reason) ?? finish;
  }
  if (!finish) throw new ModelFailure("The model's answer ended before it was complete.");
  return { usage, cut: finish === "length" };
}

function takeDelta(delta: JsonRecord, draft: MessageDraft): void {
  draft.thinking("thinking", str(delta.reasoning_content) || str(delta.reasoning));
  if (str(delta.content)) {
    draft.close("thinking");
    draft.text("text", str(delta.content));
  }
  for (const value of asArray(delta.tool_calls) ?? []) {
    const call = asRecord(value);
    const named = asRecord(call?.function);
    // A server without parallel calls may leave the number out.
    const index = `call ${asNumber(call?.index) ?? 0}`;
    if (!draft.has(index)) {
      const name = asString(named?.name);
      if (!name) throw new ModelFailure("The model called a tool without naming it.");
      draft.call(index, asString(call?.id) ?? `call_${crypto.randomUUID()}`, name);
    }
    draft.callArguments(index, str(named?.arguments));
  }
}

function readUsage(event: JsonRecord): ModelUsage | undefined {
  const usage = asRecord(event.usage);
  if (!usage) return undefined;
  const cacheRead = asNumber(asRecord(usage.prompt_tokens_details)?.cached_tokens) ?? 0;
  const input = Math.max(0, (asNumber(usage.prompt_tokens) ?? 0) - cacheRead);
  return { input, output: asNumber(usage.completion_tokens) ?? 0, cacheRead, cacheWrite: 0 };
}

function chatMessages(message: Message): JsonRecord[] {
  if (message.role === "user") return [{ role: "user", content: message.content }];
  if (message.role === "toolResult") {
    const result = {
      role: "tool",
      tool_call_id: message.toolCallId,
      content: textOf(failureMarked(message)),
    };
    const images = message.content.flatMap((part) =>
      part.type === "image"
        ? [{ type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } }]
        : [],
    );
    // Tool results carry text only in this protocol.
    return images.length > 0 ? [result, { role: "user", content: images }] : [result];
  }
  const calls = message.content.flatMap((part) =>
    part.type === "toolCall"
      ? [
          {
            id: part.id,
            type: "function",
            function: { name: part.name, arguments: JSON.stringify(part.arguments) },
          },
        ]
      : [],
  );
  const content = textOf(message.content);
  if (calls.length === 0) return content === "" ? [] : [{ role: "assistant", content }];
  return [{ role: "assistant", content: content || null, tool_calls: calls }];
}

/** The protocol's first home and its newer models want the limit under another name. */
function limitName({ baseUrl, id }: { baseUrl: string; id: string }): string {
  const newer =
    new URL(baseUrl).hostname === "api.openai.com" || /^(?:openai\/)?o[1-9]\d*(?:-|\.|$)/i.test(id);
  return newer ? "max_completion_tokens" : "max_tokens";
}
