import type { JsonRecord } from "../../../src/shared/text/json-values.ts";
import type { Message, ModelUsage, ToolDefinition } from "../conversation/records.ts";
import type { Model } from "../start/config-files.ts";
import { askCompletions } from "./completions.ts";
import type { MessageDraft } from "./draft.ts";
import { sendable } from "./history.ts";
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
  const messages = sendable(question.messages, question.model);
  const outcome = await PROTOCOLS[question.model.api]({ ...question, messages }, draft, signal);
  draft.closeAll();
  return outcome;
}
