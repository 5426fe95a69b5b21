/*
 * Describes the DELETE call for one transcription in the speech history, from the request schema
 * to the deletion status parsed out of a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * stt_id fills the placeholder of the same name in the path, so the two must be renamed together.
 */
export const DeleteSpeechToTextHistoryRequest = object({
  stt_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteSpeechToTextHistoryRequest extends InputOf<typeof DeleteSpeechToTextHistoryRequest> {}

/** Deletes a stored transcription. */
export const llmSpeechDeleteTranscriptionHistory = endpoint({
  id: "deleteSpeechToTextHistory",
  at: "DELETE /api/v1/llm/speech/transcriptions/history/{stt_id}",
  request: DeleteSpeechToTextHistoryRequest,
  answers: answer(200, components.SpeechHistoryDeletionStatus),
});
