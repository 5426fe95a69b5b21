import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  str,
} from "../../../src/shared/text/json-values.ts";
import {
  type AssistantMessage,
  failureMarked,
  type Message,
  type ModelUsage,
  NO_USAGE,
  type ResultPart,
  textOf,
} from "../conversation/records.ts";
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
      messages: [{ role: "system", content: instructions }, ...chatMessages(messages)],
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
  if (str(delta.reasoning_content)) draft.seal("thinking", { field: "reasoning_content" });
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
    const seal = asRecord(call?.extra_content);
    if (seal) draft.seal(index, { extra_content: seal });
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

function chatMessages(messages: readonly Message[]): JsonRecord[] {
  const sent: JsonRecord[] = [];
  let images: JsonRecord[] = [];
  // Results carry text only in this protocol, and nothing may stand between those of one answer.
  const showImages = () => {
    if (images.length > 0) sent.push({ role: "user", content: images });
    images = [];
  };
  for (const message of messages) {
    if (message.role === "toolResult") {
      const content = textOf(failureMarked(message));
      sent.push({ role: "tool", tool_call_id: message.toolCallId, content });
      images.push(...message.content.flatMap(imageOf));
    } else {
      showImages();
      sent.push(
        ...(message.role === "user" ? [{ role: "user", content: message.content }] : answerOf(message)),
      );
    }
  }
  showImages();
  return sent;
}

function imageOf(part: ResultPart): JsonRecord[] {
  if (part.type !== "image") return [];
  return [{ type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } }];
}

function answerOf(message: AssistantMessage): JsonRecord[] {
  const calls = message.content.flatMap((part) =>
    part.type === "toolCall"
      ? [
          {
            id: part.id,
            type: "function",
            function: { name: part.name, arguments: JSON.stringify(part.arguments) },
            ...part.seal,
          },
        ]
      : [],
  );
  const content = textOf(message.content);
  if (calls.length === 0) return content === "" ? [] : [{ role: "assistant", content }];
  const thought = message.content.find((part) => part.type === "thinking" && part.seal?.field);
  const thinking = thought?.type === "thinking" ? { reasoning_content: thought.thinking } : {};
  return [{ role: "assistant", content: content || null, ...thinking, tool_calls: calls }];
}

/** The protocol's first home and its newer models want the limit under another name. */
function limitName({ baseUrl, id }: { baseUrl: string; id: string }): string {
  const newer =
    new URL(baseUrl).hostname === "api.openai.com" || /^(?:openai\/)?o[1-9]\d*(?:-|\.|$)/i.test(id);
  return newer ? "max_completion_tokens" : "max_tokens";
}
