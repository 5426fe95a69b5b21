import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Sets the cluster's default price of a model. */
export const llmModelsSetClusterPrice = endpoint({
  id: "setClusterPrice",
  at: "PUT /api/v1/llm/models/pricing",
  request: components.PutModelPriceBody,
  body: WHOLE_REQUEST,
  answers: answer(200, components.ModelPriceRow),
});
