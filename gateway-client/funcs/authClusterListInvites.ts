/*
 * Declares the call that lists the cluster's invitations. It shares its path with
 * `authClusterCreateInvite`, which uses POST, and it takes no filter, cursor or limit.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Invitation } from "../models/operations/accounts.ts";

export const ListClusterInvitesRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListClusterInvitesRequest extends InputOf<typeof ListClusterInvitesRequest> {}

/**
 * The list comes wrapped in an object, so callers read `invitations` and not the answer itself.
 * The 400 entry uses a shape of this same name from `errors`; dropping the prefix there would put
 * the success schema in its place.
 */
export const ListClusterInvitesResponseBody = object({
  invitations: list(Invitation),
});
export interface ListClusterInvitesResponseBody extends ValueOf<typeof ListClusterInvitesResponseBody> {}

/** The cluster's invitations. */
export const authClusterListInvites = endpoint({
  id: "listClusterInvites",
  at: "GET /api/v1/authentication/admin/cluster/invitations",
  request: ListClusterInvitesRequest,
  answers: answer(200, ListClusterInvitesResponseBody),
  errors: {
    400: errors.ListClusterInvitesResponseBody,
    401: errors.ListClusterInvitesAuthClusterResponseBody,
    403: errors.ListClusterInvitesAuthClusterResponseResponseBody,
    404: errors.ListClusterInvitesAuthClusterResponse404ResponseBody,
    409: errors.ListClusterInvitesAuthClusterResponse409ResponseBody,
    410: errors.ListClusterInvitesAuthClusterResponse410ResponseBody,
    429: errors.ListClusterInvitesAuthClusterResponse429ResponseBody,
  },
});
