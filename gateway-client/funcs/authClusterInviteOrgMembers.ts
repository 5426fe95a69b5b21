/*
 * Declares the call that invites a batch of people into one organisation. The request holds the
 * organisation's id and a list of rows; the answer holds a list of results with a status in each.
 * Unlike the other cluster calls, it names `sessionCookie` as its security.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  enumeration,
  type InputOf,
  list,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const Role = enumeration({ Member: "member", Admin: "admin" });
export type Role = InputOf<typeof Role>;

/**
 * A row with just an address gets the role "member", while `resend` stays unset.
 */
export const Invitations = object({
  email: string,
  role: withDefault(Role, "member"),
  resend: optional(boolean),
});
export interface Invitations extends InputOf<typeof Invitations> {}

export const InviteClusterOrgMembersRequestBody = object({
  invitations: list(Invitations),
});
export interface InviteClusterOrgMembersRequestBody
  extends InputOf<typeof InviteClusterOrgMembersRequestBody> {}

/**
 * The body is required here, unlike the one for creating a cluster invitation.
 */
export const InviteClusterOrgMembersRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: InviteClusterOrgMembersRequestBody,
});
export interface InviteClusterOrgMembersRequest extends InputOf<typeof InviteClusterOrgMembersRequest> {}

/**
 * These are outcomes of single rows, not of the call: a 200 can carry "email_failed" beside
 * "sent", so a caller has to look at the status of each row.
 */
export const InviteClusterOrgMembersStatus = enumeration({
  Sent: "sent",
  EmailFailed: "email_failed",
  AlreadyInvited: "already_invited",
  AlreadyMember: "already_member",
  Error: "error",
});
export type InviteClusterOrgMembersStatus = ValueOf<typeof InviteClusterOrgMembersStatus>;

/**
 * `email` tells which invitee a result is about. `invitationId` and `message` can both be missing,
 * whatever the status.
 */
export const Results = object({
  email: string,
  status: InviteClusterOrgMembersStatus,
  invitationId: optional(string),
  message: optional(string),
});
export interface Results extends ValueOf<typeof Results> {}

export const InviteClusterOrgMembersResponseBody = object({
  results: list(Results),
});
export interface InviteClusterOrgMembersResponseBody
  extends ValueOf<typeof InviteClusterOrgMembersResponseBody> {}

/** Invites people into another organisation, with one result for each row. */
export const authClusterInviteOrgMembers = endpoint({
  id: "inviteClusterOrgMembers",
  at: "POST /api/v1/authentication/admin/cluster/orgs/{id}/invitations",
  request: InviteClusterOrgMembersRequest,
  security: ["sessionCookie"],
  answers: answer(200, InviteClusterOrgMembersResponseBody),
  errors: {
    400: errors.InviteClusterOrgMembersResponseBody,
    401: errors.InviteClusterOrgMembersAuthClusterResponseBody,
    403: errors.InviteClusterOrgMembersAuthClusterResponseResponseBody,
    404: errors.InviteClusterOrgMembersAuthClusterResponse404ResponseBody,
    409: errors.InviteClusterOrgMembersAuthClusterResponse409ResponseBody,
    410: errors.InviteClusterOrgMembersAuthClusterResponse410ResponseBody,
    429: errors.InviteClusterOrgMembersAuthClusterResponse429ResponseBody,
  },
});
