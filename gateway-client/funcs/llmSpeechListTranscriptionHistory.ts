/*
 * Describes the GET call that lists transcription records page by page, with the request schema
 * supplying the page size and order when the caller gives none.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * An input of just a model is treated as limit 20 and order "desc"; after and model have no
 * default and stay absent.
 */
export const ListSpeechToTextHistoryRequest = object({
  after: optional(string),
  limit: withDefault(integer, 20),
  order: withDefault(SortOrder, "desc"),
  model: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListSpeechToTextHistoryRequest extends InputOf<typeof ListSpeechToTextHistoryRequest> {}

/** One page of the stored transcriptions. */
export const llmSpeechListTranscriptionHistory = endpoint({
  id: "listSpeechToTextHistory",
  at: "GET /api/v1/llm/speech/transcriptions/history",
  request: ListSpeechToTextHistoryRequest,
  answers: answer(200, components.SpeechToTextHistoryList),
});
