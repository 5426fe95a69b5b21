/*
 * Declares the lookup of one job by its id, with an answer schema shared with creating and
 * terminating.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { JobAnswer } from "../models/operations/compute.ts";

/**
 * The id field matches the {id} slot in the path, so rename both together.
 */
export const GetJobRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetJobRequest extends InputOf<typeof GetJobRequest> {}

/** One job. */
export const computeJobsGetJob = endpoint({
  id: "getJob",
  at: "GET /api/v1/compute/jobs/{id}",
  request: GetJobRequest,
  answers: answer([200, "default"], JobAnswer),
});
