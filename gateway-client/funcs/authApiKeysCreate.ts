/*
 * Declares the call that creates a scoped API key from the settings in its body. Each listed
 * failure status has its own error shape. The 201 answer uses `ScopedApiKey`, the schema that
 * listing and updating keys answer with too.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import {
  boolean,
  type InputOf,
  integer,
  list,
  literal,
  number,
  object,
  optional,
  string,
  withDefault,
} from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

/**
 * The literal admits one `userType`, so this can name a service account and no other kind of user.
 */
export const OnBehalfOf = object({
  userType: literal("service-account"),
  serviceAccountId: string,
});
export interface OnBehalfOf extends InputOf<typeof OnBehalfOf> {}

/**
 * Rate limiting is off unless asked for. The window and the maximum have no defaults, so turning
 * it on does not fill them in here.
 */
export const CreateScopedApiKeyRequestBody = object({
  name: string,
  teamId: string,
  scopes: list(string),
  expiresIn: optional(integer),
  rateLimitEnabled: withDefault(boolean, false),
  rateLimitTimeWindow: optional(number),
  rateLimitMax: optional(number),
  onBehalfOf: optional(OnBehalfOf),
});
export interface CreateScopedApiKeyRequestBody extends InputOf<typeof CreateScopedApiKeyRequestBody> {}

/**
 * The body may be absent as a whole, but one that is given needs `name`, `teamId` and `scopes`.
 */
export const CreateScopedApiKeyRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(CreateScopedApiKeyRequestBody),
});
export interface CreateScopedApiKeyRequest extends InputOf<typeof CreateScopedApiKeyRequest> {}

/** Creates a scoped API key for one principal of a team; only this answer holds the secret. */
export const authApiKeysCreate = endpoint({
  id: "createScopedApiKey",
  at: "POST /api/v1/authentication/api-key/scoped",
  request: CreateScopedApiKeyRequest,
  answers: answer(201, ScopedApiKey),
  errors: {
    400: errors.CreateScopedApiKeyResponseBody,
    401: errors.CreateScopedApiKeyAuthApiKeysResponseBody,
    403: errors.CreateScopedApiKeyAuthApiKeysResponseResponseBody,
    404: errors.CreateScopedApiKeyAuthApiKeysResponse404ResponseBody,
    409: errors.CreateScopedApiKeyAuthApiKeysResponse409ResponseBody,
    410: errors.CreateScopedApiKeyAuthApiKeysResponse410ResponseBody,
    429: errors.CreateScopedApiKeyAuthApiKeysResponse429ResponseBody,
  },
});
