/*
 * Declares the call that ends a job, which answers with the same schema as reading one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { JobAnswer } from "../models/operations/compute.ts";

/**
 * The id goes with the {id} slot in the path; the request has no field for a body.
 */
export const TerminateJobRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TerminateJobRequest extends InputOf<typeof TerminateJobRequest> {}

/** Ends a job. */
export const computeJobsTerminateJob = endpoint({
  id: "terminateJob",
  at: "POST /api/v1/compute/jobs/{id}/terminate",
  request: TerminateJobRequest,
  answers: answer([200, "default"], JobAnswer),
});
