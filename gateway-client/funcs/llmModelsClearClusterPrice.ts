import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ClearClusterPriceRequest = object({
  model: string,
});
export interface ClearClusterPriceRequest extends InputOf<typeof ClearClusterPriceRequest> {}

/** Ends the cluster's default price of a model. */
export const llmModelsClearClusterPrice = endpoint({
  id: "clearClusterPrice",
  at: "DELETE /api/v1/llm/models/pricing",
  request: ClearClusterPriceRequest,
  answers: answer(200, components.DeleteModelPriceResponse),
});
