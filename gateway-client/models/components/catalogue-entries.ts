import {
  boolean,
  dateTime,
  enumeration,
  json,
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
import { AutoEndpoint, CatalogActivationState, RegistrySource } from "./catalogue-entry-requests.ts";

/** Whose price list the price of a model comes from. */
export const CatalogPricePreviewSource = enumeration({
  OrgOverride: "org_override",
  ClusterDefault: "cluster_default",
  Unpriced: "unpriced",
});
export type CatalogPricePreviewSource = ValueOf<typeof CatalogPricePreviewSource>;

/** Whether a model was defined through the API or in the gateway's configuration. */
export const RegistryModelOrigin = enumeration({ Api: "api", Yaml: "yaml" });
export type RegistryModelOrigin = ValueOf<typeof RegistryModelOrigin>;

/** What the last health check of a model found. */
export const CatalogHealth = object({
  is_available: boolean,
  last_health_check: nullable(number),
  error: nullable(string),
});
export interface CatalogHealth extends ValueOf<typeof CatalogHealth> {}

/** Unit prices; a model has those that fit what it is billed for. */
export const Rates = object({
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
export interface Rates extends ValueOf<typeof Rates> {}

/** The price that applies to a model for the organization that asks. */
export const CatalogPricePreview = object({
  rates: nullable(Rates),
  source: CatalogPricePreviewSource,
});
export interface CatalogPricePreview extends ValueOf<typeof CatalogPricePreview> {}

/** One model of the catalogue: its definition, activation, health and price. */
export const CatalogEntry = object({
  model_id: string,
  source: RegistrySource,
  origin: nullable(RegistryModelOrigin),
  activation_state: CatalogActivationState,
  blocker_source: nullable(RegistrySource),
  activated_by: nullable(string),
  activated_at: nullable(dateTime),
  provider: string,
  provider_model_id: string,
  definition: map(json),
  health: CatalogHealth,
  created_at: nullable(number),
  updated_at: nullable(number),
  effective_price: CatalogPricePreview,
});
export interface CatalogEntry extends ValueOf<typeof CatalogEntry> {}

/** The catalogue of an organization, with the currency of its prices. */
export const CatalogListResponse = object({
  object: literal("list"),
  currency: nullable(string),
  data: list(CatalogEntry),
});
export interface CatalogListResponse extends ValueOf<typeof CatalogListResponse> {}

/** The result of a health check made on request. */
export const CatalogHealthResponse = object({
  is_available: boolean,
  error: optional(string),
  checked_at: number,
});
export interface CatalogHealthResponse extends ValueOf<typeof CatalogHealthResponse> {}

/** A judge chooses among candidate models, with price, quality and speed in balance. */
export const BalancedOrgAutoModel = object({
  endpoint: AutoEndpoint,
  set_by: string,
  set_at: dateTime,
  judge_model_id: string,
  candidate_model_ids: list(string),
  judge_resolvable: boolean,
  resolvable_candidate_model_ids: list(string),
  mode: literal("balanced"),
});
export interface BalancedOrgAutoModel extends ValueOf<typeof BalancedOrgAutoModel> {}
