/*
 * Declares the paged call for volumes, with an optional status filter and a union of page and
 * error as its answer.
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
 * The status schema here is that of volumes, not the one for attachments, so the two filters may
 * accept different values.
 */
export const ListStandaloneVolumesRequest = object({
  status: optional(components.ComputeStandaloneVolumeState),
  cursor: optional(string),
  limit: withDefault(integer, 50),
  "X-On-Behalf-Of": optional(string),
});
export interface ListStandaloneVolumesRequest extends InputOf<typeof ListStandaloneVolumesRequest> {}

/**
 * An error envelope is a regular member, so test for it before using the page.
 */
export const ListStandaloneVolumesResponse = union(
  components.ComputeStandaloneVolumeList,
  components.ComputeErrorEnvelope,
);
export type ListStandaloneVolumesResponse = ValueOf<typeof ListStandaloneVolumesResponse>;

/** One page of the storage volumes. */
export const computeVolumesListStandaloneVolumes = endpoint({
  id: "listStandaloneVolumes",
  at: "GET /api/v1/compute/volumes",
  request: ListStandaloneVolumesRequest,
  answers: answer([200, "default"], ListStandaloneVolumesResponse),
});
