/*
 * Declares the error classes for failed answers of the session token exchange and the pending
 * invitation lookup, one class per operation and status. The exchange errors pass their own shape
 * to `typedError`, because their bodies can carry a list of details; the lookup errors hold only a
 * message and use `messageError`. When such an error is built, `message` becomes the error's own
 * message and `details` is copied onto the instance. Classes of equal shape are still not
 * interchangeable, since `writeError` accepts an error only for its exact class.
 */
import { list, object, optional, string, type ValueOf } from "../../lib/schema.ts";
import { messageError, typedError } from "./typed-error.ts";

/**
 * Has to stand above the class that uses it: the `extends` clause calls `typedError` while the
 * module loads, and reading a `const` before its declaration throws a ReferenceError.
 */
export const ExchangeSessionTokenDetails = object({ path: string, message: string });
/**
 * Shares its name with the constant, so a single import serves both as the runtime schema and as
 * the type.
 */
export interface ExchangeSessionTokenDetails extends ValueOf<typeof ExchangeSessionTokenDetails> {}

/** Status 400 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenResponseBody extends typedError("ExchangeSessionTokenResponseBody", {
  message: string,
  details: optional(list(ExchangeSessionTokenDetails)),
}) {}
export const ExchangeSessionTokenSessionDetails = object({ path: string, message: string });
export interface ExchangeSessionTokenSessionDetails
  extends ValueOf<typeof ExchangeSessionTokenSessionDetails> {}

/** Status 401 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenSessionResponseBody extends typedError(
  "ExchangeSessionTokenSessionResponseBody",
  { message: string, details: optional(list(ExchangeSessionTokenSessionDetails)) },
) {}
/**
 * Equal in fields to the 400 and 401 entries but a schema of its own, so a field added here alters
 * only the 403 body.
 */
export const ExchangeSessionTokenSessionResponseDetails = object({ path: string, message: string });
export interface ExchangeSessionTokenSessionResponseDetails
  extends ValueOf<typeof ExchangeSessionTokenSessionResponseDetails> {}

/** Status 403 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenSessionResponseResponseBody extends typedError(
  "ExchangeSessionTokenSessionResponseResponseBody",
  { message: string, details: optional(list(ExchangeSessionTokenSessionResponseDetails)) },
) {}
/**
 * The list of these entries is optional in the 413 body, so code that catches the error must
 * expect `details` to be undefined.
 */
export const ExchangeSessionTokenSessionResponse413Details = object({ path: string, message: string });
export interface ExchangeSessionTokenSessionResponse413Details
  extends ValueOf<typeof ExchangeSessionTokenSessionResponse413Details> {}

/** Status 413 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenSessionResponse413ResponseBody extends typedError(
  "ExchangeSessionTokenSessionResponse413ResponseBody",
  { message: string, details: optional(list(ExchangeSessionTokenSessionResponse413Details)) },
) {}
export const ExchangeSessionTokenSessionResponse429Details = object({ path: string, message: string });
export interface ExchangeSessionTokenSessionResponse429Details
  extends ValueOf<typeof ExchangeSessionTokenSessionResponse429Details> {}

/** Status 429 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenSessionResponse429ResponseBody extends typedError(
  "ExchangeSessionTokenSessionResponse429ResponseBody",
  { message: string, details: optional(list(ExchangeSessionTokenSessionResponse429Details)) },
) {}
export const ExchangeSessionTokenSessionResponse500Details = object({ path: string, message: string });
export interface ExchangeSessionTokenSessionResponse500Details
  extends ValueOf<typeof ExchangeSessionTokenSessionResponse500Details> {}

/** Status 500 of `sessionExchangeSessionToken`. */
export class ExchangeSessionTokenSessionResponse500ResponseBody extends typedError(
  "ExchangeSessionTokenSessionResponse500ResponseBody",
  { message: string, details: optional(list(ExchangeSessionTokenSessionResponse500Details)) },
) {}

/** Status 401 of `sessionGetPendingInvitation`. */
export class GetPendingInvitationResponseBody extends messageError("GetPendingInvitationResponseBody") {}
/** Status 403 of `sessionGetPendingInvitation`. */
export class GetPendingInvitationSessionResponseBody extends messageError(
  "GetPendingInvitationSessionResponseBody",
) {}
