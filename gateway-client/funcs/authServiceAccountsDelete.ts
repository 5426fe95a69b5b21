import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { Deletion } from "../models/operations/accounts.ts";

export const DeleteServiceAccountRequest = object({
  orgId: string,
  saId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteServiceAccountRequest extends InputOf<typeof DeleteServiceAccountRequest> {}

/** Removes a service account. */
export const authServiceAccountsDelete = endpoint({
  id: "deleteServiceAccount",
  at: "DELETE /api/v1/authentication/orgs/{orgId}/service-accounts/{saId}",
  request: DeleteServiceAccountRequest,
  answers: answer(200, Deletion),
  errors: {
    400: errors.DeleteServiceAccountResponseBody,
    401: errors.DeleteServiceAccountAuthServiceAccountsResponseBody,
    403: errors.DeleteServiceAccountAuthServiceAccountsResponseResponseBody,
    404: errors.DeleteServiceAccountAuthServiceAccountsResponse404ResponseBody,
    409: errors.DeleteServiceAccountAuthServiceAccountsResponse409ResponseBody,
    410: errors.DeleteServiceAccountAuthServiceAccountsResponse410ResponseBody,
    429: errors.DeleteServiceAccountAuthServiceAccountsResponse429ResponseBody,
  },
});
