/*
 * Describes the DELETE call for one item of the text-to-speech history; a 200 answer is read as
 * the deletion status that the transcription history uses too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * tts_id must match the placeholder in the path; the other field may be left out.
 */
export const DeleteTextToSpeechHistoryRequest = object({
  tts_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteTextToSpeechHistoryRequest extends InputOf<typeof DeleteTextToSpeechHistoryRequest> {}

/** Deletes a stored speech. */
export const llmSpeechDeleteTtsHistory = endpoint({
  id: "deleteTextToSpeechHistory",
  at: "DELETE /api/v1/llm/speech/tts/history/{tts_id}",
  request: DeleteTextToSpeechHistoryRequest,
  answers: answer(200, components.SpeechHistoryDeletionStatus),
});
