import {
  enumeration,
  integer,
  list,
  literal,
  number,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { Status } from "./computer-use.ts";

/** How the sound of a message is encoded. */
export const InputAudioFormat = enumeration({ Mp3: "mp3", Wav: "wav" });
export type InputAudioFormat = ValueOf<typeof InputAudioFormat>;

/** How closely a model looks at a picture. */
export const Detail = enumeration({ High: "high", Low: "low", Auto: "auto", Original: "original" });
export type Detail = ValueOf<typeof Detail>;

/** Who speaks in a message. */
export const InputMessageRole = enumeration({
  User: "user",
  Assistant: "assistant",
  System: "system",
  Developer: "developer",
});
export type InputMessageRole = ValueOf<typeof InputMessageRole>;

/** A text in a message. */
export const InputText = object({
  type: literal("input_text"),
  text: string,
});
export interface InputText extends ValueOf<typeof InputText> {}

/** Sound, encoded as text. */
export const InputAudioInputAudio = object({
  data: string,
  format: InputAudioFormat,
});
export interface InputAudioInputAudio extends ValueOf<typeof InputAudioInputAudio> {}

/** Sound in a message. */
export const InputAudio = object({
  type: literal("input_audio"),
  input_audio: InputAudioInputAudio,
});
export interface InputAudio extends ValueOf<typeof InputAudio> {}

/** A picture in a message, as a stored file or an address. */
export const InputImage = object({
  type: literal("input_image"),
  detail: withDefault(Detail, "auto"),
  file_id: optional(string),
  image_url: optional(string),
});
export interface InputImage extends ValueOf<typeof InputImage> {}

/** A file in a message: its content, a stored file or an address. */
export const InputFile = object({
  type: literal("input_file"),
  file_data: optional(string),
  file_id: optional(string),
  file_url: optional(string),
  filename: optional(string),
});
export interface InputFile extends ValueOf<typeof InputFile> {}

/** A text draws on a stored file. */
export const FileCitation = object({
  type: literal("file_citation"),
  file_id: string,
  filename: string,
  index: integer,
});
export interface FileCitation extends ValueOf<typeof FileCitation> {}

/** A stretch of a text draws on a page. */
export const URLCitation = object({
  type: literal("url_citation"),
  end_index: integer,
  start_index: integer,
  title: string,
  url: string,
});
export interface URLCitation extends ValueOf<typeof URLCitation> {}

/** A stretch of a text draws on a file in a container. */
export const ContainerFileCitation = object({
  type: literal("container_file_citation"),
  container_id: string,
  end_index: integer,
  file_id: string,
  filename: string,
  start_index: integer,
});
export interface ContainerFileCitation extends ValueOf<typeof ContainerFileCitation> {}

/** A text refers to a file by its id. */
export const FilePath = object({
  type: literal("file_path"),
  file_id: string,
  index: integer,
});
export interface FilePath extends ValueOf<typeof FilePath> {}

/** What a text written by a model refers to. */
export const Annotations = tagged("type", FileCitation, URLCitation, ContainerFileCitation, FilePath);
export type Annotations = ValueOf<typeof Annotations>;

/** A token that a model might have written instead, and how likely that was. */
export const TopLogProb = object({
  token: string,
  logprob: number,
  bytes: list(number),
});
export interface TopLogProb extends ValueOf<typeof TopLogProb> {}

/** A token that a model wrote, how likely it was, and what else it might have been. */
export const LogProb = object({
  token: string,
  logprob: number,
  bytes: list(number),
  top_logprobs: list(TopLogProb),
});
export interface LogProb extends ValueOf<typeof LogProb> {}

/** A text that a model wrote. */
export const OutputText = object({
  type: literal("output_text"),
  text: string,
  annotations: optional(list(Annotations)),
  logprobs: optional(list(LogProb)),
});
export interface OutputText extends ValueOf<typeof OutputText> {}

/** Why a model would not answer. */
export const Refusal = object({
  type: literal("refusal"),
  refusal: string,
});
export interface Refusal extends ValueOf<typeof Refusal> {}

/** One part of a message. What a model said earlier can be part of the input again. */
export const InputMessageContent = union(
  InputText,
  InputAudio,
  OutputText,
  Refusal,
  InputImage,
  InputFile,
  string,
);
export type InputMessageContent = ValueOf<typeof InputMessageContent>;

/** What a message says: a text, or parts. */
export const InputMessageContent1 = union(string, list(InputMessageContent));
export type InputMessageContent1 = ValueOf<typeof InputMessageContent1>;

/** A message for a model. */
export const InputMessage = object({
  type: optional(literal("message")),
  role: InputMessageRole,
  content: InputMessageContent1,
  status: optional(Status),
  id: optional(string),
});
export interface InputMessage extends ValueOf<typeof InputMessage> {}

/** Stands for an item that the gateway has already. */
export const ItemReference = object({
  type: withDefault(literal("item_reference"), "item_reference"),
  id: string,
});
export interface ItemReference extends ValueOf<typeof ItemReference> {}
