/*
 * Declares the call that looks up an invitation by its token. The token is a member of the request
 * with no slot in the path.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, nullable, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const GetClusterInviteInfoRequest = object({
  token: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetClusterInviteInfoRequest extends InputOf<typeof GetClusterInviteInfoRequest> {}

/**
 * The two nullable fields fit an invitation created without an address or a suggested name.
 * `expiresAt` stays a string, so parse it before comparing times. The 400 shape in `errors` has
 * this same name, so the `errors.` prefix is what keeps success and failure apart below.
 */
export const GetClusterInviteInfoResponseBody = object({
  email: nullable(string),
  suggestedOrgName: nullable(string),
  expiresAt: string,
});
export interface GetClusterInviteInfoResponseBody extends ValueOf<typeof GetClusterInviteInfoResponseBody> {}

/** What an invitation says of itself, by its token; needs no credential. */
export const authClusterInviteInfo = endpoint({
  id: "getClusterInviteInfo",
  at: "GET /api/v1/authentication/cluster-invite/info",
  request: GetClusterInviteInfoRequest,
  answers: answer(200, GetClusterInviteInfoResponseBody),
  errors: {
    400: errors.GetClusterInviteInfoResponseBody,
    401: errors.GetClusterInviteInfoAuthClusterResponseBody,
    403: errors.GetClusterInviteInfoAuthClusterResponseResponseBody,
    404: errors.GetClusterInviteInfoAuthClusterResponse404ResponseBody,
    409: errors.GetClusterInviteInfoAuthClusterResponse409ResponseBody,
    410: errors.GetClusterInviteInfoAuthClusterResponse410ResponseBody,
    429: errors.GetClusterInviteInfoAuthClusterResponse429ResponseBody,
  },
});
