import { authApiKeyGetJwtFromKey } from "../funcs/authApiKeyGetJwtFromKey.ts";
import { group } from "../lib/group.ts";

/** An older way to trade an API key for a token. */
export class ApiKey extends group({
  getJwtFromKey: authApiKeyGetJwtFromKey,
}) {}
