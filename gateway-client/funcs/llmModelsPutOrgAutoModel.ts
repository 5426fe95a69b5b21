/*
 * Declares the PUT call that stores an automatic model choice for one endpoint and answers with
 * the stored form, whose shape depends on its mode.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, tagged, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The lower-case endpoint field matches the path placeholder and is unrelated to the imported
 * endpoint function; the body has its own key.
 */
export const PutOrgAutoModelRequest = object({
  endpoint: components.AutoEndpoint,
  PutOrgAutoModelRequest: components.PutOrgAutoModelRequest,
});
export interface PutOrgAutoModelRequest extends InputOf<typeof PutOrgAutoModelRequest> {}

/**
 * The mode field tells the five shapes apart.
 */
export const PutOrgAutoModelResponseBody = tagged(
  "mode",
  components.BalancedOrgAutoModel,
  components.DirectOrgAutoModel,
  components.PriceOrgAutoModel,
  components.QualityOrgAutoModel,
  components.SpeedOrgAutoModel,
);
export type PutOrgAutoModelResponseBody = ValueOf<typeof PutOrgAutoModelResponseBody>;

/** Sets how a model is chosen automatically for one kind of request. */
export const llmModelsPutOrgAutoModel = endpoint({
  id: "putOrgAutoModel",
  at: "PUT /api/v1/llm/models/auto/{endpoint}",
  request: PutOrgAutoModelRequest,
  answers: answer(200, PutOrgAutoModelResponseBody),
});
