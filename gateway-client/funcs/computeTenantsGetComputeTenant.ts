/*
 * Declares the lookup of one organisation's compute limits, with the answer schema that setting
 * them uses too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import { TenantAnswer } from "../models/operations/compute.ts";

/**
 * The key is org_id, not id as in most lookups here, and it must match the {org_id} slot in the
 * path.
 */
export const GetComputeTenantRequest = object({
  org_id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetComputeTenantRequest extends InputOf<typeof GetComputeTenantRequest> {}

/** The compute limits of one organisation. */
export const computeTenantsGetComputeTenant = endpoint({
  id: "getComputeTenant",
  at: "GET /api/v1/compute/tenants/{org_id}",
  request: GetComputeTenantRequest,
  answers: answer([200, "default"], TenantAnswer),
});
