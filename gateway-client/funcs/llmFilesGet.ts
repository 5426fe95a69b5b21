import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const GetFileRequest = object({
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetFileRequest extends InputOf<typeof GetFileRequest> {}

/** One file's record. */
export const llmFilesGet = endpoint({
  id: "getFile",
  at: "GET /api/v1/llm/files/{file_id}",
  request: GetFileRequest,
  answers: answer(200, components.FileT),
});
