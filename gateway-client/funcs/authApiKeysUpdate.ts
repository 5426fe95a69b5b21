/*
 * Declares the call that changes a scoped API key. The key is named by `keyId` in the body, and
 * the verb is POST on a path ending in `update`. The answer is a `ScopedApiKey`.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { boolean, type InputOf, list, number, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

/**
 * `scopes` is required even when just the name changes, so a caller has to send the list along.
 * `rateLimitEnabled` is plainly optional here, whereas creation defaults it to false: leaving it
 * out of an update sends no value instead of false.
 */
export const UpdateScopedApiKeyRequestBody = object({
  keyId: string,
  scopes: list(string),
  name: optional(string),
  rateLimitEnabled: optional(boolean),
  rateLimitTimeWindow: optional(number),
  rateLimitMax: optional(number),
});
export interface UpdateScopedApiKeyRequestBody extends InputOf<typeof UpdateScopedApiKeyRequestBody> {}

export const UpdateScopedApiKeyRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(UpdateScopedApiKeyRequestBody),
});
export interface UpdateScopedApiKeyRequest extends InputOf<typeof UpdateScopedApiKeyRequest> {}

/** Changes the scopes, name and rate limit of an API key. */
export const authApiKeysUpdate = endpoint({
  id: "updateScopedApiKey",
  at: "POST /api/v1/authentication/api-key/scoped/update",
  request: UpdateScopedApiKeyRequest,
  answers: answer(200, ScopedApiKey),
  errors: {
    400: errors.UpdateScopedApiKeyResponseBody,
    401: errors.UpdateScopedApiKeyAuthApiKeysResponseBody,
    403: errors.UpdateScopedApiKeyAuthApiKeysResponseResponseBody,
    404: errors.UpdateScopedApiKeyAuthApiKeysResponse404ResponseBody,
    409: errors.UpdateScopedApiKeyAuthApiKeysResponse409ResponseBody,
    410: errors.UpdateScopedApiKeyAuthApiKeysResponse410ResponseBody,
    429: errors.UpdateScopedApiKeyAuthApiKeysResponse429ResponseBody,
  },
});
