import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { upload } from "../lib/files.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Purpose } from "../models/operations/files.ts";

export const UploadFileRequestBody = object({
  file: upload,
  purpose: Purpose,
});
export interface UploadFileRequestBody extends InputOf<typeof UploadFileRequestBody> {}

export const UploadFileRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: UploadFileRequestBody,
});
export interface UploadFileRequest extends InputOf<typeof UploadFileRequest> {}

/** Uploads a file for a purpose. */
export const llmFilesUpload = endpoint({
  id: "uploadFile",
  at: "POST /api/v1/llm/files",
  request: UploadFileRequest,
  sends: "form",
  answers: answer(200, components.FileT),
});
