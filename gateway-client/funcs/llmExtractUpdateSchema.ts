/*
 * Describes a PUT that sends new values for a stored schema, named by its id, and reads the result
 * from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, json, map, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Every field is optional, so even an empty body passes this schema. Here `schema` and `metadata`
 * are maps of JSON values, not strings as in the upload form for an extraction.
 */
export const UpdateExtractSchemaRequestBody = object({
  name: optional(string),
  description: optional(string),
  schema: optional(map(json)),
  metadata: optional(map(json)),
});
export interface UpdateExtractSchemaRequestBody extends InputOf<typeof UpdateExtractSchemaRequestBody> {}

export const UpdateExtractSchemaRequest = object({
  schema_id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: UpdateExtractSchemaRequestBody,
});
export interface UpdateExtractSchemaRequest extends InputOf<typeof UpdateExtractSchemaRequest> {}

/** Changes a stored schema. */
export const llmExtractUpdateSchema = endpoint({
  id: "updateExtractSchema",
  at: "PUT /api/v1/llm/extract/schema/{schema_id}",
  request: UpdateExtractSchemaRequest,
  answers: answer(200, components.SchemaUpdateResponse),
});
