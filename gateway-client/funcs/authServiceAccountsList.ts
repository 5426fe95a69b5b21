import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ServiceAccount } from "../models/operations/accounts.ts";

export const ListServiceAccountsRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ListServiceAccountsRequest extends InputOf<typeof ListServiceAccountsRequest> {}

export const ListServiceAccountsResponseBody = object({
  serviceAccounts: list(ServiceAccount),
});
export interface ListServiceAccountsResponseBody extends ValueOf<typeof ListServiceAccountsResponseBody> {}

/** The service accounts of an organisation. */
export const authServiceAccountsList = endpoint({
  id: "listServiceAccounts",
  at: "GET /api/v1/authentication/orgs/{orgId}/service-accounts",
  request: ListServiceAccountsRequest,
  answers: answer(200, ListServiceAccountsResponseBody),
  errors: {
    400: errors.ListServiceAccountsResponseBody,
    401: errors.ListServiceAccountsAuthServiceAccountsResponseBody,
    403: errors.ListServiceAccountsAuthServiceAccountsResponseResponseBody,
    404: errors.ListServiceAccountsAuthServiceAccountsResponse404ResponseBody,
    409: errors.ListServiceAccountsAuthServiceAccountsResponse409ResponseBody,
    410: errors.ListServiceAccountsAuthServiceAccountsResponse410ResponseBody,
    429: errors.ListServiceAccountsAuthServiceAccountsResponse429ResponseBody,
  },
});
