import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  list,
  literal,
  object,
  string,
  tagged,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { BalancedOrgAutoModel } from "./catalogue-entries.ts";
import { AutoEndpoint } from "./catalogue-entry-requests.ts";

/** One model was named. */
export const DirectOrgAutoModel = object({
  endpoint: AutoEndpoint,
  set_by: string,
  set_at: dateTime,
  mode: literal("direct"),
  model_id: string,
  resolvable: boolean,
});
export interface DirectOrgAutoModel extends ValueOf<typeof DirectOrgAutoModel> {}

/** A judge model chooses among candidates. */
const judged = {
  endpoint: AutoEndpoint,
  set_by: string,
  set_at: dateTime,
  judge_model_id: string,
  candidate_model_ids: list(string),
  judge_resolvable: boolean,
  resolvable_candidate_model_ids: list(string),
};

/** A judge model chooses among candidates, for the price. */
export const PriceOrgAutoModel = object({
  ...judged,
  mode: literal("price"),
});
export interface PriceOrgAutoModel extends ValueOf<typeof PriceOrgAutoModel> {}

/** A judge model chooses among candidates, for the quality. */
export const QualityOrgAutoModel = object({
  ...judged,
  mode: literal("quality"),
});
export interface QualityOrgAutoModel extends ValueOf<typeof QualityOrgAutoModel> {}

/** A judge model chooses among candidates, for the speed. */
export const SpeedOrgAutoModel = object({
  ...judged,
  mode: literal("speed"),
});
export interface SpeedOrgAutoModel extends ValueOf<typeof SpeedOrgAutoModel> {}

/** How an organisation's model for one kind of endpoint is chosen; another way arrives as unknown. */
export const OrgAutoModel = tagged(
  "mode",
  DirectOrgAutoModel,
  BalancedOrgAutoModel,
  PriceOrgAutoModel,
  QualityOrgAutoModel,
  SpeedOrgAutoModel,
);
export type OrgAutoModel = ValueOf<typeof OrgAutoModel>;

/** How an organisation's models are chosen, for each kind of endpoint. */
export const ListOrgAutoModelsResponse = object({
  object: literal("list"),
  data: list(OrgAutoModel),
});
export interface ListOrgAutoModelsResponse extends ValueOf<typeof ListOrgAutoModelsResponse> {}

/** What a judge model weighs most. */
export const Policy = enumeration({
  Balanced: "balanced",
  Price: "price",
  Quality: "quality",
  Speed: "speed",
});
export type Policy = ValueOf<typeof Policy>;

/** Lets a judge model choose among candidates. */
export const PutOrgAutoModelRequest2 = object({
  policy: withDefault(Policy, "balanced"),
  judge_model_id: string,
  candidate_model_ids: list(string),
});
export interface PutOrgAutoModelRequest2 extends InputOf<typeof PutOrgAutoModelRequest2> {}

/** Names one model. */
export const PutOrgAutoModelRequest1 = object({
  model_id: string,
});
export interface PutOrgAutoModelRequest1 extends InputOf<typeof PutOrgAutoModelRequest1> {}

/** Sets how an organisation's model for one kind of endpoint is chosen. */
export const PutOrgAutoModelRequest = union(PutOrgAutoModelRequest2, PutOrgAutoModelRequest1);
export type PutOrgAutoModelRequest = InputOf<typeof PutOrgAutoModelRequest>;

/** Confirms that a kind of endpoint has no chosen model any more. */
export const DeleteOrgAutoModelResponse = object({
  endpoint: AutoEndpoint,
  cleared: literal(true),
});
export interface DeleteOrgAutoModelResponse extends ValueOf<typeof DeleteOrgAutoModelResponse> {}
