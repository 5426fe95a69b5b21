import type { ThoughtLevel } from "../../../shared/models/model-choice.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";

/** A message of a conversation for a model. */
export interface HistoryMessage {
  role: "user" | "assistant";
  content: string;
  /** As data URLs. */
  images: readonly string[];
}

export interface Conversation {
  model: string;
  instructions: string;
  messages: readonly HistoryMessage[];
}

/** A question without a conversation. */
export interface Question {
  model: string;
  instructions: string;
  text: string;
  /** Limits for the model's reasoning and answer; it then uses no tools, and the answer is not stored. */
  bounds?: { maxTokens: number; thoughtLevel: ThoughtLevel | undefined };
}

export interface AnswerUsage {
  inputTokens?: number;
  outputTokens?: number;
}

/** The content of an event in a streamed answer; empty for technical events. */
export interface AnswerPart {
  text?: string;
  usage?: AnswerUsage;
  /** The model's error, in any form. */
  failure?: unknown;
  /** No more content follows. */
  isLast?: true;
}

/** The request format of one kind of model service. */
export interface Dialect {
  /** The path below the service's address. */
  path: string;
  question(question: Question): JsonRecord;
  /** The texts in an answer; empty when it failed. */
  answerTexts(answer: JsonRecord): string[];
  /** Whether the answer was cut at its limit. */
  wasCut(answer: JsonRecord): boolean;
}

/** A format that also supports conversations. */
export interface ConversationDialect extends Dialect {
  conversation(conversation: Conversation): JsonRecord;
  readEvent(event: JsonRecord): AnswerPart;
}

/** Messages in the form that both conversation formats share, apart from texts and images. */
export function messagesOf(
  messages: readonly HistoryMessage[],
  textPart: (text: string) => JsonRecord,
  imagePart: (dataUrl: string) => JsonRecord,
): JsonRecord[] {
  return messages
    .filter(({ content, images }) => content !== "" || images.length > 0)
    .map(({ role, content, images }) => {
      if (images.length === 0) return { role, content };
      return { role, content: [...(content === "" ? [] : [textPart(content)]), ...images.map(imagePart)] };
    });
}

export function usageOf(input: unknown, output: unknown): AnswerUsage | undefined {
  const inputTokens = tokenCount(input);
  const outputTokens = tokenCount(output);
  if (inputTokens === undefined && outputTokens === undefined) return undefined;
  return {
    ...(inputTokens !== undefined && { inputTokens }),
    ...(outputTokens !== undefined && { outputTokens }),
  };
}

function tokenCount(value: unknown): number | undefined {
  const count = typeof value === "number" ? Math.floor(value) : -1;
  return count >= 0 && count <= Number.MAX_SAFE_INTEGER ? count : undefined;
}
