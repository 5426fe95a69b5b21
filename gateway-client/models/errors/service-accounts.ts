import { messageError } from "./typed-error.ts";

/** Status 400 of `authServiceAccountsCreate`. */
export class CreateServiceAccountResponseBody extends messageError("CreateServiceAccountResponseBody") {}
/** Status 401 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponseResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponse404ResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponse409ResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponse410ResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsCreate`. */
export class CreateServiceAccountAuthServiceAccountsResponse429ResponseBody extends messageError(
  "CreateServiceAccountAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountResponseBody extends messageError("DeleteServiceAccountResponseBody") {}
/** Status 401 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponseResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponse404ResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponse409ResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponse410ResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsDelete`. */
export class DeleteServiceAccountAuthServiceAccountsResponse429ResponseBody extends messageError(
  "DeleteServiceAccountAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyResponseBody extends messageError(
  "DeleteServiceAccountApiKeyResponseBody",
) {}
/** Status 401 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponseResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsDeleteApiKey`. */
export class DeleteServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody extends messageError(
  "DeleteServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsGet`. */
export class GetServiceAccountResponseBody extends messageError("GetServiceAccountResponseBody") {}
/** Status 401 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponseResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponse404ResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponse409ResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponse410ResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsGet`. */
export class GetServiceAccountAuthServiceAccountsResponse429ResponseBody extends messageError(
  "GetServiceAccountAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysResponseBody extends messageError(
  "ListServiceAccountApiKeysResponseBody",
) {}
/** Status 401 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponseResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponse404ResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponse409ResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponse410ResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsListApiKeys`. */
export class ListServiceAccountApiKeysAuthServiceAccountsResponse429ResponseBody extends messageError(
  "ListServiceAccountApiKeysAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsList`. */
export class ListServiceAccountsResponseBody extends messageError("ListServiceAccountsResponseBody") {}
/** Status 401 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponseResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponse404ResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponse409ResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponse410ResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsList`. */
export class ListServiceAccountsAuthServiceAccountsResponse429ResponseBody extends messageError(
  "ListServiceAccountsAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyResponseBody",
) {}
/** Status 401 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsRegenerateApiKey`. */
export class RegenerateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody extends messageError(
  "RegenerateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody",
) {}

/** Status 400 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyResponseBody extends messageError(
  "UpdateServiceAccountApiKeyResponseBody",
) {}
/** Status 401 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponseBody",
) {}
/** Status 403 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponseResponseBody",
) {}
/** Status 404 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponse404ResponseBody",
) {}
/** Status 409 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponse409ResponseBody",
) {}
/** Status 410 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponse410ResponseBody",
) {}
/** Status 429 of `authServiceAccountsUpdateApiKey`. */
export class UpdateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody extends messageError(
  "UpdateServiceAccountApiKeyAuthServiceAccountsResponse429ResponseBody",
) {}
