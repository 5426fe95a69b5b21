import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { boolean, type InputOf, integer, nullable, number, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";
import { OrganizationRateLimit } from "../models/operations/accounts.ts";

export const UpdateOrgRateLimitRequestBody = object({
  rateLimitEnabled: optional(boolean),
  rateLimitTimeWindow: optional(number),
  rateLimitMax: optional(nullable(integer)),
});
export interface UpdateOrgRateLimitRequestBody extends InputOf<typeof UpdateOrgRateLimitRequestBody> {}

export const UpdateOrgRateLimitRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
  RequestBody: optional(UpdateOrgRateLimitRequestBody),
});
export interface UpdateOrgRateLimitRequest extends InputOf<typeof UpdateOrgRateLimitRequest> {}

/** Sets an organisation's rate limit. */
export const authOrgsUpdateRateLimit = endpoint({
  id: "updateOrgRateLimit",
  at: "PATCH /api/v1/authentication/orgs/{orgId}/rate-limit",
  request: UpdateOrgRateLimitRequest,
  answers: answer(200, OrganizationRateLimit),
  errors: {
    400: errors.UpdateOrgRateLimitResponseBody,
    401: errors.UpdateOrgRateLimitAuthOrgsResponseBody,
    403: errors.UpdateOrgRateLimitAuthOrgsResponseResponseBody,
    404: errors.UpdateOrgRateLimitAuthOrgsResponse404ResponseBody,
    409: errors.UpdateOrgRateLimitAuthOrgsResponse409ResponseBody,
    410: errors.UpdateOrgRateLimitAuthOrgsResponse410ResponseBody,
    429: errors.UpdateOrgRateLimitAuthOrgsResponse429ResponseBody,
  },
});
