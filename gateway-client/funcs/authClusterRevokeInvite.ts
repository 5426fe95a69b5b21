import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Confirmation } from "../models/operations/accounts.ts";

export const RevokeClusterInviteRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RevokeClusterInviteRequest extends InputOf<typeof RevokeClusterInviteRequest> {}

/** Withdraws an invitation. */
export const authClusterRevokeInvite = endpoint({
  id: "revokeClusterInvite",
  at: "DELETE /api/v1/authentication/admin/cluster/invitations/{id}",
  request: RevokeClusterInviteRequest,
  answers: answer(200, Confirmation),
  errors: {
    400: errors.RevokeClusterInviteResponseBody,
    401: errors.RevokeClusterInviteAuthClusterResponseBody,
    403: errors.RevokeClusterInviteAuthClusterResponseResponseBody,
    404: errors.RevokeClusterInviteAuthClusterResponse404ResponseBody,
    409: errors.RevokeClusterInviteAuthClusterResponse409ResponseBody,
    410: errors.RevokeClusterInviteAuthClusterResponse410ResponseBody,
    429: errors.RevokeClusterInviteAuthClusterResponse429ResponseBody,
  },
});
