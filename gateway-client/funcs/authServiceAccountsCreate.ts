import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Naming, ServiceAccount } from "../models/operations/accounts.ts";

export const CreateServiceAccountRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(Naming),
});
export interface CreateServiceAccountRequest extends InputOf<typeof CreateServiceAccountRequest> {}

export const CreateServiceAccountResponseBody = object({
  serviceAccount: ServiceAccount,
});
export interface CreateServiceAccountResponseBody extends ValueOf<typeof CreateServiceAccountResponseBody> {}

/** Creates a service account in an organisation. */
export const authServiceAccountsCreate = endpoint({
  id: "createServiceAccount",
  at: "POST /api/v1/authentication/orgs/{orgId}/service-accounts",
  request: CreateServiceAccountRequest,
  answers: answer(201, CreateServiceAccountResponseBody),
  errors: {
    400: errors.CreateServiceAccountResponseBody,
    401: errors.CreateServiceAccountAuthServiceAccountsResponseBody,
    403: errors.CreateServiceAccountAuthServiceAccountsResponseResponseBody,
    404: errors.CreateServiceAccountAuthServiceAccountsResponse404ResponseBody,
    409: errors.CreateServiceAccountAuthServiceAccountsResponse409ResponseBody,
    410: errors.CreateServiceAccountAuthServiceAccountsResponse410ResponseBody,
    429: errors.CreateServiceAccountAuthServiceAccountsResponse429ResponseBody,
  },
});
