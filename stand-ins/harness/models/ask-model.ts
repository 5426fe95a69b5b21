import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { Message, ModelUsage, ToolDefinition, ToolResultMessage } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { askCompletions } from "./completions.ts";
import type { MessageDraft } from "./draft.ts";
import { askMessages } from "./messages.ts";
import { askResponses } from "./responses.ts";

export interface Question {
  model: Model;
  key: string | undefined;
  /** The thought level, when the model has one that is not "off". */
  effort: string | undefined;
  instructions: string;
  messages: readonly Message[];
  tools: readonly ToolDefinition[];
  /** Members laid over the request's body. */
  body?: JsonRecord;
}

export interface Outcome {
  usage: ModelUsage;
  /** The answer was cut at the model's limit. */
  cut: boolean;
}

const PROTOCOLS = {
  "openai-responses": askResponses,
  "openai-completions": askCompletions,
  "anthropic-messages": askMessages,
};

/** Asks the model in its provider's protocol; the answer grows in `draft`. */
export async function askModel(
  question: Question,
  draft: MessageDraft,
  signal: AbortSignal,
): Promise<Outcome> {
  const messages = withEveryResult(question.messages);
  const outcome = await PROTOCOLS[question.model.api]({ ...question, messages }, draft, signal);
  draft.closeAll();
  return outcome;
}

/** Every protocol demands a result for every call; a process that was killed has left some without. */
function withEveryResult(messages: readonly Message[]): Message[] {
  const answered = new Set(messages.flatMap((one) => (one.role === "toolResult" ? [one.toolCallId] : [])));
  return messages.flatMap((message): Message[] => {
    if (message.role !== "assistant") return [message];
    const lost = message.content.filter((part) => part.type === "toolCall" && !answered.has(part.id));
    return [message, ...lost.map((part) => interrupted(part as { id: string; name: string }))];
  });
}

function interrupted({ id, name }: { id: string; name: string }): ToolResultMessage {
  const content = [{ type: "text" as const, text: "The call was interrupted; its effect is unknown." }];
  return { role: "toolResult", toolCallId: id, toolName: name, content, isError: true, timestamp: 0 };
}
