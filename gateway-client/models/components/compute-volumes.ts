import {
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  nullable,
  number,
  object,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { ComputeReason } from "./compute-jobs.ts";
import { ComputeResourceType } from "./compute-services.ts";

/** How far a volume is. */
export const ComputeStandaloneVolumeState = enumeration({
  Creating: "creating",
  Ready: "ready",
  Deleting: "deleting",
  Deleted: "deleted",
  Failed: "failed",
});
export type ComputeStandaloneVolumeState = ValueOf<typeof ComputeStandaloneVolumeState>;

/** How far the tie between a volume and a job or service is. */
export const ComputeStandaloneVolumeAttachmentState = enumeration({
  Reserved: "reserved",
  Attaching: "attaching",
  Attached: "attached",
  Releasing: "releasing",
  Released: "released",
  Failed: "failed",
});
export type ComputeStandaloneVolumeAttachmentState = InputOf<typeof ComputeStandaloneVolumeAttachmentState>;

/** A new volume; it needs no size, being charged for what is stored in it. */
export const ComputeStandaloneVolumeCreate = object({
  name: string,
});
export interface ComputeStandaloneVolumeCreate extends InputOf<typeof ComputeStandaloneVolumeCreate> {}

/** A volume that outlives jobs and services: how much it holds and what it has cost. */
export const ComputeStandaloneVolume = object({
  accrued_cost_usd: number,
  attachment_count: integer,
  cleanup_failure: nullable(ComputeReason),
  created_at: dateTime,
  current_storage_price_usd_hr: number,
  deleted_at: nullable(dateTime),
  failure: nullable(ComputeReason),
  id: string,
  name: string,
  provisioned_at: nullable(dateTime),
  status: ComputeStandaloneVolumeState,
  storage_rate_usd_per_gib_hour: number,
  stored_bytes: integer,
  stored_bytes_observed_at: nullable(dateTime),
  updated_at: dateTime,
});
export interface ComputeStandaloneVolume extends ValueOf<typeof ComputeStandaloneVolume> {}

/** Ties a volume to a job or service that uses it. */
export const ComputeStandaloneVolumeAttachment = object({
  cleanup_failure: nullable(ComputeReason),
  created_at: dateTime,
  id: string,
  mount_path: string,
  released_at: nullable(dateTime),
  resource_id: string,
  resource_type: ComputeResourceType,
  status: ComputeStandaloneVolumeAttachmentState,
});
export interface ComputeStandaloneVolumeAttachment
  extends ValueOf<typeof ComputeStandaloneVolumeAttachment> {}

/** A page of volumes. */
export const ComputeStandaloneVolumeList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeStandaloneVolume),
});
export interface ComputeStandaloneVolumeList extends ValueOf<typeof ComputeStandaloneVolumeList> {}

/** A page of the jobs and services that use a volume. */
export const ComputeStandaloneVolumeAttachmentList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeStandaloneVolumeAttachment),
});
export interface ComputeStandaloneVolumeAttachmentList
  extends ValueOf<typeof ComputeStandaloneVolumeAttachmentList> {}
