/*
 * Describes a GET that fetches a schema by its id and reads it from a 200 answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The id is required and fills `{schema_id}`, the same placeholder that the update and delete
 * calls use.
 */
export const GetExtractSchemaRequest = object({
  schema_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetExtractSchemaRequest extends InputOf<typeof GetExtractSchemaRequest> {}

/** One stored schema. */
export const llmExtractGetSchema = endpoint({
  id: "getExtractSchema",
  at: "GET /api/v1/llm/extract/schema/{schema_id}",
  request: GetExtractSchemaRequest,
  answers: answer(200, components.SchemaGetResponse),
});
