import {
  enumeration,
  list,
  literal,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
} from "../../lib/schema.ts";
import { Status } from "./computer-use.ts";
import { OutputText, Refusal } from "./message-inputs.ts";

/** How far a message is. */
export const OutputMessageStatus = Status;
export type OutputMessageStatus = Status;

/** How far a piece of speech is. */
export const OutputAudioItemStatus = Status;
export type OutputAudioItemStatus = Status;

/** Whether a model still speaks along the way or gives its answer. */
export const Phase = enumeration({ Commentary: "commentary", FinalAnswer: "final_answer" });
export type Phase = ValueOf<typeof Phase>;

/** One part of a model's message. */
export const OutputMessageContent = tagged("type", OutputText, Refusal);
export type OutputMessageContent = ValueOf<typeof OutputMessageContent>;

/** What a model said. */
export const OutputMessage = object({
  type: literal("message"),
  id: string,
  role: literal("assistant"),
  content: list(OutputMessageContent),
  status: OutputMessageStatus,
  phase: optional(Phase),
});
export interface OutputMessage extends ValueOf<typeof OutputMessage> {}

/** What a model said aloud, with its text. */
export const OutputAudioItem = object({
  type: literal("output_audio"),
  data: string,
  transcript: string,
  id: string,
  status: OutputAudioItemStatus,
});
export interface OutputAudioItem extends ValueOf<typeof OutputAudioItem> {}

/** One part of the summary of a model's thoughts. */
export const SummaryText = object({
  type: literal("summary_text"),
  text: string,
});
export interface SummaryText extends ValueOf<typeof SummaryText> {}

/** One part of a model's thoughts. */
export const ReasoningText = object({
  type: literal("reasoning_text"),
  text: string,
});
export interface ReasoningText extends ValueOf<typeof ReasoningText> {}

/** What a model thought: in short, in full or encrypted. */
export const Reasoning = object({
  type: literal("reasoning"),
  id: string,
  summary: list(SummaryText),
  content: optional(list(ReasoningText)),
  encrypted_content: optional(nullable(string)),
  status: optional(nullable(Status)),
});
export interface Reasoning extends ValueOf<typeof Reasoning> {}

/** Stands for the part of a conversation that was shortened. */
export const ResponseCompactionItem = object({
  type: literal("compaction"),
  id: string,
  content: string,
  encrypted_content: optional(string),
  created_by: optional(string),
});
export interface ResponseCompactionItem extends ValueOf<typeof ResponseCompactionItem> {}
