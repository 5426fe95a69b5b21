import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { RegeneratedApiKey } from "../models/operations/accounts.ts";

export const RegenerateServiceAccountApiKeyRequest = object({
  orgId: string,
  saId: string,
  keyId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface RegenerateServiceAccountApiKeyRequest
  extends InputOf<typeof RegenerateServiceAccountApiKeyRequest> {}

/** Gives a service account's API key a new secret. */
export const authServiceAccountsRegenerateApiKey = endpoint({
  id: "regenerateServiceAccountApiKey",
  at: "POST /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}/api-keys/{keyId}/regenerate",
  request: RegenerateServiceAccountApiKeyRequest,
  answers: answer(200, RegeneratedApiKey),
  errors: {
    400: errors.RegenerateServiceAccountApiKeyResponseBody,
    401: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponseBody,
    403: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody,
    404: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody,
    409: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody,
    410: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody,
    429: errors.RegenerateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody,
  },
});
