import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  list,
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const UpdateServiceAccountApiKeyRequestBody = object({
  scopes: list(string),
  name: optional(string),
  rateLimitEnabled: optional(boolean),
  rateLimitTimeWindow: optional(number),
  rateLimitMax: optional(number),
});
export interface UpdateServiceAccountApiKeyRequestBody
  extends InputOf<typeof UpdateServiceAccountApiKeyRequestBody> {}

export const UpdateServiceAccountApiKeyRequest = object({
  orgId: string,
  saId: string,
  keyId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(UpdateServiceAccountApiKeyRequestBody),
});
export interface UpdateServiceAccountApiKeyRequest
  extends InputOf<typeof UpdateServiceAccountApiKeyRequest> {}

export const UpdateServiceAccountApiKeyResponseBody = object({
  id: string,
  updated: boolean,
});
export interface UpdateServiceAccountApiKeyResponseBody
  extends ValueOf<typeof UpdateServiceAccountApiKeyResponseBody> {}

/** Changes the scopes, name and rate limit of a service account's API key. */
export const authServiceAccountsUpdateApiKey = endpoint({
  id: "updateServiceAccountApiKey",
  at: "PATCH /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}/api-keys/{keyId}",
  request: UpdateServiceAccountApiKeyRequest,
  answers: answer(200, UpdateServiceAccountApiKeyResponseBody),
  errors: {
    400: errors.UpdateServiceAccountApiKeyResponseBody,
    401: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponseBody,
    403: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody,
    404: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody,
    409: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody,
    410: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody,
    429: errors.UpdateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody,
  },
});
