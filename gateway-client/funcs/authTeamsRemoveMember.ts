/*
 * Declares the DELETE call that ends one membership. Three ids in the request locate the member
 * within the team and organisation, and success is a 200 with a Deletion body, not an empty
 * answer. Seven error statuses have their own schemas.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Deletion } from "../models/operations/accounts.ts";

/**
 * The path ends in memberId; without that segment and the one before it, the same path would name
 * the team itself, so keep all three ids required.
 */
export const RemoveTeamMemberRequest = object({
  orgId: string,
  teamId: string,
  memberId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RemoveTeamMemberRequest extends InputOf<typeof RemoveTeamMemberRequest> {}

/** Takes a member out of a team. */
export const authTeamsRemoveMember = endpoint({
  id: "removeTeamMember",
  at: "DELETE /api/v1/authentication/orgs/{orgId}/teams/{teamId}/members/{memberId}",
  request: RemoveTeamMemberRequest,
  answers: answer(200, Deletion),
  errors: {
    400: errors.RemoveTeamMemberResponseBody,
    401: errors.RemoveTeamMemberAuthTeamsResponseBody,
    403: errors.RemoveTeamMemberAuthTeamsResponseResponseBody,
    404: errors.RemoveTeamMemberAuthTeamsResponse404ResponseBody,
    409: errors.RemoveTeamMemberAuthTeamsResponse409ResponseBody,
    410: errors.RemoveTeamMemberAuthTeamsResponse410ResponseBody,
    429: errors.RemoveTeamMemberAuthTeamsResponse429ResponseBody,
  },
});
