/*
 * Declares the lookup of one volume by its id, with the answer schema that creating and deleting
 * use.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { VolumeAnswer } from "../models/operations/compute.ts";

/**
 * Given an id of "v1", the path ends in /volumes/v1, so the field and the slot must share a name.
 */
export const GetStandaloneVolumeRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetStandaloneVolumeRequest extends InputOf<typeof GetStandaloneVolumeRequest> {}

/** One storage volume. */
export const computeVolumesGetStandaloneVolume = endpoint({
  id: "getStandaloneVolume",
  at: "GET /api/v1/compute/volumes/{id}",
  request: GetStandaloneVolumeRequest,
  answers: answer([200, "default"], VolumeAnswer),
});
