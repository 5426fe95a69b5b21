/*
 * Describes a POST that uploads a document as a form and names the schema by its id, with the same
 * answer type as an extraction that brings its own schema.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { upload } from "../lib/files.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Unlike the form for a direct extraction, this one has no `schema` and no `metadata` field.
 */
export const ExtractWithSchemaRequestBody = object({
  file: upload,
  model: string,
  prompt: optional(string),
});
export interface ExtractWithSchemaRequestBody extends InputOf<typeof ExtractWithSchemaRequestBody> {}

/**
 * `schema_id` stays outside `RequestBody` because it belongs to the path and not to the form.
 */
export const ExtractWithSchemaRequest = object({
  schema_id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: ExtractWithSchemaRequestBody,
});
export interface ExtractWithSchemaRequest extends InputOf<typeof ExtractWithSchemaRequest> {}

/** Takes data out of a document, by a stored schema. */
export const llmExtractExtractWithSchema = endpoint({
  id: "extractWithSchema",
  at: "POST /api/v1/llm/extract/schema/{schema_id}",
  request: ExtractWithSchemaRequest,
  sends: "form",
  answers: answer(200, components.ExtractionResponse),
});
