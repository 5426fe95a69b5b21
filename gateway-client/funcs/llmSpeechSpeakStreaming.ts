/*
 * Describes the POST call that streams speech as it is produced, together with the response
 * headers. By default it asks for MPEG and excludes WAV with q=0; WAV stays among the answers
 * because the accept header can be overridden.
 */
import { streamWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { StreamWithHeaders } from "../models/operations/files.ts";

/**
 * The speech settings go under the nested key, while the desired audio type is not part of this
 * schema.
 */
export const TextToSpeechStreamingRequest = object({
  "X-On-Behalf-Of": optional(string),
  TextToSpeechStreamingRequest: components.TextToSpeechStreamingRequest,
});
export interface TextToSpeechStreamingRequest extends InputOf<typeof TextToSpeechStreamingRequest> {}

/** What `acceptHeaderOverride` can ask for. */
export const SpeakStreamingAcceptEnum = { audioMpeg: "audio/mpeg", audioWav: "audio/wav" } as const;

/** Speaks a text; the audio comes while it is made. */
export const llmSpeechSpeakStreaming = endpoint({
  id: "textToSpeechStreaming",
  at: "POST /api/v1/llm/speech/tts/stream",
  request: TextToSpeechStreamingRequest,
  accept: "audio/mpeg;q=1, audio/wav;q=0",
  acceptOverride: true,
  answers: streamWithHeaders(StreamWithHeaders, "audio/mpeg", "audio/wav"),
});
