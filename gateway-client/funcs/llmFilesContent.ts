/*
 * Describes a GET that streams a file's bytes and can ask for them in many content types. One
 * table of types feeds everything: its values become a list, the list gives each type a weight for
 * the Accept header, and the same list tells the answer which types to expect. Four error statuses
 * have a body schema of their own, so each failure can be read in its own shape.
 */
import { stream } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `file_id` fills the placeholder in the path and is required.
 */
export const GetFileContentRequest = object({
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetFileContentRequest extends InputOf<typeof GetFileContentRequest> {}

/** The content types in which a file can come, for `acceptHeaderOverride`. */
export const ContentAcceptEnum = {
  applicationJson: "application/json",
  textCsv: "text/csv",
  textPlain: "text/plain",
  applicationJavascript: "application/javascript",
  applicationJsonl: "application/jsonl",
  applicationMsword: "application/msword",
  applicationPdf: "application/pdf",
  applicationRtf: "application/rtf",
  applicationVndMsExcel: "application/vnd.ms-excel",
  applicationVndMsPowerpoint: "application/vnd.ms-powerpoint",
  applicationVndOpenxmlformatsOfficedocumentPresentationmlPresentation:
    "application/vnd.openxmlformats-officedocument.presentationml.presentation",
  applicationVndOpenxmlformatsOfficedocumentSpreadsheetmlSheet:
    "application/vnd.openxmlformats-officedocument.spreadsheetml.sheet",
  applicationVndOpenxmlformatsOfficedocumentWordprocessingmlDocument:
    "application/vnd.openxmlformats-officedocument.wordprocessingml.document",
  applicationXNdjson: "application/x-ndjson",
  applicationXml: "application/xml",
  imageGif: "image/gif",
  imageJpeg: "image/jpeg",
  imageJpg: "image/jpg",
  imagePng: "image/png",
  imageSvgPlusXml: "image/svg+xml",
  imageTiff: "image/tiff",
  imageWebp: "image/webp",
  textCss: "text/css",
  textHtml: "text/html",
  textJavascript: "text/javascript",
  textMarkdown: "text/markdown",
  textXPython: "text/x-python",
  textXml: "text/xml",
} as const;

/**
 * `Object.values` keeps the order in which the table is written, and that order sets the weights.
 * Moving an entry therefore changes which type is preferred, and adding one shifts the weights of
 * the others.
 */
const CONTENT_TYPES = Object.values(ContentAcceptEnum);

/** Every type is wanted a little less than the one before it, the last one not at all. */
function weight(index: number): string {
  // Comes before the test for the last entry, so a list of a single type would still get "1" and
  // not "0".
  if (index === 0) return "1";
  // With the 28 types above, index 1 gives 1 - 1/28, or "0.96", index 14 gives "0.50" and index 26
  // gives "0.07". Index 27 is the last and gives "0", where the formula would yield "0.04". One
  // step is about 0.036, so two decimals still keep neighbours apart.
  return index === CONTENT_TYPES.length - 1 ? "0" : (1 - index / CONTENT_TYPES.length).toFixed(2);
}

/** The stored content of a file, as it arrives. */
export const llmFilesContent = endpoint({
  id: "getFileContent",
  at: "GET /api/v1/llm/files/{file_id}/content",
  request: GetFileContentRequest,
  accept: CONTENT_TYPES.map((type, index) => `${type};q=${weight(index)}`).join(", "),
  acceptOverride: true,
  answers: stream(...CONTENT_TYPES),
  errors: {
    400: errors.GetFileContentResponseBody,
    401: errors.GetFileContentLlmFilesResponseBody,
    404: errors.GetFileContentLlmFilesResponseResponseBody,
    500: errors.GetFileContentLlmFilesResponse500ResponseBody,
  },
});
