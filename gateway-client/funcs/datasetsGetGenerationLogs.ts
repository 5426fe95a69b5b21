/*
 * Describes the GET call that reads a generation's log lines page by page. The id sits in the
 * path, while the stream filter, page size, cursor and order narrow what a 200 `PageLogLine`
 * holds.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import {
  enumeration,
  type InputOf,
  integer,
  nullable,
  object,
  optional,
  string,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { SortOrder } from "../models/operations/sorting.ts";

/**
 * The values on the right, such as "stdout", are the data; the capitalised keys are names for use
 * in code.
 */
export const Stream = enumeration({ Stdout: "stdout", Stderr: "stderr" });
export type Stream = InputOf<typeof Stream>;

/**
 * A caller who leaves out `limit` and `order` gets 100 and "asc"; `stream` and `cursor` may be
 * absent or null.
 */
export const GetLogsApiV1DatasetsGenerationsGenerationIdLogsGetRequest = object({
  generation_id: string,
  stream: optional(nullable(Stream)),
  limit: withDefault(integer, 100),
  cursor: optional(nullable(string)),
  order: withDefault(SortOrder, "asc"),
  "X-On-Behalf-Of": optional(string),
});
export interface GetLogsApiV1DatasetsGenerationsGenerationIdLogsGetRequest
  extends InputOf<typeof GetLogsApiV1DatasetsGenerationsGenerationIdLogsGetRequest> {}

/** One page of a generation's log lines. */
export const datasetsGetGenerationLogs = endpoint({
  id: "get_logs_api_v1_datasets_generations__generation_id__logs_get",
  at: "GET /api/v1/datasets/generations/{generation_id}/logs",
  request: GetLogsApiV1DatasetsGenerationsGenerationIdLogsGetRequest,
  answers: answer(200, components.PageLogLine),
  errors: typed([422], errors.HTTPValidationError),
});
