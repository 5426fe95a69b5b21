import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Confirmation } from "../models/operations/accounts.ts";

export const UnsuspendClusterOrgRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface UnsuspendClusterOrgRequest extends InputOf<typeof UnsuspendClusterOrgRequest> {}

/** Lifts an organisation's suspension. */
export const authClusterUnsuspendOrg = endpoint({
  id: "unsuspendClusterOrg",
  at: "POST /api/v1/authentication/admin/cluster/orgs/{id}/unsuspend",
  request: UnsuspendClusterOrgRequest,
  answers: answer(200, Confirmation),
  errors: {
    400: errors.UnsuspendClusterOrgResponseBody,
    401: errors.UnsuspendClusterOrgAuthClusterResponseBody,
    403: errors.UnsuspendClusterOrgAuthClusterResponseResponseBody,
    404: errors.UnsuspendClusterOrgAuthClusterResponse404ResponseBody,
    409: errors.UnsuspendClusterOrgAuthClusterResponse409ResponseBody,
    410: errors.UnsuspendClusterOrgAuthClusterResponse410ResponseBody,
    429: errors.UnsuspendClusterOrgAuthClusterResponse429ResponseBody,
  },
});
