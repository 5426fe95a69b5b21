/*
 * Describes the GET call that fetches the sound behind a transcription record, handed over as a
 * stream of plain bytes and not as a parsed object.
 */
import { stream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";

/**
 * stt_id names the record and matches the path placeholder; the media type is fixed, so the
 * request has no field for it.
 */
export const GetSpeechToTextHistoryContentRequest = object({
  stt_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetSpeechToTextHistoryContentRequest
  extends InputOf<typeof GetSpeechToTextHistoryContentRequest> {}

/** The audio of a stored transcription. */
export const llmSpeechGetTranscriptionHistoryContent = endpoint({
  id: "getSpeechToTextHistoryContent",
  at: "GET /api/v1/llm/speech/transcriptions/history/{stt_id}/content",
  request: GetSpeechToTextHistoryContentRequest,
  accept: "application/octet-stream",
  answers: stream("application/octet-stream"),
});
