/*
 * Describes the call that trades a session cookie for a token meant for one audience. The request
 * nests the audience under RequestBody, and the 200 is declared with its headers beside the body.
 * Six error statuses are each tied to an error class of their own.
 */
import { answerWithHeaders, headers } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { dateTime, type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

export const ExchangeSessionTokenRequestBody = object({
  audience: string,
});
export interface ExchangeSessionTokenRequestBody extends InputOf<typeof ExchangeSessionTokenRequestBody> {}

export const ExchangeSessionTokenRequest = object({
  "X-On-Behalf-Of": optional(string),
  RequestBody: ExchangeSessionTokenRequestBody,
});
export interface ExchangeSessionTokenRequest extends InputOf<typeof ExchangeSessionTokenRequest> {}

/**
 * This is the body of the 200. The errors module has a class of the same name that stands for the
 * 400, so keep the errors prefix there. The expiry goes through the dateTime schema, not the plain
 * string one.
 */
export const ExchangeSessionTokenResponseBody = object({
  token: string,
  expiresAt: dateTime,
});
export interface ExchangeSessionTokenResponseBody extends ValueOf<typeof ExchangeSessionTokenResponseBody> {}

/**
 * The endpoint uses answerWithHeaders, so callers find the token under Result, next to Headers.
 */
export const ExchangeSessionTokenResponse = object({
  Headers: headers,
  Result: ExchangeSessionTokenResponseBody,
});
export interface ExchangeSessionTokenResponse extends ValueOf<typeof ExchangeSessionTokenResponse> {}

/** Trades the signed-in session for an access token. */
export const sessionExchangeSessionToken = endpoint({
  id: "exchangeSessionToken",
  at: "POST /api/v1/authentication/session/exchange-token",
  request: ExchangeSessionTokenRequest,
  security: ["sessionCookie"],
  answers: answerWithHeaders(200, ExchangeSessionTokenResponse),
  errors: {
    400: errors.ExchangeSessionTokenResponseBody,
    401: errors.ExchangeSessionTokenSessionResponseBody,
    403: errors.ExchangeSessionTokenSessionResponseResponseBody,
    413: errors.ExchangeSessionTokenSessionResponse413ResponseBody,
    429: errors.ExchangeSessionTokenSessionResponse429ResponseBody,
    500: errors.ExchangeSessionTokenSessionResponse500ResponseBody,
  },
});
