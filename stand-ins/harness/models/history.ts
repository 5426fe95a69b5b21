import { sniffImageMime } from "../../../src/host/sessions/attachments/content-sniffer.ts";
import type {
  AssistantMessage,
  AssistantPart,
  Message,
  ResultPart,
  ToolCallPart,
  ToolResultMessage,
} from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { offeredName } from "./tool-schemas.ts";

/** The ids that two of the protocols accept for calls. Servers of the third may use others. */
const PLAIN_ID = /^[\w-]{1,64}$/;
/** Servers limit the number of pictures in a request, and their size if there are many. */
const MAX_PICTURES = 20;
const MAX_PICTURE_CHARACTERS = 5_000_000;

/**
 * Converts the conversation for the model's server. Each request contains all of it, so a single part that the server
 * refuses would make the conversation unusable. Earlier parts must stay the same, since the server would otherwise
 * have to read everything again.
 */
export function sendable(messages: readonly Message[], model: Model): Message[] {
  const sent: Message[] = [];
  const ids = new Set<string>();
  /** The calls of the last answer and their results so far, by recorded id. */
  const open = new Map<string, ToolCallPart>();
  const results = new Map<string, ToolResultMessage>();
  const rename = (call: ToolCallPart, isOwn: boolean): ToolCallPart => {
    const isTaken = model.api === "openai-completions" ? false : !PLAIN_ID.test(call.id) || ids.has(call.id);
    // Every server accepts nine letters and digits.
    const id = isOwn && !isTaken ? call.id : `call${String(ids.size).padStart(5, "0")}`;
    const renamed = { ...call, id, name: offeredName(call.name) };
    ids.add(renamed.id);
    open.set(call.id, renamed);
    return renamed;
  };
  // Adds the results in the order of their calls. Some are missing if a process was killed.
  const closeCalls = () => {
    for (const [id, call] of open) sent.push(results.get(id) ?? interrupted(call));
    open.clear();
    results.clear();
  };
  const showPart = pictureFilter(messages, model);
  for (const message of messages) {
    if (message.role === "toolResult") {
      const call = open.get(message.toolCallId);
      const content = message.content.map(showPart);
      if (call) results.set(message.toolCallId, { ...message, toolCallId: call.id, content });
      continue;
    }
    closeCalls();
    if (message.role === "user") {
      sent.push(message);
      continue;
    }
    const isOwn = isWhole(message) && message.model === model.id && message.provider === model.provider;
    const content = message.content.flatMap((part): AssistantPart[] => {
      if (part.type === "thinking") return isOwn ? [part] : [];
      if (part.type !== "toolCall") return [part];
      const { seal, ...call } = rename(part, isOwn);
      return [isOwn && seal ? { ...call, seal } : call];
    });
    if (content.length === 0) continue;
    dropUnfinished(sent);
    sent.push({ ...message, content });
  }
  closeCalls();
  dropUnfinished(sent);
  return sent;
}

/** Removes an incomplete answer at the end, since servers don't continue one. The model answers again. */
function dropUnfinished(sent: Message[]): void {
  if (sent.at(-1)?.role === "assistant") sent.pop();
}

/** Servers only accept thoughts together with the text or call that follows them. */
function isWhole({ stopReason, content }: AssistantMessage): boolean {
  const isAnswer = (part: AssistantPart) =>
    part.type === "toolCall" || (part.type === "text" && part.text.trim() !== "");
  return (stopReason === "toolUse" || stopReason === "stop") && content.some(isAnswer);
}

/** Corrects the type of a picture, or replaces it with a text if the model can't use it. */
function pictureFilter(messages: readonly Message[], { input }: Model): (part: ResultPart) => ResultPart {
  const results = messages.flatMap((message) => (message.role === "toolResult" ? message.content : []));
  const count = results.filter(({ type }) => type === "image").length;
  // Remove half of the pictures at once, since after each removal the server must read everything after it again.
  const half = MAX_PICTURES / 2;
  let old = count > MAX_PICTURES ? Math.ceil((count - MAX_PICTURES) / half) * half : 0;
  const words = (text: string) => ({ type: "text" as const, text });
  return (part) => {
    if (part.type !== "image") return part;
    const mimeType = sniffImageMime(Buffer.from(part.data.slice(0, 32), "base64"));
    if (old-- > 0) return words("[An older picture, left out here.]");
    if (!mimeType) return words("[No picture: its content is of no known kind.]");
    if (part.data.length > MAX_PICTURE_CHARACTERS) return words("[A picture that is too large to be shown.]");
    return input.includes("image") ? { ...part, mimeType } : words("[A picture, which you can't see.]");
  };
}

function interrupted({ id, name }: ToolCallPart): ToolResultMessage {
  const content = [{ type: "text" as const, text: "The call was interrupted; its effect is unknown." }];
  return { role: "toolResult", toolCallId: id, toolName: name, content, isError: true, timestamp: 0 };
}
