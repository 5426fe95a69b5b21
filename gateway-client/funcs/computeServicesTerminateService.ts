/*
 * Declares the call that ends a service, which answers with the same schema as reading one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { ServiceAnswer } from "../models/operations/compute.ts";

/**
 * The service is named by id in the path, and the request carries no body field and no
 * Idempotency-Key.
 */
export const TerminateServiceRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface TerminateServiceRequest extends InputOf<typeof TerminateServiceRequest> {}

/** Ends a service. */
export const computeServicesTerminateService = endpoint({
  id: "terminateService",
  at: "POST /api/v1/compute/services/{id}/terminate",
  request: TerminateServiceRequest,
  answers: answer([200, "default"], ServiceAnswer),
});
