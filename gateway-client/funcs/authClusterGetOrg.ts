/*
 * Declares the call that reads one organisation by id. It answers with the same
 * `ClusterOrganization` that `authClusterListOrgs` returns in a list, so a change to that schema
 * affects both.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ClusterOrganization } from "../models/operations/accounts.ts";

export const GetClusterOrgRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
/**
 * Follows the schema above, so the compiler asks callers for `id` but lets them leave out
 * `X-On-Behalf-Of`.
 */
export interface GetClusterOrgRequest extends InputOf<typeof GetClusterOrgRequest> {}

/** One organisation of the cluster. */
export const authClusterGetOrg = endpoint({
  id: "getClusterOrg",
  at: "GET /api/v1/authentication/admin/cluster/orgs/{id}",
  request: GetClusterOrgRequest,
  answers: answer(200, ClusterOrganization),
  errors: {
    400: errors.GetClusterOrgResponseBody,
    401: errors.GetClusterOrgAuthClusterResponseBody,
    403: errors.GetClusterOrgAuthClusterResponseResponseBody,
    404: errors.GetClusterOrgAuthClusterResponse404ResponseBody,
    409: errors.GetClusterOrgAuthClusterResponse409ResponseBody,
    410: errors.GetClusterOrgAuthClusterResponse410ResponseBody,
    429: errors.GetClusterOrgAuthClusterResponse429ResponseBody,
  },
});
