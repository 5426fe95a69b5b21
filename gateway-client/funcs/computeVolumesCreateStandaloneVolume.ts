/*
 * Declares the call that creates a standalone volume, with the answer schema shared by reading and
 * deleting one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { VolumeAnswer } from "../models/operations/compute.ts";

/**
 * The key and the body are both required. Keep the same key when repeating a request whose outcome
 * is unknown; a new key marks a new request.
 */
export const CreateStandaloneVolumeRequest = object({
  "Idempotency-Key": string,
  "X-On-Behalf-Of": optional(string),
  ComputeStandaloneVolumeCreate: components.ComputeStandaloneVolumeCreate,
});
export interface CreateStandaloneVolumeRequest extends InputOf<typeof CreateStandaloneVolumeRequest> {}

/** Creates a storage volume that outlives jobs and services. */
export const computeVolumesCreateStandaloneVolume = endpoint({
  id: "createStandaloneVolume",
  at: "POST /api/v1/compute/volumes",
  request: CreateStandaloneVolumeRequest,
  answers: answer([200, 201, "default"], VolumeAnswer),
});
