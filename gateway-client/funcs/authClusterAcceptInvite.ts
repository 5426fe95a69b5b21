/*
 * Declares the call that accepts a cluster invitation. The caller sends the invitation's token
 * with details of the account and organisation to set up, and gets back the user, the organisation
 * and possibly an API key. `authClusterInviteInfo` also takes a token, but just reads what the
 * invitation says.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  extensible,
  type InputOf,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
} from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

/**
 * `token`, `email` and `orgName` are the required fields. `password` and `passwordless` are both
 * optional, and the schema ties neither to the other.
 */
export const AcceptClusterInviteRequestBody = object({
  token: string,
  email: string,
  name: optional(string),
  password: optional(string),
  orgName: string,
  orgSlug: optional(string),
  logo: optional(string),
  passwordless: optional(boolean),
  issueApiKey: optional(boolean),
});
export interface AcceptClusterInviteRequestBody extends InputOf<typeof AcceptClusterInviteRequestBody> {}

export const AcceptClusterInviteRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(AcceptClusterInviteRequestBody),
});
export interface AcceptClusterInviteRequest extends InputOf<typeof AcceptClusterInviteRequest> {}

/**
 * Built with `extensible`, not `object`: `id` is the one field named here, and an answer may hold
 * more.
 */
export const User = extensible({
  id: string,
});
export interface User extends ValueOf<typeof User> {}

export const Organization = extensible({
  id: string,
  slug: string,
});
export interface Organization extends ValueOf<typeof Organization> {}

/**
 * `apiKey` can be null, so check it before use; the other three fields are not nullable.
 */
export const AcceptClusterInviteResponseBody = object({
  message: string,
  user: User,
  organization: Organization,
  apiKey: nullable(ScopedApiKey),
});
export interface AcceptClusterInviteResponseBody extends ValueOf<typeof AcceptClusterInviteResponseBody> {}

/** Takes up an invitation and sets up its organisation; needs no credential. */
export const authClusterAcceptInvite = endpoint({
  id: "acceptClusterInvite",
  at: "POST /api/v1/authentication/cluster-invite/accept",
  request: AcceptClusterInviteRequest,
  answers: answer(200, AcceptClusterInviteResponseBody),
  errors: {
    400: errors.AcceptClusterInviteResponseBody,
    401: errors.AcceptClusterInviteAuthClusterResponseBody,
    403: errors.AcceptClusterInviteAuthClusterResponseResponseBody,
    404: errors.AcceptClusterInviteAuthClusterResponse404ResponseBody,
    409: errors.AcceptClusterInviteAuthClusterResponse409ResponseBody,
    410: errors.AcceptClusterInviteAuthClusterResponse410ResponseBody,
    429: errors.AcceptClusterInviteAuthClusterResponse429ResponseBody,
    503: errors.AcceptClusterInviteAuthClusterResponse503ResponseBody,
  },
});
