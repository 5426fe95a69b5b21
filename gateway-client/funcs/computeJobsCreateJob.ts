/*
 * Declares the call that starts a job, with the answer schema shared by the other calls that
 * return one job.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { JobAnswer } from "../models/operations/compute.ts";

/**
 * The caller must supply Idempotency-Key, since it has no default; by convention, a repeat with
 * the same key is recognised as the same request.
 */
export const CreateJobRequest = object({
  "Idempotency-Key": string,
  "X-On-Behalf-Of": optional(string),
  ComputeJobCreate: components.ComputeJobCreate,
});
export interface CreateJobRequest extends InputOf<typeof CreateJobRequest> {}

/** Starts a job, which runs its container until it exits. */
export const computeJobsCreateJob = endpoint({
  id: "createJob",
  at: "POST /api/v1/compute/jobs",
  request: CreateJobRequest,
  answers: answer([200, 201, "default"], JobAnswer),
});
