import {
  boolean,
  dateTime,
  list,
  literal,
  nullable,
  object,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { CatalogEntry } from "./catalogue-entries.ts";
import { RegistrySource } from "./catalogue-entry-requests.ts";

/** A model that was just activated. */
export const RegistryEntryResponse = object({
  model_id: string,
  source: RegistrySource,
  activated_by: string,
  activated_at: dateTime,
});
export interface RegistryEntryResponse extends ValueOf<typeof RegistryEntryResponse> {}

/** The models of the registry. */
export const RegistryManagementListResponse = object({
  object: literal("list"),
  data: list(CatalogEntry),
});
export interface RegistryManagementListResponse extends ValueOf<typeof RegistryManagementListResponse> {}

/** Confirms that a model was deactivated. */
export const DeactivateRegistryEntryResponse = object({
  id: string,
  deactivated: boolean,
});
export interface DeactivateRegistryEntryResponse extends ValueOf<typeof DeactivateRegistryEntryResponse> {}

/** One organisation that may use a model. */
export const ReverseAccessEntry = object({
  org_id: string,
  granted_by: string,
  granted_at: dateTime,
  active: boolean,
  activated_by: nullable(string),
  activated_at: nullable(dateTime),
});
export interface ReverseAccessEntry extends ValueOf<typeof ReverseAccessEntry> {}

/** The organisations that may use a model. */
export const ReverseAccessListResponse = object({
  object: literal("list"),
  model_id: string,
  data: list(ReverseAccessEntry),
});
export interface ReverseAccessListResponse extends ValueOf<typeof ReverseAccessListResponse> {}
