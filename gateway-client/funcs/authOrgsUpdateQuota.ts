import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { boolean, type InputOf, integer, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { OrganizationQuota, QuotaPeriod } from "../models/operations/accounts.ts";

export const UpdateOrgQuotaRequestBody = object({
  quotaEnabled: optional(boolean),
  quotaPeriod: optional(QuotaPeriod),
  quotaMax: optional(integer),
});
export interface UpdateOrgQuotaRequestBody extends InputOf<typeof UpdateOrgQuotaRequestBody> {}

export const UpdateOrgQuotaRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(UpdateOrgQuotaRequestBody),
});
export interface UpdateOrgQuotaRequest extends InputOf<typeof UpdateOrgQuotaRequest> {}

/** Sets an organisation's usage quota. */
export const authOrgsUpdateQuota = endpoint({
  id: "updateOrgQuota",
  at: "PATCH /api/v1/authentication/orgs/{orgId}/quota",
  request: UpdateOrgQuotaRequest,
  answers: answer(200, OrganizationQuota),
  errors: {
    400: errors.UpdateOrgQuotaResponseBody,
    401: errors.UpdateOrgQuotaAuthOrgsResponseBody,
    403: errors.UpdateOrgQuotaAuthOrgsResponseResponseBody,
    404: errors.UpdateOrgQuotaAuthOrgsResponse404ResponseBody,
    409: errors.UpdateOrgQuotaAuthOrgsResponse409ResponseBody,
    410: errors.UpdateOrgQuotaAuthOrgsResponse410ResponseBody,
    429: errors.UpdateOrgQuotaAuthOrgsResponse429ResponseBody,
  },
});
