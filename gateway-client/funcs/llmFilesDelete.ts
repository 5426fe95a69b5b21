import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeleteFileRequest = object({
  file_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteFileRequest extends InputOf<typeof DeleteFileRequest> {}

/** Deletes a file. */
export const llmFilesDelete = endpoint({
  id: "deleteFile",
  at: "DELETE /api/v1/llm/files/{file_id}",
  request: DeleteFileRequest,
  answers: answer(200, components.FileDeletionStatus),
});
