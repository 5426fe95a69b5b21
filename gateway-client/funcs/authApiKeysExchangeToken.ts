/*
 * Declares the exchange of an API key for a token, the one that the older
 * `authApiKeyGetJwtFromKey` points callers to. Input and answer schemas are the same for both, so
 * a change to either schema reaches both calls.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ExchangedToken, TokenExchange } from "../models/operations/accounts.ts";

/**
 * Unlike the requests that create, regenerate or update a key, this one requires its body;
 * `X-On-Behalf-Of` may be left out.
 */
export const ExchangeApiKeyTokenRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: TokenExchange,
});
export interface ExchangeApiKeyTokenRequest extends InputOf<typeof ExchangeApiKeyTokenRequest> {}

/** Trades an API key for a signed token that expires. */
export const authApiKeysExchangeToken = endpoint({
  id: "exchangeApiKeyToken",
  at: "POST /api/v1/authentication/api-keys/exchange-token",
  request: ExchangeApiKeyTokenRequest,
  answers: answer(200, ExchangedToken),
  errors: {
    400: errors.ExchangeApiKeyTokenResponseBody,
    401: errors.ExchangeApiKeyTokenAuthApiKeysResponseBody,
    403: errors.ExchangeApiKeyTokenAuthApiKeysResponseResponseBody,
    404: errors.ExchangeApiKeyTokenAuthApiKeysResponse404ResponseBody,
    409: errors.ExchangeApiKeyTokenAuthApiKeysResponse409ResponseBody,
    410: errors.ExchangeApiKeyTokenAuthApiKeysResponse410ResponseBody,
    429: errors.ExchangeApiKeyTokenAuthApiKeysResponse429ResponseBody,
  },
});
