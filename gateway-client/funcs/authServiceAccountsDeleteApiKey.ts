import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Deletion } from "../models/operations/accounts.ts";

export const DeleteServiceAccountApiKeyRequest = object({
  orgId: string,
  saId: string,
  keyId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteServiceAccountApiKeyRequest
  extends InputOf<typeof DeleteServiceAccountApiKeyRequest> {}

/** Removes an API key of a service account. */
export const authServiceAccountsDeleteApiKey = endpoint({
  id: "deleteServiceAccountApiKey",
  at: "DELETE /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}/api-keys/{keyId}",
  request: DeleteServiceAccountApiKeyRequest,
  answers: answer(200, Deletion),
  errors: {
    400: errors.DeleteServiceAccountApiKeyResponseBody,
    401: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponseBody,
    403: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponseResponseBody,
    404: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody,
    409: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody,
    410: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody,
    429: errors.DeleteServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody,
  },
});
