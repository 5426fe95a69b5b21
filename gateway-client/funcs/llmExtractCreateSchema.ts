/*
 * Describes a POST that sends an extraction schema and reads the result of storing it from a 200
 * answer.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The schema to store is nested under `ExtractionSchema` and is required, so its fields do not mix
 * with the on-behalf value.
 */
export const CreateExtractSchemaRequest = object({
  "X-On-Behalf-Of": optional(string),
  ExtractionSchema: components.ExtractionSchema,
});
export interface CreateExtractSchemaRequest extends InputOf<typeof CreateExtractSchemaRequest> {}

/** Stores a schema for later extractions. */
export const llmExtractCreateSchema = endpoint({
  id: "createExtractSchema",
  at: "POST /api/v1/llm/extract/schema",
  request: CreateExtractSchemaRequest,
  answers: answer(200, components.SchemaCreateResponse),
});
