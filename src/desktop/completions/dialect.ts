import type { JsonRecord } from "../../shared/text/json-values.ts";

/** One message of a conversation as a model gets it. */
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

/** One question without a history. */
export interface Question {
  model: string;
  instructions: string;
  text: string;
}

export interface AnswerUsage {
  inputTokens?: number;
  outputTokens?: number;
}

/** What one event of a streamed answer tells; nothing for those that only the protocol needs. */
export interface AnswerPart {
  text?: string;
  usage?: AnswerUsage;
  /** What the model said of its failure, in whatever form. */
  failure?: unknown;
  /** Nothing follows that would be read. */
  isLast?: true;
}

/** How a kind of model service is spoken to. */
export interface Dialect {
  path: string;
  headers(): Record<string, string>;
  conversation(conversation: Conversation): JsonRecord;
  readEvent(event: JsonRecord): AnswerPart;
  question(question: Question): JsonRecord;
  /** The text of an answer to a question; "" when it holds none. */
  answerText(answer: JsonRecord): string;
}

/** Messages in the form that both dialects share; they differ in how a text and an image are written. */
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
