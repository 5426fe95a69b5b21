import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** Whether work runs on graphics processors or on plain ones. */
export const HardwareClass = enumeration({ Gpu: "gpu", Cpu: "cpu" });
export type HardwareClass = ValueOf<typeof HardwareClass>;

/** Who makes an accelerator. */
export const Vendor = enumeration({ Nvidia: "nvidia", Amd: "amd" });
export type Vendor = ValueOf<typeof Vendor>;

/** How many virtual processors go with an accelerator. */
export const Vcpu = object({
  max: integer,
  min: integer,
});
export interface Vcpu extends ValueOf<typeof Vcpu> {}

/** A kind of hardware that can be rented. */
export const ComputeAccelerator = object({
  display_name: string,
  gpu_counts: optional(list(integer)),
  hardware_class: HardwareClass,
  interconnects: optional(list(string)),
  memory_gb: optional(integer),
  memory_gb_per_vcpu: optional(integer),
  name: string,
  vcpu: optional(Vcpu),
  vendor: optional(Vendor),
});
export interface ComputeAccelerator extends ValueOf<typeof ComputeAccelerator> {}

/** What a provider supports on an offered machine. */
export const ComputeOfferCapabilities = object({
  custom_image: boolean,
  http_ports: boolean,
  managed_service: boolean,
  multi_node: boolean,
  persistent_volume: boolean,
  private_image: boolean,
  scale_to_zero: boolean,
  shared_volume: boolean,
  ssh: boolean,
  standalone_volume: boolean,
  tcp_ports: boolean,
});
export interface ComputeOfferCapabilities extends ValueOf<typeof ComputeOfferCapabilities> {}

/** The machines of an offer. */
export const Compute = object({
  accelerator: string,
  ephemeral_disk_gb: integer,
  gpu_count: integer,
  gpu_memory_gb: integer,
  instance_count: integer,
  interconnect: optional(string),
  memory_gb: integer,
  vcpus: integer,
});
export interface Compute extends ValueOf<typeof Compute> {}

/** Where an offered machine stands. */
export const Region = object({
  country: optional(string),
  name: string,
});
export interface Region extends ValueOf<typeof Region> {}

/** What one provider has to let, at what price, and until when that holds. */
export const ComputeOffer = object({
  available: boolean,
  capabilities: ComputeOfferCapabilities,
  compute: Compute,
  expires_at: nullable(dateTime),
  observed_at: dateTime,
  price_usd_hr: number,
  provider: string,
  provider_sku: string,
  region: Region,
});
export interface ComputeOffer extends ValueOf<typeof ComputeOffer> {}

/** How a provider did when the gateway last asked it for offers. */
export const ComputeProviderHealth = object({
  degraded: boolean,
  error: nullable(string),
  healthy: boolean,
  last_poll_at: dateTime,
  latency_ms: integer,
  offer_count: integer,
  provider: string,
});
export interface ComputeProviderHealth extends ValueOf<typeof ComputeProviderHealth> {}

/** The new price of stored volumes. */
export const ComputePricingUpdate = object({
  volume_storage_usd_per_gib_hour: number,
});
export interface ComputePricingUpdate extends InputOf<typeof ComputePricingUpdate> {}

/** From the cheapest to the dearest way to run something. */
export const ComputePriceRange = object({
  max: number,
  min: number,
});
export interface ComputePriceRange extends ValueOf<typeof ComputePriceRange> {}

/** What one provider would take for the work described. */
export const ComputeProviderQuote = object({
  available: boolean,
  price_usd_hr: nullable(ComputePriceRange),
  provider: string,
});
export interface ComputeProviderQuote extends ValueOf<typeof ComputeProviderQuote> {}

/** The price of an hour, parted into machines and storage. */
export const PriceBreakdownUsdHr = object({
  compute: ComputePriceRange,
  volume: ComputePriceRange,
});
export interface PriceBreakdownUsdHr extends ValueOf<typeof PriceBreakdownUsdHr> {}

/** What the work described would cost an hour, or that nobody can run it now. */
export const ComputeQuote = object({
  available: boolean,
  expires_at: nullable(dateTime),
  observed_at: dateTime,
  price_breakdown_usd_hr: optional(PriceBreakdownUsdHr),
  price_usd_hr: nullable(ComputePriceRange),
  providers: optional(list(ComputeProviderQuote)),
});
export interface ComputeQuote extends ValueOf<typeof ComputeQuote> {}

/** A page of accelerators. */
export const ComputeAcceleratorList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeAccelerator),
});
export interface ComputeAcceleratorList extends ValueOf<typeof ComputeAcceleratorList> {}

/** A page of offers. */
export const ComputeOfferList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeOffer),
});
export interface ComputeOfferList extends ValueOf<typeof ComputeOfferList> {}

/** A page of providers. */
export const ComputeProviderHealthList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeProviderHealth),
});
export interface ComputeProviderHealthList extends ValueOf<typeof ComputeProviderHealthList> {}

/** What the platform itself charges, and since when. */
export const ComputePricing = object({
  effective_at: dateTime,
  version: integer,
  volume_storage_usd_per_gib_hour: number,
});
export interface ComputePricing extends ValueOf<typeof ComputePricing> {}
