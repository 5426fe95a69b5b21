/*
 * Describes the GET call that fetches one text-to-speech record by its id; a 200 answer is read as
 * a history object.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * tts_id is required because the path is built around it; its name must stay equal to the
 * placeholder there.
 */
export const GetTextToSpeechHistoryRequest = object({
  tts_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetTextToSpeechHistoryRequest extends InputOf<typeof GetTextToSpeechHistoryRequest> {}

/** One stored speech. */
export const llmSpeechGetTtsHistory = endpoint({
  id: "getTextToSpeechHistory",
  at: "GET /api/v1/llm/speech/tts/history/{tts_id}",
  request: GetTextToSpeechHistoryRequest,
  answers: answer(200, components.TextToSpeechHistoryObject),
});
