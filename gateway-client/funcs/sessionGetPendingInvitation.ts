/*
 * Describes the call that asks which invitation is pending for the holder of the session cookie.
 * The answer wraps one nullable invitation, which is one of two shapes told apart by their type
 * field. A 401 and a 403 have separate error classes.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  type InputOf,
  literal,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
} from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const GetPendingInvitationRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface GetPendingInvitationRequest extends InputOf<typeof GetPendingInvitationRequest> {}

export const Invitation1 = object({
  type: literal("organization"),
  id: string,
});
export interface Invitation1 extends ValueOf<typeof Invitation1> {}

export const Invitation2 = object({
  type: literal("cluster"),
  token: string,
});
export interface Invitation2 extends ValueOf<typeof Invitation2> {}

/**
 * The literal in type selects the member: "organization" leads to a shape with an id, "cluster" to
 * one with a token. Check type before reading either field.
 */
export const GetPendingInvitationInvitation = tagged("type", Invitation1, Invitation2);
/**
 * A type alias is needed here, because an interface can't extend a union.
 */
export type GetPendingInvitationInvitation = ValueOf<typeof GetPendingInvitationInvitation>;

/**
 * Nullable but not optional: with no invitation waiting, the field is null.
 */
export const GetPendingInvitationResponseBody = object({
  invitation: nullable(GetPendingInvitationInvitation),
});
export interface GetPendingInvitationResponseBody extends ValueOf<typeof GetPendingInvitationResponseBody> {}

/** The invitation that waits for the signed-in person. */
export const sessionGetPendingInvitation = endpoint({
  id: "getPendingInvitation",
  at: "GET /api/v1/authentication/pending-invitation",
  request: GetPendingInvitationRequest,
  security: ["sessionCookie"],
  answers: answer(200, GetPendingInvitationResponseBody),
  errors: {
    401: errors.GetPendingInvitationResponseBody,
    403: errors.GetPendingInvitationSessionResponseBody,
  },
});
