/*
 * Declares the paged call for the attachments of one volume, joining the volume's id, a status
 * filter and paging fields to a union of page and error.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  integer,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * Just id is required. The filter is called status here, where the lists of jobs and services call
 * theirs state.
 */
export const ListStandaloneVolumeAttachmentsRequest = object({
  id: string,
  status: optional(components.ComputeStandaloneVolumeAttachmentState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListStandaloneVolumeAttachmentsRequest
  extends InputOf<typeof ListStandaloneVolumeAttachmentsRequest> {}

/**
 * The list member holds attachments, not volumes, so it differs from the union for the list of
 * volumes.
 */
export const ListStandaloneVolumeAttachmentsResponse = union(
  components.ComputeStandaloneVolumeAttachmentList,
  components.ComputeErrorEnvelope,
);
export type ListStandaloneVolumeAttachmentsResponse = ValueOf<typeof ListStandaloneVolumeAttachmentsResponse>;

/** One page of the jobs and services that use a volume. */
export const computeVolumesListStandaloneVolumeAttachments = endpoint({
  id: "listStandaloneVolumeAttachments",
  at: "GET /api/v1/compute/volumes/{id}/attachments",
  request: ListStandaloneVolumeAttachmentsRequest,
  answers: answer([200, "default"], ListStandaloneVolumeAttachmentsResponse),
});
