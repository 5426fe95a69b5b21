import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Member } from "../models/operations/accounts.ts";

export const AddTeamMemberRequestBody = object({
  userId: string,
});
export interface AddTeamMemberRequestBody extends InputOf<typeof AddTeamMemberRequestBody> {}

export const AddTeamMemberRequest = object({
  orgId: string,
  teamId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(AddTeamMemberRequestBody),
});
export interface AddTeamMemberRequest extends InputOf<typeof AddTeamMemberRequest> {}

export const AddTeamMemberResponseBody = object({
  member: Member,
});
export interface AddTeamMemberResponseBody extends ValueOf<typeof AddTeamMemberResponseBody> {}

/** Puts a user or a service account into a team. */
export const authTeamsAddMember = endpoint({
  id: "addTeamMember",
  at: "POST /api/v1/authentication/orgs/{orgId}/teams/{teamId}/members",
  request: AddTeamMemberRequest,
  answers: answer(201, AddTeamMemberResponseBody),
  errors: {
    400: errors.AddTeamMemberResponseBody,
    401: errors.AddTeamMemberAuthTeamsResponseBody,
    403: errors.AddTeamMemberAuthTeamsResponseResponseBody,
    404: errors.AddTeamMemberAuthTeamsResponse404ResponseBody,
    409: errors.AddTeamMemberAuthTeamsResponse409ResponseBody,
    410: errors.AddTeamMemberAuthTeamsResponse410ResponseBody,
    429: errors.AddTeamMemberAuthTeamsResponse429ResponseBody,
  },
});
