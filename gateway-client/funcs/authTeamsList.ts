/*
 * Declares the GET call that lists the teams under one organisation. The request supplies the
 * organisation id for the path, and a 200 body is an object that wraps the list. Error statuses
 * map to schemas one by one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Team } from "../models/operations/accounts.ts";

/**
 * Only orgId has a placeholder in the path; the other key is optional and may be left out.
 */
export const ListTeamsRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ListTeamsRequest extends InputOf<typeof ListTeamsRequest> {}

/**
 * The list sits under the key teams, so callers read result.teams rather than a bare array.
 */
export const ListTeamsResponseBody = object({
  teams: list(Team),
});
/**
 * Uses ValueOf, where the request type uses InputOf, because this describes data that comes back.
 */
export interface ListTeamsResponseBody extends ValueOf<typeof ListTeamsResponseBody> {}

/** The teams of an organisation. */
export const authTeamsList = endpoint({
  id: "listTeams",
  at: "GET /api/v1/authentication/orgs/{orgId}/teams",
  request: ListTeamsRequest,
  answers: answer(200, ListTeamsResponseBody),
  errors: {
    400: errors.ListTeamsResponseBody,
    401: errors.ListTeamsAuthTeamsResponseBody,
    403: errors.ListTeamsAuthTeamsResponseResponseBody,
    404: errors.ListTeamsAuthTeamsResponse404ResponseBody,
    409: errors.ListTeamsAuthTeamsResponse409ResponseBody,
    410: errors.ListTeamsAuthTeamsResponse410ResponseBody,
    429: errors.ListTeamsAuthTeamsResponse429ResponseBody,
  },
});
