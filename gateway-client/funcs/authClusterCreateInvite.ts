/*
 * Declares the call that creates an invitation for a new organisation. Listing invitations uses
 * the same path with GET, while accepting one goes through `authClusterAcceptInvite`, on a path
 * outside `admin`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, integer, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";
import { InvitationAnswer } from "../models/operations/accounts.ts";

/**
 * Every field is optional, so an empty body is valid: an invitation need not name an address,
 * which fits the nullable `email` that `authClusterInviteInfo` answers with. The three `seed`
 * members are independent in this schema, so one can be given without the others.
 */
export const CreateClusterInviteRequestBody = object({
  email: optional(string),
  suggestedOrgName: optional(string),
  expiresInDays: optional(integer),
  modelIds: optional(list(string)),
  seedQuota: optional(components.ClusterInviteSeedQuota),
  seedCompute: optional(components.ClusterInviteSeedCompute),
  seedBudget: optional(components.ClusterInviteSeedBudget),
});
export interface CreateClusterInviteRequestBody extends InputOf<typeof CreateClusterInviteRequestBody> {}

/**
 * The body may also be left out as a whole, so a request with no members passes.
 */
export const CreateClusterInviteRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(CreateClusterInviteRequestBody),
});
export interface CreateClusterInviteRequest extends InputOf<typeof CreateClusterInviteRequest> {}

/** Creates an invitation that sets up a new organisation when it is accepted. */
export const authClusterCreateInvite = endpoint({
  id: "createClusterInvite",
  at: "POST /api/v1/authentication/admin/cluster/invitations",
  request: CreateClusterInviteRequest,
  answers: answer(200, InvitationAnswer),
  errors: {
    400: errors.CreateClusterInviteResponseBody,
    401: errors.CreateClusterInviteAuthClusterResponseBody,
    403: errors.CreateClusterInviteAuthClusterResponseResponseBody,
    404: errors.CreateClusterInviteAuthClusterResponse404ResponseBody,
    409: errors.CreateClusterInviteAuthClusterResponse409ResponseBody,
    410: errors.CreateClusterInviteAuthClusterResponse410ResponseBody,
    429: errors.CreateClusterInviteAuthClusterResponse429ResponseBody,
  },
});
