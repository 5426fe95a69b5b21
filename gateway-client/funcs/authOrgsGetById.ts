import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const GetOrgByIdRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetOrgByIdRequest extends InputOf<typeof GetOrgByIdRequest> {}

/** An organisation's basic record. */
export const authOrgsGetById = endpoint({
  id: "getOrgById",
  at: "GET /api/v1/authentication/orgs/{orgId}",
  request: GetOrgByIdRequest,
  security: ["bearerAuth", "sessionCookie"],
  answers: answer(200, components.BasicOrganization),
  errors: {
    400: errors.GetOrgByIdResponseBody,
    401: errors.GetOrgByIdAuthOrgsResponseBody,
    403: errors.GetOrgByIdAuthOrgsResponseResponseBody,
    404: errors.GetOrgByIdAuthOrgsResponse404ResponseBody,
    409: errors.GetOrgByIdAuthOrgsResponse409ResponseBody,
    410: errors.GetOrgByIdAuthOrgsResponse410ResponseBody,
    429: errors.GetOrgByIdAuthOrgsResponse429ResponseBody,
    500: errors.GetOrgByIdAuthOrgsResponse500ResponseBody,
  },
});
