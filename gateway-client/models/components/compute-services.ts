import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  nullable,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";
import {
  ComputeAutoscalerState,
  ComputeEndpoint,
  ComputeHardware,
  ComputeReason,
  ComputeResourceState,
  ComputeSSH,
  PricingModel,
} from "./compute-jobs.ts";
import {
  ComputeAccessCreate,
  ComputeContainerCreate,
  ComputeLimits,
  ComputePlacement,
  ComputePort,
  ComputeRequest,
  ComputeStandaloneVolumeMount,
} from "./compute-workload-requests.ts";

/** Work that ends, or work that keeps answering. */
export const ComputeResourceType = enumeration({ Job: "job", Service: "service" });
export type ComputeResourceType = InputOf<typeof ComputeResourceType>;

/** Where the data of a volume comes from. */
export const ComputeVolumeDataInputType = enumeration({ Huggingface: "huggingface", Git: "git" });
export type ComputeVolumeDataInputType = InputOf<typeof ComputeVolumeDataInputType>;

/** Where the data of a volume came from. */
export const ComputeVolumeDataType = ComputeVolumeDataInputType;
export type ComputeVolumeDataType = ComputeVolumeDataInputType;

/** How far a service's own volume is. */
export const ComputeVolumeStatus = enumeration({
  Provisioning: "provisioning",
  Loading: "loading",
  Ready: "ready",
  Deleting: "deleting",
  Deleted: "deleted",
  Failed: "failed",
});
export type ComputeVolumeStatus = ValueOf<typeof ComputeVolumeStatus>;

/** What last set the number of replicas. */
export const Decision = enumeration({ Create: "create", Manual: "manual", Autoscaler: "autoscaler" });
export type Decision = ValueOf<typeof Decision>;

/** The unit of time in which a service is charged. */
export const ComputeServicePricingModel = PricingModel;
export type ComputeServicePricingModel = PricingModel;

/** Whether a service answers as it should. */
export const Health = enumeration({ Healthy: "healthy", Warming: "warming", Degraded: "degraded" });
export type Health = ValueOf<typeof Health>;

/** How many replicas a service may have, and when it grows and shrinks. */
export const ComputeScalingInput = object({
  idle_timeout_seconds: integer,
  max_replicas: integer,
  min_replicas: integer,
  target_concurrency_per_replica: optional(integer),
});
export interface ComputeScalingInput extends ValueOf<typeof ComputeScalingInput> {}

/** Ready once a page answers with the right status. */
export const ComputeReadiness1 = object({
  path: string,
  port: string,
  success_status: integer,
  type: literal("http"),
});
export interface ComputeReadiness1 extends InputOf<typeof ComputeReadiness1> {}

/** Ready once a port takes connections. */
export const ComputeReadiness2 = object({
  port: string,
  type: literal("tcp"),
});
export interface ComputeReadiness2 extends InputOf<typeof ComputeReadiness2> {}

/** How the platform finds out that a replica is ready. */
export const ComputeReadiness = union(ComputeReadiness1, ComputeReadiness2);
export type ComputeReadiness = InputOf<typeof ComputeReadiness>;

/** Data to load into a volume before the service starts. */
export const ComputeVolumeDataInput = object({
  path: string,
  revision: optional(string),
  type: ComputeVolumeDataInputType,
  url: string,
});
export interface ComputeVolumeDataInput extends InputOf<typeof ComputeVolumeDataInput> {}

/** A volume that a service has for itself. */
export const ComputeVolumeInput = object({
  data: optional(list(ComputeVolumeDataInput)),
  mount_path: string,
  size_gb: integer,
});
export interface ComputeVolumeInput extends InputOf<typeof ComputeVolumeInput> {}

/** What a service has beyond a job. */
export const ComputeServiceInput = object({
  readiness: optional(ComputeReadiness),
  scaling: optional(ComputeScalingInput),
  volume: optional(ComputeVolumeInput),
});
export interface ComputeServiceInput extends InputOf<typeof ComputeServiceInput> {}

/** Work that keeps answering, on as many replicas as it needs. */
export const ComputeResourceCreate = object({
  access: optional(ComputeAccessCreate),
  compute: ComputeRequest,
  container: ComputeContainerCreate,
  limits: optional(ComputeLimits),
  name: optional(string),
  placement: optional(ComputePlacement),
  service: optional(ComputeServiceInput),
  volumes: optional(list(ComputeStandaloneVolumeMount)),
});
export interface ComputeResourceCreate extends InputOf<typeof ComputeResourceCreate> {}

/** Whether somebody will log in to the container. */
export const ComputeQuoteRequestAccess = object({
  ssh: optional(boolean),
});
export interface ComputeQuoteRequestAccess extends InputOf<typeof ComputeQuoteRequestAccess> {}

/** What a price depends on in a container. */
export const ComputeQuoteRequestContainer = object({
  image: string,
  image_pull_secret: optional(string),
  ports: optional(list(ComputePort)),
});
export interface ComputeQuoteRequestContainer extends InputOf<typeof ComputeQuoteRequestContainer> {}

/** What a price depends on in a service. */
export const Service = object({
  scaling: optional(ComputeScalingInput),
  volume: optional(ComputeVolumeInput),
});
export interface Service extends InputOf<typeof Service> {}

/** Asks what a job or service would cost. */
export const ComputeQuoteRequest = object({
  access: optional(ComputeQuoteRequestAccess),
  compute: ComputeRequest,
  container: ComputeQuoteRequestContainer,
  placement: optional(ComputePlacement),
  resource_type: ComputeResourceType,
  service: optional(Service),
});
export interface ComputeQuoteRequest extends InputOf<typeof ComputeQuoteRequest> {}

/** How many replicas a service should have and has. */
export const ComputeScalingReplicas = object({
  allocated: integer,
  applied: integer,
  applied_generation: integer,
  decision: Decision,
  desired: integer,
  desired_generation: integer,
  draining: integer,
  ready: integer,
  updated_at: dateTime,
});
export interface ComputeScalingReplicas extends ValueOf<typeof ComputeScalingReplicas> {}

/** How a service should grow and shrink, and how far that has been carried out. */
export const ComputeServiceScaling = object({
  applied: nullable(ComputeScalingInput),
  applied_at: nullable(dateTime),
  applied_generation: integer,
  autoscaler: ComputeAutoscalerState,
  desired: ComputeScalingInput,
  desired_generation: integer,
  desired_updated_at: dateTime,
  replicas: ComputeScalingReplicas,
});
export interface ComputeServiceScaling extends ValueOf<typeof ComputeServiceScaling> {}

/** Data in a service's own volume, with the revision that was loaded. */
export const ComputeVolumeData = object({
  path: string,
  resolved_revision: nullable(string),
  revision: nullable(string),
  type: ComputeVolumeDataType,
  url: string,
});
export interface ComputeVolumeData extends ValueOf<typeof ComputeVolumeData> {}

/** A service's own volume and what it has cost. */
export const ComputeVolume = object({
  accrued_cost_usd: number,
  data: list(ComputeVolumeData),
  mount_path: string,
  price_usd_hr: number,
  size_gb: integer,
  status: ComputeVolumeStatus,
});
export interface ComputeVolume extends ValueOf<typeof ComputeVolume> {}

/** A service: what it was given, what it has cost, and how it does. */
export const ComputeService = object({
  accrued_usd: number,
  allocated_at: optional(dateTime),
  compute: ComputeRequest,
  created_at: dateTime,
  current_price_usd_hr: optional(number),
  endpoints: list(ComputeEndpoint),
  hardware: optional(ComputeHardware),
  id: string,
  instance_price_usd_hr: optional(number),
  limits: ComputeLimits,
  name: optional(string),
  price_usd_hr: optional(number),
  pricing_model: optional(ComputeServicePricingModel),
  provider: optional(string),
  reason: nullable(ComputeReason),
  ssh: optional(ComputeSSH),
  started_at: nullable(dateTime),
  state: ComputeResourceState,
  terminal_at: nullable(dateTime),
  volumes: optional(list(ComputeStandaloneVolumeMount)),
  health: optional(Health),
  ready: boolean,
  scaling: optional(ComputeServiceScaling),
  volume: optional(ComputeVolume),
});
export interface ComputeService extends ValueOf<typeof ComputeService> {}

/** A page of services. */
export const ComputeServiceList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeService),
});
export interface ComputeServiceList extends ValueOf<typeof ComputeServiceList> {}
