/*
 * Declares the call that sets an organisation's compute limits and answers with the same schema as
 * reading them.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import { TenantAnswer } from "../models/operations/compute.ts";

/**
 * The organisation comes from org_id in the path and the new limits from ComputeTenantUpdate. No
 * If-Match field guards against a change made in between.
 */
export const PutComputeTenantRequest = object({
  org_id: string,
  "X-On-Behalf-Of": optional(string),
  ComputeTenantUpdate: components.ComputeTenantUpdate,
});
export interface PutComputeTenantRequest extends InputOf<typeof PutComputeTenantRequest> {}

/** Sets the compute limits of an organisation. */
export const computeTenantsPutComputeTenant = endpoint({
  id: "putComputeTenant",
  at: "PUT /api/v1/compute/tenants/{org_id}",
  request: PutComputeTenantRequest,
  answers: answer([200, "default"], TenantAnswer),
});
