import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Sets the currency of the cluster's prices. */
export const llmModelsSetClusterCurrency = endpoint({
  id: "setClusterCurrency",
  at: "PUT /api/v1/llm/models/pricing/currency",
  request: components.PutClusterCurrencyBody,
  body: WHOLE_REQUEST,
  answers: answer(200, components.ClusterCurrencyResponse),
});
