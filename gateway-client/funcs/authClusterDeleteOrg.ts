/*
 * Declares the call that deletes an organisation of the cluster. Its path is that of
 * `authClusterGetOrg`, so the verb alone tells reading from deleting. The answer is a
 * `Confirmation`, not the organisation.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Confirmation } from "../models/operations/accounts.ts";

/**
 * `id` is required because it fills the path's `{id}`; `X-On-Behalf-Of` has no slot there and may
 * be left out.
 */
export const DeleteClusterOrgRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteClusterOrgRequest extends InputOf<typeof DeleteClusterOrgRequest> {}

/** Marks an organisation as deleted. */
export const authClusterDeleteOrg = endpoint({
  id: "deleteClusterOrg",
  at: "DELETE /api/v1/authentication/admin/cluster/orgs/{id}",
  request: DeleteClusterOrgRequest,
  answers: answer(200, Confirmation),
  errors: {
    400: errors.DeleteClusterOrgResponseBody,
    401: errors.DeleteClusterOrgAuthClusterResponseBody,
    403: errors.DeleteClusterOrgAuthClusterResponseResponseBody,
    404: errors.DeleteClusterOrgAuthClusterResponse404ResponseBody,
    409: errors.DeleteClusterOrgAuthClusterResponse409ResponseBody,
    410: errors.DeleteClusterOrgAuthClusterResponse410ResponseBody,
    429: errors.DeleteClusterOrgAuthClusterResponse429ResponseBody,
  },
});
