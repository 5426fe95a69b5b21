/*
 * Describes the POST call that turns text into WAV audio. The result is a stream paired with the
 * response headers, which is why it is built with StreamWithHeaders and not a bare stream.
 */
import { streamWithHeaders } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { StreamWithHeaders } from "../models/operations/files.ts";

/**
 * The payload is nested under TextToSpeechRequest, a key that shares its name with this schema.
 */
export const TextToSpeechRequest = object({
  "X-On-Behalf-Of": optional(string),
  TextToSpeechRequest: components.TextToSpeechRequest,
});
export interface TextToSpeechRequest extends InputOf<typeof TextToSpeechRequest> {}

/** Speaks a text; the audio comes when it is complete. */
export const llmSpeechSpeak = endpoint({
  id: "textToSpeech",
  at: "POST /api/v1/llm/speech/tts",
  request: TextToSpeechRequest,
  accept: "audio/wav",
  answers: streamWithHeaders(StreamWithHeaders, "audio/wav"),
});
