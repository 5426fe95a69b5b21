import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { OrganizationRateLimit } from "../models/operations/accounts.ts";

export const GetOrgRateLimitRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetOrgRateLimitRequest extends InputOf<typeof GetOrgRateLimitRequest> {}

/** An organisation's rate limit. */
export const authOrgsGetRateLimit = endpoint({
  id: "getOrgRateLimit",
  at: "GET /api/v1/authentication/orgs/{orgId}/rate-limit",
  request: GetOrgRateLimitRequest,
  answers: answer(200, OrganizationRateLimit),
  errors: {
    400: errors.GetOrgRateLimitResponseBody,
    401: errors.GetOrgRateLimitAuthOrgsResponseBody,
    403: errors.GetOrgRateLimitAuthOrgsResponseResponseBody,
    404: errors.GetOrgRateLimitAuthOrgsResponse404ResponseBody,
    409: errors.GetOrgRateLimitAuthOrgsResponse409ResponseBody,
    410: errors.GetOrgRateLimitAuthOrgsResponse410ResponseBody,
    429: errors.GetOrgRateLimitAuthOrgsResponse429ResponseBody,
  },
});
