import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Naming, TeamAnswer } from "../models/operations/accounts.ts";

export const CreateTeamRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(Naming),
});
export interface CreateTeamRequest extends InputOf<typeof CreateTeamRequest> {}

/** Creates a team. */
export const authTeamsCreate = endpoint({
  id: "createTeam",
  at: "POST /api/v1/authentication/orgs/{orgId}/teams",
  request: CreateTeamRequest,
  answers: answer(201, TeamAnswer),
  errors: {
    400: errors.CreateTeamResponseBody,
    401: errors.CreateTeamAuthTeamsResponseBody,
    403: errors.CreateTeamAuthTeamsResponseResponseBody,
    404: errors.CreateTeamAuthTeamsResponse404ResponseBody,
    409: errors.CreateTeamAuthTeamsResponse409ResponseBody,
    410: errors.CreateTeamAuthTeamsResponse410ResponseBody,
    429: errors.CreateTeamAuthTeamsResponse429ResponseBody,
  },
});
