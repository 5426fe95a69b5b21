import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { dateTime, type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { InvitationAnswer } from "../models/operations/accounts.ts";

export const UpdateClusterInviteRequestBody = object({
  expiresAt: optional(dateTime),
  modelIds: optional(list(string)),
  seedQuota: optional(components.ClusterInviteSeedQuota),
  seedCompute: optional(components.ClusterInviteSeedCompute),
  seedBudget: optional(components.ClusterInviteSeedBudget),
});
export interface UpdateClusterInviteRequestBody extends InputOf<typeof UpdateClusterInviteRequestBody> {}

export const UpdateClusterInviteRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: UpdateClusterInviteRequestBody,
});
export interface UpdateClusterInviteRequest extends InputOf<typeof UpdateClusterInviteRequest> {}

/** Changes the expiry or the seed settings of a pending invitation. */
export const authClusterUpdateInvite = endpoint({
  id: "updateClusterInvite",
  at: "PATCH /api/v1/authentication/admin/cluster/invitations/{id}",
  request: UpdateClusterInviteRequest,
  answers: answer(200, InvitationAnswer),
  errors: {
    400: errors.UpdateClusterInviteResponseBody,
    401: errors.UpdateClusterInviteAuthClusterResponseBody,
    403: errors.UpdateClusterInviteAuthClusterResponseResponseBody,
    404: errors.UpdateClusterInviteAuthClusterResponse404ResponseBody,
    409: errors.UpdateClusterInviteAuthClusterResponse409ResponseBody,
    410: errors.UpdateClusterInviteAuthClusterResponse410ResponseBody,
    429: errors.UpdateClusterInviteAuthClusterResponse429ResponseBody,
  },
});
