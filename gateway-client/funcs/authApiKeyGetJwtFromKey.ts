/*
 * Declares the older token exchange. It shares `TokenExchange` and `ExchangedToken` with
 * `authApiKeysExchangeToken`, but its path says `api-key` where the other says `api-keys`, and it
 * lists 500 where the other lists 403 to 429.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ExchangedToken, TokenExchange } from "../models/operations/accounts.ts";

/**
 * The quotes are needed because the name contains hyphens.
 */
export const GetJwtFromKeyRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TokenExchange,
});
export interface GetJwtFromKeyRequest extends InputOf<typeof GetJwtFromKeyRequest> {}

/** Trades an API key for a signed token on the older path; use `authApiKeysExchangeToken`. */
export const authApiKeyGetJwtFromKey = endpoint({
  id: "getJwtFromKey",
  at: "POST /api/v1/authentication/api-key/exchange-token",
  request: GetJwtFromKeyRequest,
  answers: answer(200, ExchangedToken),
  errors: {
    400: errors.GetJwtFromKeyResponseBody,
    401: errors.GetJwtFromKeyAuthApiKeyResponseBody,
    500: errors.GetJwtFromKeyAuthApiKeyResponseResponseBody,
  },
});
