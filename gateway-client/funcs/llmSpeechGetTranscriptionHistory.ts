/*
 * Describes the GET call that fetches one transcription record by its id and reads a 200 answer as
 * a history object.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The quoted key has hyphens, so callers must quote it too; stt_id has to match the placeholder in
 * the path.
 */
export const GetSpeechToTextHistoryRequest = object({
  stt_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSpeechToTextHistoryRequest extends InputOf<typeof GetSpeechToTextHistoryRequest> {}

/** One stored transcription. */
export const llmSpeechGetTranscriptionHistory = endpoint({
  id: "getSpeechToTextHistory",
  at: "GET /api/v1/llm/speech/transcriptions/history/{stt_id}",
  request: GetSpeechToTextHistoryRequest,
  answers: answer(200, components.SpeechToTextHistoryObject),
});
