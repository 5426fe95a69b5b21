/*
 * Declares the PUT call that sets one organisation's price and answers with the resulting
 * ModelPriceRow.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The body needs its own key here because org_id travels beside it in the same request object.
 */
export const SetOrgPriceRequest = object({
  org_id: string,
  PutModelPriceBody: components.PutModelPriceBody,
});
export interface SetOrgPriceRequest extends InputOf<typeof SetOrgPriceRequest> {}

/** Sets an organisation's price of a model. */
export const llmModelsSetOrgPrice = endpoint({
  id: "setOrgPrice",
  at: "PUT /api/v1/llm/models/pricing/org/{org_id}",
  request: SetOrgPriceRequest,
  answers: answer(200, components.ModelPriceRow),
});
