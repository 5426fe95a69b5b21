/*
 * Describes the GET call that lists text-to-speech records page by page; a 200 answer is read as a
 * history list.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * limit and order may be omitted and fall back to 20 and "desc", so an empty input is valid and
 * asks for a first page.
 */
export const ListTextToSpeechHistoryRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  model: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListTextToSpeechHistoryRequest extends InputOf<typeof ListTextToSpeechHistoryRequest> {}

/** One page of the stored speeches. */
export const llmSpeechListTtsHistory = endpoint({
  id: "listTextToSpeechHistory",
  at: "GET /api/v1/llm/speech/tts/history",
  request: ListTextToSpeechHistoryRequest,
  answers: answer(200, components.TextToSpeechHistoryList),
});
