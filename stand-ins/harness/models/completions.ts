import {
  asArray,
  asNumber,
  asRecord,
  asString,
  type JsonRecord,
  parseJson,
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
import type { Model } from "../start/config-files.ts";
import type { Outcome, Question } from "./ask-model.ts";
import type { MessageDraft } from "./draft.ts";
import { DONE, endedEarly, failureIn, ModelFailure, postForEvents, refusedAnswer } from "./event-stream.ts";
import { IN_TEXT, SpokenText, withThoughts } from "./spoken-text.ts";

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
      ...(effort ? { reasoning_effort: effort } : {}),
      [limitName(model)]: model.maxTokens,
      ...(model.leftOut.has("stream_options") ? {} : { stream_options: { include_usage: true } }),
      ...(tools.length > 0 ? { tools: tools.map((tool) => ({ type: "function", function: tool })) } : {}),
      messages: [{ role: "system", content: instructions }, ...chatMessages(messages, model)],
      ...body,
    },
    signal,
  );
  let usage = NO_USAGE;
  let finish: string | null = null;
  const spoken = new SpokenText(draft);
  const calls = new Map<number, OpenCall>();
  /** The model's thoughts as some servers want them back, to go on after a call. */
  const details: JsonRecord[] = [];
  for await (const event of events) {
    if (event.error) throw failureIn(event);
    usage = readUsage(event) ?? usage;
    const choice = asRecord(asArray(event.choices)?.[0]);
    // Some servers send the whole message at once.
    const delta = asRecord(choice?.delta) ?? asRecord(choice?.message);
    if (delta) takeDelta(delta, draft, spoken, calls);
    collectDetails(delta?.reasoning_details, details);
    finish = asString(choice?.finish_reason) || finish;
    // Some servers give no reason, and only mark the end.
    if (event === DONE) finish ??= "stop";
  }
  spoken.end();
  if (finish === "content_filter") throw refusedAnswer();
  // Others tell that the server gave up, such as "insufficient_system_resource" or "abort".
  if (!finish || !WHOLE.test(finish)) throw endedEarly();
  const [call] = calls.values();
  if (call && details.length > 0) draft.seal(call.key, { reasoning_details: details });
  return { usage, cut: /length|max/i.test(finish) };
}

/** The usual reasons for the end of an answer; servers write them in many ways. */
const WHOLE = /stop|end|eos|complete|tool|function|length|max/i;

/** Adds what a server tells of the model's thoughts. Texts arrive in many pieces, which belong together again. */
function collectDetails(pieces: unknown, details: JsonRecord[]): void {
  for (const piece of (asArray(pieces) ?? []).map(asRecord)) {
    if (!piece) continue;
    const last = details.at(-1);
    const field = ["text", "summary"].find((name) => piece.type === `reasoning.${name}`);
    if (last && field && last.type === piece.type && last.index === piece.index) {
      Object.assign(last, piece, { [field]: str(last[field]) + str(piece[field]) });
    } else details.push({ ...piece });
  }
}

interface OpenCall {
  key: string;
  id: string | null;
  /** Its arguments so far. */
  json: string;
}

function takeDelta(
  delta: JsonRecord,
  draft: MessageDraft,
  spoken: SpokenText,
  calls: Map<number, OpenCall>,
): void {
  draft.thinking("thinking", str(delta.reasoning_content) || str(delta.reasoning));
  if (str(delta.reasoning_content)) draft.seal("thinking", { field: "reasoning_content" });
  // Some servers send a list of parts in place of a text.
  const parts = (asArray(delta.content) ?? []).map(asRecord);
  for (const part of parts) draft.thinking("thinking", joined(part?.thinking));
  const said = str(delta.content) || joined(parts) || str(delta.refusal);
  if (said) spoken.add(said);
  for (const value of asArray(delta.tool_calls) ?? []) {
    const call = asRecord(value);
    const named = asRecord(call?.function);
    const [id, name] = [asString(call?.id), asString(named?.name)];
    // Some servers leave out the index or send 0 for every call, some of them without ids. Then a name begins a new
    // call as soon as the arguments of the one before are complete.
    const index = asNumber(call?.index) ?? 0;
    let open = calls.get(index);
    if (!open || (name && (id ? open.id !== id : parseJson(open.json) !== undefined))) {
      if (!name) throw new ModelFailure("The model called a tool without naming it.");
      open = { key: `call ${draft.content.length}`, id, json: "" };
      calls.set(index, open);
      draft.call(open.key, id || `call_${crypto.randomUUID()}`, name);
    }
    const seal = asRecord(call?.extra_content);
    if (seal) draft.seal(open.key, { extra_content: seal });
    const args = asRecord(named?.arguments);
    const json = args ? JSON.stringify(args) : str(named?.arguments);
    open.json += json;
    draft.callArguments(open.key, json);
  }
}

function joined(parts: unknown): string {
  return (asArray(parts) ?? []).map((part) => str(asRecord(part)?.text)).join("");
}

function readUsage(event: JsonRecord): ModelUsage | undefined {
  const usage = asRecord(event.usage);
  if (!usage) return undefined;
  const cacheRead = asNumber(asRecord(usage.prompt_tokens_details)?.cached_tokens) ?? 0;
  const input = Math.max(0, (asNumber(usage.prompt_tokens) ?? 0) - cacheRead);
  return { input, output: asNumber(usage.completion_tokens) ?? 0, cacheRead, cacheWrite: 0 };
}

function chatMessages(messages: readonly Message[], model: Model): JsonRecord[] {
  const sent: JsonRecord[] = [];
  // Many servers require alternating messages of user and assistant, so consecutive ones are joined.
  const sayAsPerson = (parts: JsonRecord[]) => {
    const last = sent.at(-1);
    if (parts.length === 0) return;
    if (last?.role === "user") {
      (last.content as JsonRecord[]).push(...parts);
      return;
    }
    if (last?.role === "tool" && model.answersResults)
      sent.push({ role: "assistant", content: "I have read the results." });
    sent.push({ role: "user", content: [...parts] });
  };
  const images: JsonRecord[] = [];
  // In this protocol results contain only text, and must follow their calls directly. Images come after all results.
  const showImages = () => sayAsPerson(images.splice(0));
  for (const message of messages) {
    if (message.role === "toolResult") {
      const content = textOf(failureMarked(message)) || "The picture follows.";
      sent.push({ role: "tool", tool_call_id: message.toolCallId, content });
      images.push(...message.content.flatMap(imageOf));
      continue;
    }
    showImages();
    if (message.role === "user") sayAsPerson([{ type: "text", text: message.content }]);
    else sent.push(...answerOf(message, model));
  }
  showImages();
  return sent.map(plain);
}

/** Sends a message without images as plain text, since simpler servers don't support parts. */
function plain(message: JsonRecord): JsonRecord {
  const parts = asArray(message.content)?.map(asRecord);
  if (!parts?.every((part) => part?.type === "text")) return message;
  return { ...message, content: parts.map((part) => str(part?.text)).join("\n\n") };
}

function imageOf(part: ResultPart): JsonRecord[] {
  if (part.type !== "image") return [];
  return [{ type: "image_url", image_url: { url: `data:${part.mimeType};base64,${part.data}` } }];
}

function answerOf(message: AssistantMessage, { thoughts, leftOut }: Model): JsonRecord[] {
  const calls = message.content.flatMap((part) =>
    part.type === "toolCall"
      ? [
          {
            id: part.id,
            type: "function",
            function: { name: part.name, arguments: JSON.stringify(part.arguments) },
            ...(part.seal?.extra_content ? { extra_content: part.seal.extra_content } : {}),
          },
        ]
      : [],
  );
  const content = textOf(message.content);
  if (calls.length === 0) return content === "" ? [] : [{ role: "assistant", content }];
  const details = message.content.flatMap((part) =>
    part.type === "text" ? [] : (asArray(part.seal?.reasoning_details) ?? []),
  );
  const thought = message.content.find((part) => part.type === "thinking" && part.seal?.field);
  const thinking = thought?.type === "thinking" ? thought.thinking : thoughts === "all" && " ";
  const isSent = thinking && thoughts !== "none";
  const isInText = isSent && thought?.type === "thinking" && thought.seal?.field === IN_TEXT;
  return [
    {
      role: "assistant",
      content: isInText ? withThoughts(thinking, content) : content || (leftOut.has("null") ? "" : null),
      ...(isSent && !isInText ? { reasoning_content: thinking } : {}),
      ...(details.length > 0 ? { reasoning_details: details } : {}),
      tool_calls: calls,
    },
  ];
}

/** Some servers and models only accept the limit under its newer name. */
function limitName({ baseUrl, id, otherLimitName = false }: Model): string {
  const newer =
    new URL(baseUrl).hostname === "api.openai.com" || /^(?:openai\/)?o[1-9]\d*(?:-|\.|$)/i.test(id);
  return newer !== otherLimitName ? "max_completion_tokens" : "max_tokens";
}
