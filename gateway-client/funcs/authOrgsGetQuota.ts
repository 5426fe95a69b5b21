import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { OrganizationQuota } from "../models/operations/accounts.ts";

export const GetOrgQuotaRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetOrgQuotaRequest extends InputOf<typeof GetOrgQuotaRequest> {}

/** An organisation's usage quota. */
export const authOrgsGetQuota = endpoint({
  id: "getOrgQuota",
  at: "GET /api/v1/authentication/orgs/{orgId}/quota",
  request: GetOrgQuotaRequest,
  answers: answer(200, OrganizationQuota),
  errors: {
    400: errors.GetOrgQuotaResponseBody,
    401: errors.GetOrgQuotaAuthOrgsResponseBody,
    403: errors.GetOrgQuotaAuthOrgsResponseResponseBody,
    404: errors.GetOrgQuotaAuthOrgsResponse404ResponseBody,
    409: errors.GetOrgQuotaAuthOrgsResponse409ResponseBody,
    410: errors.GetOrgQuotaAuthOrgsResponse410ResponseBody,
    429: errors.GetOrgQuotaAuthOrgsResponse429ResponseBody,
  },
});
