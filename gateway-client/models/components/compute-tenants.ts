import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";

/** What can cost something on the compute platform. */
export const ComputeUsageResourceType = enumeration({ Job: "job", Service: "service", Volume: "volume" });
export type ComputeUsageResourceType = ValueOf<typeof ComputeUsageResourceType>;

/** The unit in which usage is counted. */
export const Granularity = enumeration({ Minute: "minute" });
export type Granularity = ValueOf<typeof Granularity>;

/** How the cost of a volume is spread over time. */
export const VolumeAllocation = enumeration({ UniformProration: "uniform_proration" });
export type VolumeAllocation = ValueOf<typeof VolumeAllocation>;

/** The unit in which the usage of volumes is counted. */
export const VolumeLedgerGranularity = enumeration({ Hour: "hour" });
export type VolumeLedgerGranularity = ValueOf<typeof VolumeLedgerGranularity>;

/** Texts for containers that nobody gets to read again. */
export const ComputeSecretCreate = object({
  data: map(string),
  name: string,
});
export interface ComputeSecretCreate extends InputOf<typeof ComputeSecretCreate> {}

/** A stored secret, by the names of its texts alone. */
export const ComputeSecret = object({
  created_at: dateTime,
  id: string,
  keys: list(string),
  name: string,
});
export interface ComputeSecret extends ValueOf<typeof ComputeSecret> {}

/** Whether an organization may use the compute platform, and how much of it at a time. */
export const ComputeTenant = object({
  created_at: dateTime,
  enabled: boolean,
  max_live_jobs: nullable(integer),
  max_live_service_replicas: nullable(integer),
  max_live_services: nullable(integer),
  max_live_volumes: nullable(integer),
  org_id: string,
  updated_at: dateTime,
});
export interface ComputeTenant extends ValueOf<typeof ComputeTenant> {}

/** Changes what an organization may use. A limit that is absent stays, one that is null is cleared. */
export const ComputeTenantUpdate = object({
  enabled: optional(boolean),
  max_live_jobs: optional(nullable(integer)),
  max_live_service_replicas: optional(nullable(integer)),
  max_live_services: optional(nullable(integer)),
  max_live_volumes: optional(nullable(integer)),
});
export interface ComputeTenantUpdate extends InputOf<typeof ComputeTenantUpdate> {}

/** A page of secrets. */
export const ComputeSecretList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeSecret),
});
export interface ComputeSecretList extends ValueOf<typeof ComputeSecretList> {}

/** A page of organizations. */
export const ComputeTenantList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeTenant),
});
export interface ComputeTenantList extends ValueOf<typeof ComputeTenantList> {}

/** A cost, parted into machines and storage. */
export const CostBreakdownUsd = object({
  compute: number,
  volume: number,
});
export interface CostBreakdownUsd extends ValueOf<typeof CostBreakdownUsd> {}

/** What one job, service or volume used and cost. */
export const ComputeUsageData = object({
  accrued_usd: number,
  billable_seconds: number,
  cost_breakdown_usd: optional(CostBreakdownUsd),
  name: string,
  replica_seconds: optional(number),
  resource_id: string,
  resource_type: ComputeUsageResourceType,
  stored_byte_seconds: optional(number),
  stored_gib_hours: optional(number),
});
export interface ComputeUsageData extends ValueOf<typeof ComputeUsageData> {}

/** What was spent on each kind of resource, and in all. */
export const ComputeUsageSummary = object({
  job_usd: number,
  service_usd: number,
  total_usd: number,
  volume_usd: number,
});
export interface ComputeUsageSummary extends ValueOf<typeof ComputeUsageSummary> {}

/** The time that a report covers. */
export const Window = object({
  from: dateTime,
  to: dateTime,
});
export interface Window extends ValueOf<typeof Window> {}

/** What an organization used, and up to when the figures for volumes are complete. */
export const ComputeUsage = object({
  data: list(ComputeUsageData),
  granularity: Granularity,
  next_cursor: nullable(string),
  summary: ComputeUsageSummary,
  total: integer,
  volume_allocation: VolumeAllocation,
  volume_ledger_granularity: VolumeLedgerGranularity,
  volume_usage_complete: boolean,
  volume_usage_complete_through: dateTime,
  window: Window,
});
export interface ComputeUsage extends ValueOf<typeof ComputeUsage> {}
