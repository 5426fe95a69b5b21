import type { Method } from "../protocol/method.ts";

export interface Transcription {
  /** "" when nothing was said. */
  text: string;
  language?: string;
  confidence?: number;
}

export interface SpeechMethods {
  /** `mime` is the recording's type, with or without its codec. */
  "speech/transcribe": Method<{ audioBase64: string; mime: string }, Transcription>;
}
