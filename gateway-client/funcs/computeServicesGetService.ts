/*
 * Declares the lookup of one service by its id, with the answer schema that creating a service
 * uses.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ServiceAnswer } from "../models/operations/compute.ts";

/**
 * The id fills the {id} slot in the path, so the names must agree.
 */
export const GetServiceRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetServiceRequest extends InputOf<typeof GetServiceRequest> {}

/** One service. */
export const computeServicesGetService = endpoint({
  id: "getService",
  at: "GET /api/v1/compute/services/{id}",
  request: GetServiceRequest,
  answers: answer([200, "default"], ServiceAnswer),
});
