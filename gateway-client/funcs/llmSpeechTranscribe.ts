/*
 * Describes the POST call that uploads audio as a form and reads the transcription from a 200
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { upload } from "../lib/files.ts";
import { boolean, type InputOf, number, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Holds the file apart from the options, which live one level up in TranscribeRequest.
 */
export const TranscribeRequestBody = object({
  file: upload,
});
export interface TranscribeRequestBody extends InputOf<typeof TranscribeRequestBody> {}

/**
 * Given just a RequestBody, model becomes "auto", and include_speaker_data and store become false;
 * language, prompt and temperature have no default and stay absent.
 */
export const TranscribeRequest = object({
  model: withDefault(string, "auto"),
  language: optional(string),
  include_speaker_data: withDefault(boolean, false),
  prompt: optional(string),
  temperature: optional(number),
  store: withDefault(boolean, false),
  "X-On-Behalf-Of": optional(string),
  RequestBody: TranscribeRequestBody,
});
export interface TranscribeRequest extends InputOf<typeof TranscribeRequest> {}

/** Writes down what an audio file says. */
export const llmSpeechTranscribe = endpoint({
  id: "transcribe",
  at: "POST /api/v1/llm/speech/transcriptions",
  request: TranscribeRequest,
  sends: "form",
  answers: answer(200, components.TranscriptionResponse),
});
