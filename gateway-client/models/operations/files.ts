/*
 * Gathers the schemas for uploads, for the purpose of a file and for bodies that come back as byte
 * streams. Uploads and bare streams are the shared `file` and `byteStream` under operation names,
 * so their behaviour is set in the library and not here.
 */
import { headers } from "../../lib/answers.ts";
import { byteStream, file } from "../../lib/files.ts";
import { enumeration, object, type ValueOf } from "../../lib/schema.ts";

export {
  file as CreateSkillVersionFiles,
  file as ExtractFile,
  file as ExtractWithSchemaFile,
  file as FileT,
  file as Files,
  file as TranscribeFile,
};

export const Purpose = enumeration({
  Assistants: "assistants",
  Batch: "batch",
  FineTune: "fine-tune",
  Vision: "vision",
  UserData: "user_data",
  Evals: "evals",
});
export type Purpose = ValueOf<typeof Purpose>;
export { Purpose as QueryParamPurpose };

/** A body that is handed on as it arrives, with the headers of its answer. */
export const StreamWithHeaders = object({
  Headers: headers,
  Result: byteStream,
});
export interface StreamWithHeaders extends ValueOf<typeof StreamWithHeaders> {}
/**
 * Some operations answer with the bare stream and others with the pair of headers and stream. A
 * caller of the second kind must take the body out of the pair first, so moving a name between the
 * two groups changes what callers receive.
 */
export {
  byteStream as GetFileContentResponse,
  byteStream as GetTextToSpeechHistoryContentResponse,
  byteStream as TextToSpeechStreamingResponseResult,
  StreamWithHeaders as ExportCompletionFeedbackResponse,
  StreamWithHeaders as ExportResponseFeedbackResponse,
  StreamWithHeaders as TextToSpeechResponse,
  StreamWithHeaders as TextToSpeechStreamingResponse,
};
