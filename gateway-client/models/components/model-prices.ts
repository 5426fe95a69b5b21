import {
  enumeration,
  type InputOf,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** What a model costs, for each thing that is counted. */
export const ModelPriceRowRates = object({
  input_tokens: optional(number),
  output_tokens: optional(number),
  cached_tokens: optional(number),
  reasoning_tokens: optional(number),
  characters: optional(number),
  seconds: optional(number),
  image: optional(number),
  image_tiers: optional(map(number)),
  searches: optional(number),
});
export interface ModelPriceRowRates extends ValueOf<typeof ModelPriceRowRates> {}

/** A stored price of a model, for the cluster or for one organisation. */
export const ModelPriceRow = object({
  model: string,
  org_id: nullable(string),
  rates: ModelPriceRowRates,
  effective_from: string,
  effective_to: nullable(string),
  set_by: nullable(string),
});
export interface ModelPriceRow extends ValueOf<typeof ModelPriceRow> {}

/** A list of stored prices. */
export const ListModelPricesResponse = object({
  object: literal("list"),
  data: list(ModelPriceRow),
});
export interface ListModelPricesResponse extends ValueOf<typeof ListModelPricesResponse> {}

/** Sets the price of a model. */
export const PutModelPriceBody = object({
  model: string,
  rates: ModelPriceRowRates,
});
export interface PutModelPriceBody extends InputOf<typeof PutModelPriceBody> {}

/** The answer to clearing the price of a model, cluster-wide or for one organisation. */
export const DeleteModelPriceResponse = object({
  model: string,
  org_id: nullable(string),
  cleared: literal(true),
});
export interface DeleteModelPriceResponse extends ValueOf<typeof DeleteModelPriceResponse> {}

/** Where a model's effective price comes from. */
export const EffectivePriceRowSource = enumeration({
  OrgOverride: "org_override",
  ClusterDefault: "cluster_default",
  Unpriced: "unpriced",
  Auto: "auto",
});
export type EffectivePriceRowSource = ValueOf<typeof EffectivePriceRowSource>;

/** The price that applies to one model, with its source. */
export const EffectivePriceRow = object({
  model: string,
  rates: nullable(ModelPriceRowRates),
  source: EffectivePriceRowSource,
  resolves_to: optional(list(string)),
});
export interface EffectivePriceRow extends ValueOf<typeof EffectivePriceRow> {}

/** The effective prices of all models. */
export const EffectivePricesResponse = object({
  object: literal("list"),
  currency: nullable(string),
  data: list(EffectivePriceRow),
});
export interface EffectivePricesResponse extends ValueOf<typeof EffectivePricesResponse> {}

/** Sets the currency of all prices. */
export const PutClusterCurrencyBody = object({
  currency: string,
});
export interface PutClusterCurrencyBody extends InputOf<typeof PutClusterCurrencyBody> {}

/** Further names of the forms above, one for each model that uses them. */
export { ModelPriceRowRates as EffectivePriceRowRates, ModelPriceRowRates as PutModelPriceBodyRates };
