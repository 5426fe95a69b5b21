import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ServiceAccount } from "../models/operations/accounts.ts";

export const GetServiceAccountRequest = object({
  orgId: string,
  saId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetServiceAccountRequest extends InputOf<typeof GetServiceAccountRequest> {}

export const GetServiceAccountTeams = object({
  id: string,
  teamId: string,
});
export interface GetServiceAccountTeams extends ValueOf<typeof GetServiceAccountTeams> {}

export const GetServiceAccountResponseBody = object({
  serviceAccount: ServiceAccount,
  teams: list(GetServiceAccountTeams),
});
export interface GetServiceAccountResponseBody extends ValueOf<typeof GetServiceAccountResponseBody> {}

/** One service account with its teams. */
export const authServiceAccountsGet = endpoint({
  id: "getServiceAccount",
  at: "GET /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}",
  request: GetServiceAccountRequest,
  answers: answer(200, GetServiceAccountResponseBody),
  errors: {
    400: errors.GetServiceAccountResponseBody,
    401: errors.GetServiceAccountAuthServiceAccountsResponseBody,
    403: errors.GetServiceAccountAuthServiceAccountsResponseResponseBody,
    404: errors.GetServiceAccountAuthServiceAccountsResponse404ResponseBody,
    409: errors.GetServiceAccountAuthServiceAccountsResponse409ResponseBody,
    410: errors.GetServiceAccountAuthServiceAccountsResponse410ResponseBody,
    429: errors.GetServiceAccountAuthServiceAccountsResponse429ResponseBody,
  },
});
