import { integer, list, literal, object, optional, string, tagged, type ValueOf } from "../../lib/schema.ts";
import { LogProbToken } from "./conversations.ts";
import { Item } from "./items.ts";
import { OutputText, Refusal } from "./message-inputs.ts";
import { ReasoningText, SummaryText } from "./output-messages.ts";

/** The text part that an event is about, and the event's number in its stream. */
const textPart = {
  sequence_number: integer,
  item_id: string,
  output_index: integer,
  content_index: integer,
};

/** The part of a reasoning summary that an event is about, and the event's number in its stream. */
const summaryPart = {
  sequence_number: integer,
  item_id: string,
  output_index: integer,
  summary_index: integer,
};

/** An item of the output begins. */
export const ResponseOutputItemAddedEvent = object({
  type: literal("response.output_item.added"),
  sequence_number: integer,
  output_index: integer,
  item: Item,
});
export interface ResponseOutputItemAddedEvent extends ValueOf<typeof ResponseOutputItemAddedEvent> {}

/** An item of the output is complete. */
export const ResponseOutputItemDoneEvent = object({
  type: literal("response.output_item.done"),
  sequence_number: integer,
  output_index: integer,
  item: Item,
});
export interface ResponseOutputItemDoneEvent extends ValueOf<typeof ResponseOutputItemDoneEvent> {}

/** One part of an item's content; a part of another kind arrives as unknown. */
export const Part = tagged("type", OutputText, Refusal, ReasoningText);
export type Part = ValueOf<typeof Part>;

/** A part of an item's content begins. */
export const ResponseContentPartAddedEvent = object({
  type: literal("response.content_part.added"),
  ...textPart,
  part: Part,
});
export interface ResponseContentPartAddedEvent extends ValueOf<typeof ResponseContentPartAddedEvent> {}

/** A part of an item's content is complete. */
export const ResponseContentPartDoneEvent = object({
  type: literal("response.content_part.done"),
  ...textPart,
  part: Part,
});
export interface ResponseContentPartDoneEvent extends ValueOf<typeof ResponseContentPartDoneEvent> {}

/** The next piece of the answer's text. */
export const ResponseOutputTextDeltaEvent = object({
  type: literal("response.output_text.delta"),
  ...textPart,
  delta: string,
  logprobs: optional(list(LogProbToken)),
});
export interface ResponseOutputTextDeltaEvent extends ValueOf<typeof ResponseOutputTextDeltaEvent> {}

/** The whole text of a part of the answer. */
export const ResponseOutputTextDoneEvent = object({
  type: literal("response.output_text.done"),
  ...textPart,
  text: string,
  logprobs: optional(list(LogProbToken)),
});
export interface ResponseOutputTextDoneEvent extends ValueOf<typeof ResponseOutputTextDoneEvent> {}

/** The next piece of a refusal. */
export const ResponseRefusalDeltaEvent = object({
  type: literal("response.refusal.delta"),
  ...textPart,
  delta: string,
});
export interface ResponseRefusalDeltaEvent extends ValueOf<typeof ResponseRefusalDeltaEvent> {}

/** The whole text of a refusal. */
export const ResponseRefusalDoneEvent = object({
  type: literal("response.refusal.done"),
  ...textPart,
  refusal: string,
});
export interface ResponseRefusalDoneEvent extends ValueOf<typeof ResponseRefusalDoneEvent> {}

/** A part of a reasoning summary begins. */
export const ResponseReasoningSummaryPartAddedEvent = object({
  type: literal("response.reasoning_summary_part.added"),
  ...summaryPart,
  part: SummaryText,
});
export interface ResponseReasoningSummaryPartAddedEvent
  extends ValueOf<typeof ResponseReasoningSummaryPartAddedEvent> {}

/** A part of a reasoning summary is complete. */
export const ResponseReasoningSummaryPartDoneEvent = object({
  type: literal("response.reasoning_summary_part.done"),
  ...summaryPart,
  part: SummaryText,
});
export interface ResponseReasoningSummaryPartDoneEvent
  extends ValueOf<typeof ResponseReasoningSummaryPartDoneEvent> {}

/** The next piece of a reasoning summary. */
export const ResponseReasoningSummaryTextDeltaEvent = object({
  type: literal("response.reasoning_summary_text.delta"),
  ...summaryPart,
  delta: string,
});
export interface ResponseReasoningSummaryTextDeltaEvent
  extends ValueOf<typeof ResponseReasoningSummaryTextDeltaEvent> {}

/** The whole text of a part of a reasoning summary. */
export const ResponseReasoningSummaryTextDoneEvent = object({
  type: literal("response.reasoning_summary_text.done"),
  ...summaryPart,
  text: string,
});
export interface ResponseReasoningSummaryTextDoneEvent
  extends ValueOf<typeof ResponseReasoningSummaryTextDoneEvent> {}

/** The next piece of the reasoning itself. */
export const ResponseReasoningTextDeltaEvent = object({
  type: literal("response.reasoning_text.delta"),
  ...textPart,
  delta: string,
});
export interface ResponseReasoningTextDeltaEvent extends ValueOf<typeof ResponseReasoningTextDeltaEvent> {}

/** The whole text of a part of the reasoning. */
export const ResponseReasoningTextDoneEvent = object({
  type: literal("response.reasoning_text.done"),
  ...textPart,
  text: string,
});
export interface ResponseReasoningTextDoneEvent extends ValueOf<typeof ResponseReasoningTextDoneEvent> {}

/** A remark on a stretch of the answer's text. */
export const Annotation = object({
  type: string,
  text: string,
  start: integer,
  end: integer,
});
export interface Annotation extends ValueOf<typeof Annotation> {}

/** The answer's text gets an annotation. */
export const ResponseOutputTextAnnotationAddedEvent = object({
  type: literal("response.output_text.annotation.added"),
  ...textPart,
  annotation_index: integer,
  annotation: Annotation,
});
export interface ResponseOutputTextAnnotationAddedEvent
  extends ValueOf<typeof ResponseOutputTextAnnotationAddedEvent> {}

/** Further names of the forms above, one for each model that uses them. */
export { Part as ResponseContentPartDoneEventPart };
