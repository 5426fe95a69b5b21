import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Deletion } from "../models/operations/accounts.ts";

export const DeleteTeamRequest = object({
  orgId: string,
  teamId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteTeamRequest extends InputOf<typeof DeleteTeamRequest> {}

/** Removes a team. */
export const authTeamsDelete = endpoint({
  id: "deleteTeam",
  at: "DELETE /api/v1/authentication/orgs/{orgId}/teams/{teamId}",
  request: DeleteTeamRequest,
  answers: answer(200, Deletion),
  errors: {
    400: errors.DeleteTeamResponseBody,
    401: errors.DeleteTeamAuthTeamsResponseBody,
    403: errors.DeleteTeamAuthTeamsResponseResponseBody,
    404: errors.DeleteTeamAuthTeamsResponse404ResponseBody,
    409: errors.DeleteTeamAuthTeamsResponse409ResponseBody,
    410: errors.DeleteTeamAuthTeamsResponse410ResponseBody,
    429: errors.DeleteTeamAuthTeamsResponse429ResponseBody,
  },
});
