/*
 * Types the failures of `authApiKeyGetJwtFromKey` by status: 400 carries a list of details beside
 * its message, while 401 and 500 get their shape from messageError.
 */
import { list, object, string, type ValueOf } from "../../lib/schema.ts";
import { messageError, typedError } from "./typed-error.ts";

/**
 * Both fields are required strings; the 400 error lists these entries under `details`.
 */
export const GetJwtFromKeyDetails = object({ path: string, message: string });
export interface GetJwtFromKeyDetails extends ValueOf<typeof GetJwtFromKeyDetails> {}

/** Status 400 of `authApiKeyGetJwtFromKey`. */
export class GetJwtFromKeyResponseBody extends typedError("GetJwtFromKeyResponseBody", {
  message: string,
  details: list(GetJwtFromKeyDetails),
}) {}
/** Status 401 of `authApiKeyGetJwtFromKey`. */
export class GetJwtFromKeyAuthApiKeyResponseBody extends messageError(
  "GetJwtFromKeyAuthApiKeyResponseBody",
) {}
/** Status 500 of `authApiKeyGetJwtFromKey`. */
export class GetJwtFromKeyAuthApiKeyResponseResponseBody extends messageError(
  "GetJwtFromKeyAuthApiKeyResponseResponseBody",
) {}
