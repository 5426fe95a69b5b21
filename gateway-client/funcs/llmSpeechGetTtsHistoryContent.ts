/*
 * Describes the GET call that streams a stored speech. The default accept value asks for MPEG and
 * rules WAV out with q=0, yet both types are listed as answers, because a caller may override the
 * header and ask for WAV.
 */
import { stream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";

/**
 * tts_id must keep the name of the path placeholder.
 */
export const GetTextToSpeechHistoryContentRequest = object({
  tts_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetTextToSpeechHistoryContentRequest
  extends InputOf<typeof GetTextToSpeechHistoryContentRequest> {}

/** What `acceptHeaderOverride` can ask for. */
export const GetTtsHistoryContentAcceptEnum = { audioMpeg: "audio/mpeg", audioWav: "audio/wav" } as const;

/** The audio of a stored speech. */
export const llmSpeechGetTtsHistoryContent = endpoint({
  id: "getTextToSpeechHistoryContent",
  at: "GET /api/v1/llm/speech/tts/history/{tts_id}/content",
  request: GetTextToSpeechHistoryContentRequest,
  accept: "audio/mpeg;q=1, audio/wav;q=0",
  acceptOverride: true,
  answers: stream("audio/wav", "audio/mpeg"),
});
