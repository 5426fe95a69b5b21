/*
 * Declares the PATCH call that changes a team's name and answers with the team in the same shape
 * as the single-team read. The ids choose the team, and the new naming goes in RequestBody.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Naming, TeamAnswer } from "../models/operations/accounts.ts";

/**
 * RequestBody is optional here, so a request with ids alone satisfies the type. It has no
 * placeholder in the path, unlike orgId and teamId.
 */
export const UpdateTeamRequest = object({
  orgId: string,
  teamId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(Naming),
});
export interface UpdateTeamRequest extends InputOf<typeof UpdateTeamRequest> {}

/** Renames a team. */
export const authTeamsUpdate = endpoint({
  id: "updateTeam",
  at: "PATCH /api/v1/authentication/orgs/{orgId}/teams/{teamId}",
  request: UpdateTeamRequest,
  answers: answer(200, TeamAnswer),
  errors: {
    400: errors.UpdateTeamResponseBody,
    401: errors.UpdateTeamAuthTeamsResponseBody,
    403: errors.UpdateTeamAuthTeamsResponseResponseBody,
    404: errors.UpdateTeamAuthTeamsResponse404ResponseBody,
    409: errors.UpdateTeamAuthTeamsResponse409ResponseBody,
    410: errors.UpdateTeamAuthTeamsResponse410ResponseBody,
    429: errors.UpdateTeamAuthTeamsResponse429ResponseBody,
  },
});
