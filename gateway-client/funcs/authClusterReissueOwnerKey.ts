import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { ScopedApiKey } from "../models/operations/accounts.ts";

export const ReissueOwnerKeyRequestBody = object({
  userId: optional(string),
  teamId: optional(string),
});
export interface ReissueOwnerKeyRequestBody extends InputOf<typeof ReissueOwnerKeyRequestBody> {}

export const ReissueOwnerKeyRequest = object({
  id: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(ReissueOwnerKeyRequestBody),
});
export interface ReissueOwnerKeyRequest extends InputOf<typeof ReissueOwnerKeyRequest> {}

export const ReissueOwnerKeyResponseBody = object({
  message: string,
  userId: string,
  apiKey: ScopedApiKey,
});
export interface ReissueOwnerKeyResponseBody extends ValueOf<typeof ReissueOwnerKeyResponseBody> {}

/** Issues a new owner key for an organisation that has lost its credential. */
export const authClusterReissueOwnerKey = endpoint({
  id: "reissueOwnerKey",
  at: "POST /api/v1/authentication/admin/cluster/orgs/{id}/owner-key",
  request: ReissueOwnerKeyRequest,
  answers: answer(201, ReissueOwnerKeyResponseBody),
  errors: {
    400: errors.ReissueOwnerKeyResponseBody,
    401: errors.ReissueOwnerKeyAuthClusterResponseBody,
    403: errors.ReissueOwnerKeyAuthClusterResponseResponseBody,
    404: errors.ReissueOwnerKeyAuthClusterResponse404ResponseBody,
    409: errors.ReissueOwnerKeyAuthClusterResponse409ResponseBody,
    410: errors.ReissueOwnerKeyAuthClusterResponse410ResponseBody,
    429: errors.ReissueOwnerKeyAuthClusterResponse429ResponseBody,
  },
});
