import { authServiceAccountsCreate } from "../funcs/authServiceAccountsCreate.ts";
import { authServiceAccountsDelete } from "../funcs/authServiceAccountsDelete.ts";
import { authServiceAccountsDeleteApiKey } from "../funcs/authServiceAccountsDeleteApiKey.ts";
import { authServiceAccountsGet } from "../funcs/authServiceAccountsGet.ts";
import { authServiceAccountsList } from "../funcs/authServiceAccountsList.ts";
import { authServiceAccountsListApiKeys } from "../funcs/authServiceAccountsListApiKeys.ts";
import { authServiceAccountsRegenerateApiKey } from "../funcs/authServiceAccountsRegenerateApiKey.ts";
import { authServiceAccountsUpdateApiKey } from "../funcs/authServiceAccountsUpdateApiKey.ts";
import { group } from "../lib/group.ts";

/** Accounts of programs. */
export class ServiceAccounts extends group({
  create: authServiceAccountsCreate,
  list: authServiceAccountsList,
  get: authServiceAccountsGet,
  delete: authServiceAccountsDelete,
  listApiKeys: authServiceAccountsListApiKeys,
  updateApiKey: authServiceAccountsUpdateApiKey,
  deleteApiKey: authServiceAccountsDeleteApiKey,
  regenerateApiKey: authServiceAccountsRegenerateApiKey,
}) {}
