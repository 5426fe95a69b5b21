import { llmFilesContent } from "../funcs/llmFilesContent.ts";
import { llmFilesDelete } from "../funcs/llmFilesDelete.ts";
import { llmFilesGet } from "../funcs/llmFilesGet.ts";
import { llmFilesList } from "../funcs/llmFilesList.ts";
import { llmFilesUpload } from "../funcs/llmFilesUpload.ts";
import { group } from "../lib/group.ts";

/** Uploaded files. */
export class Files extends group({
  content: llmFilesContent,
  upload: llmFilesUpload,
  list: llmFilesList,
  get: llmFilesGet,
  delete: llmFilesDelete,
}) {}
