import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, object, optional, string, withDefault } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { Purpose } from "../models/operations/files.ts";
import { SortOrder } from "../models/operations/sorting.ts";

export const ListFilesRequest = object({
  after: optional(string),
  limit: withDefault(integer, 10000),
  order: withDefault(SortOrder, "desc"),
  purpose: optional(Purpose),
  "X-On-Behalf-Of": optional(string),
});
export interface ListFilesRequest extends InputOf<typeof ListFilesRequest> {}

/** One page of the stored files. */
export const llmFilesList = endpoint({
  id: "listFiles",
  at: "GET /api/v1/llm/files",
  request: ListFilesRequest,
  answers: answer(200, components.FileList),
});
