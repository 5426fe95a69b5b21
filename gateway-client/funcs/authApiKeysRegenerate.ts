/*
 * Declares the call that replaces a key's secret. The answer has its own schema,
 * `RegeneratedApiKey`, instead of the `ScopedApiKey` that create, list and update answer with, so
 * code written for those should not assume the same fields.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { RegeneratedApiKey } from "../models/operations/accounts.ts";

/**
 * The key is named in the body, since the path has no slot for it.
 */
export const RegenerateScopedApiKeyRequestBody = object({
  keyId: string,
});
export interface RegenerateScopedApiKeyRequestBody
  extends InputOf<typeof RegenerateScopedApiKeyRequestBody> {}

/**
 * The schema lets the body be left out; once there is one, `keyId` is required in it.
 */
export const RegenerateScopedApiKeyRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(RegenerateScopedApiKeyRequestBody),
});
export interface RegenerateScopedApiKeyRequest extends InputOf<typeof RegenerateScopedApiKeyRequest> {}

/** Gives an API key a new secret, which only this answer holds. */
export const authApiKeysRegenerate = endpoint({
  id: "regenerateScopedApiKey",
  at: "POST /api/v1/authentication/api-key/scoped/regenerate",
  request: RegenerateScopedApiKeyRequest,
  answers: answer(200, RegeneratedApiKey),
  errors: {
    400: errors.RegenerateScopedApiKeyResponseBody,
    401: errors.RegenerateScopedApiKeyAuthApiKeysResponseBody,
    403: errors.RegenerateScopedApiKeyAuthApiKeysResponseResponseBody,
    404: errors.RegenerateScopedApiKeyAuthApiKeysResponse404ResponseBody,
    409: errors.RegenerateScopedApiKeyAuthApiKeysResponse409ResponseBody,
    410: errors.RegenerateScopedApiKeyAuthApiKeysResponse410ResponseBody,
    429: errors.RegenerateScopedApiKeyAuthApiKeysResponse429ResponseBody,
  },
});
