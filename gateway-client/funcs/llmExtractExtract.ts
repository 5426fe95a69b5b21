/*
 * Describes a POST that uploads a document with a model name and a schema as a form, and reads the
 * extraction from the answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { upload } from "../lib/files.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * `schema` and `metadata` are strings because they travel as form fields, so a caller who holds an
 * object must turn it into text first.
 */
export const ExtractRequestBody = object({
  file: upload,
  model: string,
  schema: string,
  metadata: optional(string),
  prompt: optional(string),
});
export interface ExtractRequestBody extends InputOf<typeof ExtractRequestBody> {}

export const ExtractRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: ExtractRequestBody,
});
export interface ExtractRequest extends InputOf<typeof ExtractRequest> {}

/** Takes data out of a document, by a schema that comes with it. */
export const llmExtractExtract = endpoint({
  id: "extract",
  at: "POST /api/v1/llm/extract",
  request: ExtractRequest,
  sends: "form",
  answers: answer(200, components.ExtractionResponse),
});
