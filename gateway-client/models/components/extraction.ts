import {
  boolean,
  dateTime,
  type InputOf,
  json,
  map,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** A named schema to be kept for later extractions. */
export const ExtractionSchema = object({
  name: string,
  description: optional(string),
  schema: map(json),
  metadata: optional(map(json)),
});
export interface ExtractionSchema extends InputOf<typeof ExtractionSchema> {}

/** A stored extraction schema, as the gateway answers it. */
export const SchemaGetResponse = map(json);
export type SchemaGetResponse = ValueOf<typeof SchemaGetResponse>;

/** The file that data was taken from, and the model and schema that did it. */
export const ExtractionResponseMetadata = object({
  model: string,
  filename: string,
  file_size: number,
  extracted_at: dateTime,
  schema_id: optional(string),
  schema_name: optional(string),
});
export interface ExtractionResponseMetadata extends ValueOf<typeof ExtractionResponseMetadata> {}

/** The data taken out of a file. */
export const ExtractionResponse = object({
  success: boolean,
  data: optional(json),
  metadata: ExtractionResponseMetadata,
});
export interface ExtractionResponse extends ValueOf<typeof ExtractionResponse> {}

/** The gateway answers the same whatever is done with a stored schema. */
export {
  SchemaGetResponse as SchemaCreateResponse,
  SchemaGetResponse as SchemaUpdateResponse,
  SchemaGetResponse as SchemaDeleteResponse,
};
