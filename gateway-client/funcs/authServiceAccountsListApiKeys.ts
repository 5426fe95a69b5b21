import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

export const ListServiceAccountApiKeysRequest = object({
  orgId: string,
  saId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ListServiceAccountApiKeysRequest extends InputOf<typeof ListServiceAccountApiKeysRequest> {}

/** The API keys of a service account. */
export const authServiceAccountsListApiKeys = endpoint({
  id: "listServiceAccountApiKeys",
  at: "GET /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}/api-keys",
  request: ListServiceAccountApiKeysRequest,
  answers: answer(200, list(ScopedApiKey)),
  errors: {
    400: errors.ListServiceAccountApiKeysResponseBody,
    401: errors.ListServiceAccountApiKeysAuthServiceAccountsResponseBody,
    403: errors.ListServiceAccountApiKeysAuthServiceAccountsResponseResponseBody,
    404: errors.ListServiceAccountApiKeysAuthServiceAccountsResponse404ResponseBody,
    409: errors.ListServiceAccountApiKeysAuthServiceAccountsResponse409ResponseBody,
    410: errors.ListServiceAccountApiKeysAuthServiceAccountsResponse410ResponseBody,
    429: errors.ListServiceAccountApiKeysAuthServiceAccountsResponse429ResponseBody,
  },
});
