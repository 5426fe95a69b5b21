import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The language of a spoken text. */
export const Language = enumeration({
  Auto: "auto",
  En: "en",
  Zh: "zh",
  Hi: "hi",
  Es: "es",
  Ar: "ar",
  Bn: "bn",
  Pt: "pt",
  Ru: "ru",
  Ja: "ja",
  Pa: "pa",
  De: "de",
  Ko: "ko",
  Fr: "fr",
  Tr: "tr",
  It: "it",
  Th: "th",
  Pl: "pl",
  Nl: "nl",
  Id: "id",
  Vi: "vi",
  Ur: "ur",
});
export type Language = ValueOf<typeof Language>;

/** Asks for a text to be spoken. */
export const TextToSpeechRequest = object({
  text: string,
  language: withDefault(Language, "auto"),
  model: withDefault(string, "auto"),
  store: withDefault(boolean, false),
});
export interface TextToSpeechRequest extends InputOf<typeof TextToSpeechRequest> {}

/** How streamed speech is encoded; "pcm" comes as a WAV file. */
export const Format = enumeration({ Mp3: "mp3", Pcm: "pcm" });
export type Format = ValueOf<typeof Format>;

/** Asks for a text to be spoken, and sent while it is being spoken. */
export const TextToSpeechStreamingRequest = object({
  text: string,
  language: withDefault(Language, "auto"),
  model: withDefault(string, "auto"),
  store: withDefault(boolean, false),
  format: withDefault(Format, "mp3"),
});
export interface TextToSpeechStreamingRequest extends InputOf<typeof TextToSpeechStreamingRequest> {}

/** One stretch of the transcript spoken by one speaker. */
export const SpeakerSegment = object({
  speaker: string,
  text: string,
  confidence: optional(number),
  offset_ms: optional(integer),
  duration_ms: optional(integer),
});
export interface SpeakerSegment extends ValueOf<typeof SpeakerSegment> {}

/** What was said in a recording. */
export const TranscriptionResponse = object({
  text: string,
  language: optional(string),
  confidence: optional(number),
  speakers: optional(list(SpeakerSegment)),
});
export interface TranscriptionResponse extends ValueOf<typeof TranscriptionResponse> {}

/** A stored transcription. */
export const SpeechToTextHistoryObject = object({
  id: string,
  object: literal("speech.transcription"),
  text: string,
  language: nullable(string),
  confidence: nullable(number),
  model: string,
  provider_id: nullable(string),
  filename: nullable(string),
  audio_bytes: integer,
  audio_mime_type: nullable(string),
  speakers: nullable(list(SpeakerSegment)),
  streaming: boolean,
  metadata: map(json),
  created_at: integer,
});
export interface SpeechToTextHistoryObject extends ValueOf<typeof SpeechToTextHistoryObject> {}

/** A text that was spoken, as the gateway keeps it. */
export const TextToSpeechHistoryObject = object({
  id: string,
  object: literal("speech.tts"),
  text: string,
  language: string,
  detected_language: nullable(string),
  model: string,
  provider_id: nullable(string),
  format: string,
  audio_bytes: integer,
  characters: integer,
  streaming: boolean,
  metadata: map(json),
  created_at: integer,
});
export interface TextToSpeechHistoryObject extends ValueOf<typeof TextToSpeechHistoryObject> {}

/** Confirms that a stored transcription or speech was deleted. */
export const SpeechHistoryDeletionStatus = object({
  id: string,
  object: string,
  deleted: literal(true),
});
export interface SpeechHistoryDeletionStatus extends ValueOf<typeof SpeechHistoryDeletionStatus> {}

/** One page of stored transcriptions. */
export const SpeechToTextHistoryList = object({
  object: literal("list"),
  data: list(SpeechToTextHistoryObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface SpeechToTextHistoryList extends ValueOf<typeof SpeechToTextHistoryList> {}

/** One page of stored speech. */
export const TextToSpeechHistoryList = object({
  object: literal("list"),
  data: list(TextToSpeechHistoryObject),
  first_id: optional(string),
  last_id: optional(string),
  has_more: boolean,
});
export interface TextToSpeechHistoryList extends ValueOf<typeof TextToSpeechHistoryList> {}

/** Further names of the forms above, one for each model that uses them. */
export { Language as TextToSpeechStreamingRequestLanguage };
