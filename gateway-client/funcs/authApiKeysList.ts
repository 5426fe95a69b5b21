/*
 * Declares the call that lists scoped API keys, optionally narrowed by organisation and team. It
 * shares its path with key creation, and the verb tells them apart.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

/**
 * All three members are optional, so an empty request is valid. There is no cursor or limit among
 * them, and the answer is a bare list rather than a page object.
 */
export const ListScopedApiKeysRequest = object({
  orgId: optional(string),
  teamId: optional(string),
  "X-On-Behalf-Of": optional(string),
});
export interface ListScopedApiKeysRequest extends InputOf<typeof ListScopedApiKeysRequest> {}

/** The scoped API keys that the caller may see, without their secrets. */
export const authApiKeysList = endpoint({
  id: "listScopedApiKeys",
  at: "GET /api/v1/authentication/api-key/scoped",
  request: ListScopedApiKeysRequest,
  answers: answer(200, list(ScopedApiKey)),
  errors: {
    400: errors.ListScopedApiKeysResponseBody,
    401: errors.ListScopedApiKeysAuthApiKeysResponseBody,
    403: errors.ListScopedApiKeysAuthApiKeysResponseResponseBody,
    404: errors.ListScopedApiKeysAuthApiKeysResponse404ResponseBody,
    409: errors.ListScopedApiKeysAuthApiKeysResponse409ResponseBody,
    410: errors.ListScopedApiKeysAuthApiKeysResponse410ResponseBody,
    429: errors.ListScopedApiKeysAuthApiKeysResponse429ResponseBody,
  },
});
