/*
 * Declares the deletion of a volume, which answers with a volume schema rather than an empty body.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { VolumeAnswer } from "../models/operations/compute.ts";

/**
 * Both 200 and 202 are listed; by HTTP a 202 means that the deletion may still be under way.
 */
export const DeleteStandaloneVolumeRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteStandaloneVolumeRequest extends InputOf<typeof DeleteStandaloneVolumeRequest> {}

/** Deletes a storage volume. */
export const computeVolumesDeleteStandaloneVolume = endpoint({
  id: "deleteStandaloneVolume",
  at: "DELETE /api/v1/compute/volumes/{id}",
  request: DeleteStandaloneVolumeRequest,
  answers: answer([200, 202, "default"], VolumeAnswer),
});
