import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const ClearOrgPriceRequest = object({
  org_id: string,
  model: string,
});
export interface ClearOrgPriceRequest extends InputOf<typeof ClearOrgPriceRequest> {}

/** Ends an organisation's price of a model. */
export const llmModelsClearOrgPrice = endpoint({
  id: "clearOrgPrice",
  at: "DELETE /api/v1/llm/models/pricing/org/{org_id}",
  request: ClearOrgPriceRequest,
  answers: answer(200, components.DeleteModelPriceResponse),
});
