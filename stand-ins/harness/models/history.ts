import type {
  AssistantPart,
  Message,
  ResultPart,
  ToolCallPart,
  ToolResultMessage,
} from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";

/** What two of the protocols take for the id of a call; some servers of the third write others. */
const PLAIN_ID = /^[\w-]{1,64}$/;

/**
 * The conversation as the model's server takes it. Each request repeats all of it, so one part that a server
 * refuses would end the conversation for good.
 */
export function sendable(messages: readonly Message[], model: Model): Message[] {
  const sent: Message[] = [];
  const ids = new Set<string>();
  /** By their recorded ids: the calls that no result has followed yet. */
  const open = new Map<string, ToolCallPart>();
  const rename = (call: ToolCallPart): ToolCallPart => {
    const keeps = model.api === "openai-completions" || (PLAIN_ID.test(call.id) && !ids.has(call.id));
    const renamed = keeps ? call : { ...call, id: `call_${ids.size}_renamed` };
    ids.add(renamed.id);
    open.set(call.id, renamed);
    return renamed;
  };
  const closeCalls = () => {
    // A process that was killed has left some without a result.
    for (const call of open.values()) sent.push(interrupted(call));
    open.clear();
  };
  for (const message of messages) {
    if (message.role === "toolResult") {
      const call = open.get(message.toolCallId);
      open.delete(message.toolCallId);
      if (call)
        sent.push({
          ...message,
          toolCallId: call.id,
          content: message.content.map((part) => soundPart(part, model)),
        });
      continue;
    }
    closeCalls();
    if (message.role === "user") {
      sent.push(message);
      continue;
    }
    const whole = message.stopReason === "toolUse" || message.stopReason === "stop";
    const own = whole && message.model === model.id && message.provider === model.provider;
    const content = message.content.flatMap((part): AssistantPart[] => {
      if (part.type === "thinking") return own ? [part] : [];
      if (part.type !== "toolCall") return [part];
      const { seal, ...call } = rename(part);
      return [own && seal ? { ...call, seal } : call];
    });
    sent.push({ ...message, content });
  }
  closeCalls();
  return sent;
}

const IMAGES: readonly [mimeType: string, beginning: RegExp][] = [
  ["image/png", /^\x89PNG/],
  ["image/jpeg", /^\xff\xd8\xff/],
  ["image/gif", /^GIF8/],
  ["image/webp", /^RIFF.{4}WEBP/s],
];

/** A picture under the name of what it is (files often bear another ending), or words in its place. */
function soundPart(part: ResultPart, { input }: Model): ResultPart {
  if (part.type !== "image") return part;
  const beginning = Buffer.from(part.data.slice(0, 16), "base64").toString("latin1");
  const mimeType = IMAGES.find(([, known]) => known.test(beginning))?.[0];
  if (mimeType && input.includes("image")) return { ...part, mimeType };
  const text = mimeType
    ? "[A picture, which you can't see.]"
    : "[No picture: its content is of no known kind.]";
  return { type: "text", text };
}

function interrupted({ id, name }: ToolCallPart): ToolResultMessage {
  const content = [{ type: "text" as const, text: "The call was interrupted; its effect is unknown." }];
  return { role: "toolResult", toolCallId: id, toolName: name, content, isError: true, timestamp: 0 };
}
