import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Confirmation } from "../models/operations/accounts.ts";

export const SuspendClusterOrgRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface SuspendClusterOrgRequest extends InputOf<typeof SuspendClusterOrgRequest> {}

/** Suspends an organisation. */
export const authClusterSuspendOrg = endpoint({
  id: "suspendClusterOrg",
  at: "POST /api/v1/authentication/admin/cluster/orgs/{id}/suspend",
  request: SuspendClusterOrgRequest,
  answers: answer(200, Confirmation),
  errors: {
    400: errors.SuspendClusterOrgResponseBody,
    401: errors.SuspendClusterOrgAuthClusterResponseBody,
    403: errors.SuspendClusterOrgAuthClusterResponseResponseBody,
    404: errors.SuspendClusterOrgAuthClusterResponse404ResponseBody,
    409: errors.SuspendClusterOrgAuthClusterResponse409ResponseBody,
    410: errors.SuspendClusterOrgAuthClusterResponse410ResponseBody,
    429: errors.SuspendClusterOrgAuthClusterResponse429ResponseBody,
  },
});
