import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** The currency of the cluster's prices. */
export const llmModelsGetClusterCurrency = endpoint({
  id: "getClusterCurrency",
  at: "GET /api/v1/llm/models/pricing/currency",
  answers: answer(200, components.ClusterCurrencyResponse),
});
