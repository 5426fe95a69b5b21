/*
 * Describes the POST call that prices a generation before it is made. The generator comes from the
 * path, its parameters from the `QuoteRequest` component, and the price returns as a
 * `QuoteResponse` on 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * `QuoteRequest` is required and has no slot in the path; its key repeats the component's name, so
 * callers nest the parameters under it.
 */
export const QuoteGeneratorApiV1DatasetsGeneratorsGeneratorIdQuotePostRequest = object({
  generator_id: string,
  "X-On-Behalf-Of": optional(string),
  QuoteRequest: components.QuoteRequest,
});
export interface QuoteGeneratorApiV1DatasetsGeneratorsGeneratorIdQuotePostRequest
  extends InputOf<typeof QuoteGeneratorApiV1DatasetsGeneratorsGeneratorIdQuotePostRequest> {}

/** What a generation with these parameters would cost. */
export const datasetsQuoteGenerator = endpoint({
  id: "quote_generator_api_v1_datasets_generators__generator_id__quote_post",
  at: "POST /api/v1/datasets/generators/{generator_id}/quote",
  request: QuoteGeneratorApiV1DatasetsGeneratorsGeneratorIdQuotePostRequest,
  answers: answer(200, components.QuoteResponse),
  errors: typed([422], errors.HTTPValidationError),
});
