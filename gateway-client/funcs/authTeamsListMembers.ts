/*
 * Declares the GET call that lists who belongs to one team. Both ids go into the path, the 200
 * body wraps the list in an object, and the seven listed error statuses have separate schemas.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Member } from "../models/operations/accounts.ts";

/**
 * Both ids are required because the path names the team beneath its organisation: orgId "o1" and
 * teamId "t1" give orgs/o1/teams/t1/members.
 */
export const ListTeamMembersRequest = object({
  orgId: string,
  teamId: string,
  "X-On-Behalf-Of": optional(string),
});
/**
 * Shares its name with the schema, so one import brings both the value and the type.
 */
export interface ListTeamMembersRequest extends InputOf<typeof ListTeamMembersRequest> {}

/**
 * An answer without the members key does not fit this schema; a team with nobody in it is an empty
 * list.
 */
export const ListTeamMembersResponseBody = object({
  members: list(Member),
});
export interface ListTeamMembersResponseBody extends ValueOf<typeof ListTeamMembersResponseBody> {}

/** The members of a team. */
export const authTeamsListMembers = endpoint({
  id: "listTeamMembers",
  at: "GET /api/v1/authentication/orgs/{orgId}/teams/{teamId}/members",
  request: ListTeamMembersRequest,
  answers: answer(200, ListTeamMembersResponseBody),
  errors: {
    400: errors.ListTeamMembersResponseBody,
    401: errors.ListTeamMembersAuthTeamsResponseBody,
    403: errors.ListTeamMembersAuthTeamsResponseResponseBody,
    404: errors.ListTeamMembersAuthTeamsResponse404ResponseBody,
    409: errors.ListTeamMembersAuthTeamsResponse409ResponseBody,
    410: errors.ListTeamMembersAuthTeamsResponse410ResponseBody,
    429: errors.ListTeamMembersAuthTeamsResponse429ResponseBody,
  },
});
