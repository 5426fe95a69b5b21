import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

export const UpdateOrganizationRequest = object({
  orgId: string,
  "X-On-Behalf-Of": optional(string),
  UpdateOrganizationBody: components.UpdateOrganizationBody,
});
export interface UpdateOrganizationRequest extends InputOf<typeof UpdateOrganizationRequest> {}

/** Changes an organisation's name, logo or metadata. */
export const authOrgsUpdate = endpoint({
  id: "updateOrganization",
  at: "PATCH /api/v1/authentication/orgs/{orgId}",
  request: UpdateOrganizationRequest,
  security: ["bearerAuth", "sessionCookie"],
  answers: answer(200, components.BasicOrganization),
  errors: {
    400: errors.UpdateOrganizationResponseBody,
    401: errors.UpdateOrganizationAuthOrgsResponseBody,
    403: errors.UpdateOrganizationAuthOrgsResponseResponseBody,
    404: errors.UpdateOrganizationAuthOrgsResponse404ResponseBody,
    409: errors.UpdateOrganizationAuthOrgsResponse409ResponseBody,
    410: errors.UpdateOrganizationAuthOrgsResponse410ResponseBody,
    413: errors.UpdateOrganizationAuthOrgsResponse413ResponseBody,
    429: errors.UpdateOrganizationAuthOrgsResponse429ResponseBody,
    500: errors.UpdateOrganizationAuthOrgsResponse500ResponseBody,
  },
});
