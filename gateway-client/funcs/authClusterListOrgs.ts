/*
 * Declares the call that lists the cluster's organisations. The optional `X-On-Behalf-Of` is its
 * whole request, so there is nothing to filter or page by.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ClusterOrganization } from "../models/operations/accounts.ts";

export const ListClusterOrgsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListClusterOrgsRequest extends InputOf<typeof ListClusterOrgsRequest> {}

/**
 * Callers find the list under `organizations`, with entries of the schema that `authClusterGetOrg`
 * answers with for one id.
 */
export const ListClusterOrgsResponseBody = object({
  organizations: list(ClusterOrganization),
});
/**
 * Made with `ValueOf`, where the request type uses `InputOf`, because this shape is received and
 * not sent.
 */
export interface ListClusterOrgsResponseBody extends ValueOf<typeof ListClusterOrgsResponseBody> {}

/** Every organisation of the cluster. */
export const authClusterListOrgs = endpoint({
  id: "listClusterOrgs",
  at: "GET /api/v1/authentication/admin/cluster/orgs",
  request: ListClusterOrgsRequest,
  answers: answer(200, ListClusterOrgsResponseBody),
  errors: {
    400: errors.ListClusterOrgsResponseBody,
    401: errors.ListClusterOrgsAuthClusterResponseBody,
    403: errors.ListClusterOrgsAuthClusterResponseResponseBody,
    404: errors.ListClusterOrgsAuthClusterResponse404ResponseBody,
    409: errors.ListClusterOrgsAuthClusterResponse409ResponseBody,
    410: errors.ListClusterOrgsAuthClusterResponse410ResponseBody,
    429: errors.ListClusterOrgsAuthClusterResponse429ResponseBody,
  },
});
