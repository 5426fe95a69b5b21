/*
 * Declares the call that starts a service, with the answer schema shared by the calls that read or
 * end one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { ServiceAnswer } from "../models/operations/compute.ts";

/**
 * Idempotency-Key is a required string that the caller chooses. Both 200 and 201 are listed as
 * answers, so do not test for 201 alone.
 */
export const CreateServiceRequest = object({
  "Idempotency-Key": string,
  "X-On-Behalf-Of": optional(string),
  ComputeResourceCreate: components.ComputeResourceCreate,
});
export interface CreateServiceRequest extends InputOf<typeof CreateServiceRequest> {}

/** Starts a service, which keeps replicas of its container running. */
export const computeServicesCreateService = endpoint({
  id: "createService",
  at: "POST /api/v1/compute/services",
  request: CreateServiceRequest,
  answers: answer([200, 201, "default"], ServiceAnswer),
});
