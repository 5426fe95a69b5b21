import type { JsonRecord } from "../../../src/shared/text/json-values.ts";

export interface TextPart {
  type: "text";
  text: string;
  seal?: Seal;
}
interface ThinkingPart {
  type: "thinking";
  thinking: string;
  seal?: Seal;
}
/** Data that a server sent with a part and needs back unchanged in the next request. */
export type Seal = JsonRecord;
export interface ToolCallPart {
  type: "toolCall";
  id: string;
  name: string;
  arguments: JsonRecord;
  seal?: Seal;
}
interface ImagePart {
  type: "image";
  data: string;
  mimeType: string;
}

export type AssistantPart = TextPart | ThinkingPart | ToolCallPart;
export type ResultPart = TextPart | ImagePart;
export type StopReason = "stop" | "toolUse" | "length" | "error" | "aborted";

export interface ModelUsage {
  input: number;
  output: number;
  cacheRead: number;
  cacheWrite: number;
}

export interface UserMessage {
  role: "user";
  content: string;
  timestamp: number;
}
export interface AssistantMessage {
  role: "assistant";
  content: AssistantPart[];
  usage: ModelUsage;
  model: string;
  /** May be absent in stored conversations. */
  provider?: string;
  stopReason: StopReason;
  errorMessage?: string;
  /** The model refused to answer, or its server refused the conversation. */
  refused?: boolean;
  /** The model gave this answer without seeing what was refused up to this time. */
  spared?: number;
  timestamp: number;
}
export interface ToolResultMessage {
  role: "toolResult";
  toolCallId: string;
  toolName: string;
  content: ResultPart[];
  isError: boolean;
  details?: JsonRecord;
  timestamp: number;
}
export type Message = UserMessage | AssistantMessage | ToolResultMessage;

/** The result of a tool call. */
export interface ToolResult {
  content: ResultPart[];
  isError?: boolean;
  details?: JsonRecord;
}

export interface ToolDefinition {
  name: string;
  description: string;
  parameters: JsonRecord;
}

export const NO_USAGE: ModelUsage = { input: 0, output: 0, cacheRead: 0, cacheWrite: 0 };

export function textResult(text: string, details?: JsonRecord): ToolResult {
  return { content: [{ type: "text", text }], ...(details ? { details } : {}) };
}

export function failedResult(text: string): ToolResult {
  return { content: [{ type: "text", text }], isError: true };
}

/** The texts of a result or an assistant message, joined by line feeds. */
export function textOf(parts: readonly (ResultPart | AssistantPart)[]): string {
  return parts.flatMap((part) => (part.type === "text" ? [part.text] : [])).join("\n");
}

/** Marks a failed result in its text, for protocols without a field for that. */
export function failureMarked({ content, isError }: ToolResultMessage): ResultPart[] {
  if (!isError) return content;
  const [first, ...rest] = content;
  if (first?.type !== "text") return [{ type: "text", text: "Error: the call failed." }, ...content];
  return [{ type: "text", text: `Error: ${first.text}` }, ...rest];
}
