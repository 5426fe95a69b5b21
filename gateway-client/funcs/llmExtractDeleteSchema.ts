/*
 * Describes a DELETE for one schema, named by its id, whose answer still has a body to read.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * `schema_id` must match the placeholder in the path. Success is declared as 200 with a
 * `SchemaDeleteResponse`, not as an empty answer.
 */
export const DeleteExtractSchemaRequest = object({
  schema_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteExtractSchemaRequest extends InputOf<typeof DeleteExtractSchemaRequest> {}

/** Deletes a stored schema. */
export const llmExtractDeleteSchema = endpoint({
  id: "deleteExtractSchema",
  at: "DELETE /api/v1/llm/extract/schema/{schema_id}",
  request: DeleteExtractSchemaRequest,
  answers: answer(200, components.SchemaDeleteResponse),
});
