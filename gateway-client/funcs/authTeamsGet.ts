/*
 * Declares the GET call that reads a single team, picked by organisation id and team id. The
 * request schema feeds the path, a 200 is read as TeamAnswer, and seven error statuses each have a
 * body schema of their own.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { TeamAnswer } from "../models/operations/accounts.ts";

/**
 * The keys orgId and teamId must match the placeholders in the path, so rename them in both
 * places.
 */
export const GetTeamRequest = object({
  orgId: string,
  teamId: string,
  "X-On-Behalf-Of": optional(string),
});
/**
 * Derived from the schema of the same name, so a field added there appears here too.
 */
export interface GetTeamRequest extends InputOf<typeof GetTeamRequest> {}

/** One team. */
export const authTeamsGet = endpoint({
  id: "getTeam",
  at: "GET /api/v1/authentication/orgs/{orgId}/teams/{teamId}",
  request: GetTeamRequest,
  answers: answer(200, TeamAnswer),
  errors: {
    400: errors.GetTeamResponseBody,
    401: errors.GetTeamAuthTeamsResponseBody,
    403: errors.GetTeamAuthTeamsResponseResponseBody,
    404: errors.GetTeamAuthTeamsResponse404ResponseBody,
    409: errors.GetTeamAuthTeamsResponse409ResponseBody,
    410: errors.GetTeamAuthTeamsResponse410ResponseBody,
    429: errors.GetTeamAuthTeamsResponse429ResponseBody,
  },
});
