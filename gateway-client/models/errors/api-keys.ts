import { messageError } from "./typed-error.ts";

/** Status 400 of `authApiKeysCreate`. */
export class CreateScopedApiKeyResponseBody extends messageError("CreateScopedApiKeyResponseBody") {}
/** Status 401 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponseBody",
) {}
/** Status 403 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponseResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponseResponseBody",
) {}
/** Status 404 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponse404ResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponse404ResponseBody",
) {}
/** Status 409 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponse409ResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponse409ResponseBody",
) {}
/** Status 410 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponse410ResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponse410ResponseBody",
) {}
/** Status 429 of `authApiKeysCreate`. */
export class CreateScopedApiKeyAuthApiKeysResponse429ResponseBody extends messageError(
  "CreateScopedApiKeyAuthApiKeysResponse429ResponseBody",
) {}

/** Status 400 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenResponseBody extends messageError("ExchangeApiKeyTokenResponseBody") {}
/** Status 401 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponseBody",
) {}
/** Status 403 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponseResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponseResponseBody",
) {}
/** Status 404 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponse404ResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponse404ResponseBody",
) {}
/** Status 409 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponse409ResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponse409ResponseBody",
) {}
/** Status 410 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponse410ResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponse410ResponseBody",
) {}
/** Status 429 of `authApiKeysExchangeToken`. */
export class ExchangeApiKeyTokenAuthApiKeysResponse429ResponseBody extends messageError(
  "ExchangeApiKeyTokenAuthApiKeysResponse429ResponseBody",
) {}

/** Status 400 of `authApiKeysList`. */
export class ListScopedApiKeysResponseBody extends messageError("ListScopedApiKeysResponseBody") {}
/** Status 401 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponseBody",
) {}
/** Status 403 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponseResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponseResponseBody",
) {}
/** Status 404 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponse404ResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponse404ResponseBody",
) {}
/** Status 409 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponse409ResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponse409ResponseBody",
) {}
/** Status 410 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponse410ResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponse410ResponseBody",
) {}
/** Status 429 of `authApiKeysList`. */
export class ListScopedApiKeysAuthApiKeysResponse429ResponseBody extends messageError(
  "ListScopedApiKeysAuthApiKeysResponse429ResponseBody",
) {}

/** Status 400 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyResponseBody extends messageError("RegenerateScopedApiKeyResponseBody") {}
/** Status 401 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponseBody",
) {}
/** Status 403 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponseResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponseResponseBody",
) {}
/** Status 404 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponse404ResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponse404ResponseBody",
) {}
/** Status 409 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponse409ResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponse409ResponseBody",
) {}
/** Status 410 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponse410ResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponse410ResponseBody",
) {}
/** Status 429 of `authApiKeysRegenerate`. */
export class RegenerateScopedApiKeyAuthApiKeysResponse429ResponseBody extends messageError(
  "RegenerateScopedApiKeyAuthApiKeysResponse429ResponseBody",
) {}

/** Status 400 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyResponseBody extends messageError("UpdateScopedApiKeyResponseBody") {}
/** Status 401 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponseBody",
) {}
/** Status 403 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponseResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponseResponseBody",
) {}
/** Status 404 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponse404ResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponse404ResponseBody",
) {}
/** Status 409 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponse409ResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponse409ResponseBody",
) {}
/** Status 410 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponse410ResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponse410ResponseBody",
) {}
/** Status 429 of `authApiKeysUpdate`. */
export class UpdateScopedApiKeyAuthApiKeysResponse429ResponseBody extends messageError(
  "UpdateScopedApiKeyAuthApiKeysResponse429ResponseBody",
) {}
