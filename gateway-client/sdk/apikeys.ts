import { authApiKeysCreate } from "../funcs/authApiKeysCreate.ts";
import { authApiKeysExchangeToken } from "../funcs/authApiKeysExchangeToken.ts";
import { authApiKeysList } from "../funcs/authApiKeysList.ts";
import { authApiKeysRegenerate } from "../funcs/authApiKeysRegenerate.ts";
import { authApiKeysUpdate } from "../funcs/authApiKeysUpdate.ts";
import { group } from "../lib/group.ts";

/** API keys with limited scopes. */
export class ApiKeys extends group({
  create: authApiKeysCreate,
  list: authApiKeysList,
  update: authApiKeysUpdate,
  regenerate: authApiKeysRegenerate,
  exchangeToken: authApiKeysExchangeToken,
}) {}
