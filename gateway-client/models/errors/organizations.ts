/*
 * Declares the error classes for the refusals of the `authOrgs…` operations, one for each pair of
 * operation and status, on bases that `messageError` and `typedError` build as the module loads.
 * The operations share the statuses 400, 401, 403, 404, 409, 410 and 429; `authOrgsGetById` adds
 * 500, and `authOrgsUpdate` adds 413 and 500. The plain `ResponseBody` suffix means 400,
 * `AuthOrgsResponseBody` 401 and `AuthOrgsResponseResponseBody` 403, while later statuses appear
 * as numbers in the name. Only the 400 answer of `authOrgsUpdate` declares a field besides the
 * message, which is why it alone uses `typedError`.
 */
import { list, object, optional, string, type ValueOf } from "../../lib/schema.ts";
import { messageError, typedError } from "./typed-error.ts";

/** Status 400 of `authOrgsGetById`. */
export class GetOrgByIdResponseBody extends messageError("GetOrgByIdResponseBody") {}
/** Status 401 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponseBody extends messageError("GetOrgByIdAuthOrgsResponseBody") {}
/** Status 403 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponseResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponse404ResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponse409ResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponse410ResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponse410ResponseBody",
) {}
/** Status 429 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponse429ResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponse429ResponseBody",
) {}
/** Status 500 of `authOrgsGetById`. */
export class GetOrgByIdAuthOrgsResponse500ResponseBody extends messageError(
  "GetOrgByIdAuthOrgsResponse500ResponseBody",
) {}

/** Status 400 of `authOrgsGetQuota`. */
export class GetOrgQuotaResponseBody extends messageError("GetOrgQuotaResponseBody") {}
/** Status 401 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponseBody extends messageError("GetOrgQuotaAuthOrgsResponseBody") {}
/** Status 403 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponseResponseBody extends messageError(
  "GetOrgQuotaAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponse404ResponseBody extends messageError(
  "GetOrgQuotaAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponse409ResponseBody extends messageError(
  "GetOrgQuotaAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponse410ResponseBody extends messageError(
  "GetOrgQuotaAuthOrgsResponse410ResponseBody",
) {}
/** Status 429 of `authOrgsGetQuota`. */
export class GetOrgQuotaAuthOrgsResponse429ResponseBody extends messageError(
  "GetOrgQuotaAuthOrgsResponse429ResponseBody",
) {}

/** Status 400 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitResponseBody extends messageError("GetOrgRateLimitResponseBody") {}
/** Status 401 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponseBody",
) {}
/** Status 403 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponseResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponse404ResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponse409ResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponse410ResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponse410ResponseBody",
) {}
/** Status 429 of `authOrgsGetRateLimit`. */
export class GetOrgRateLimitAuthOrgsResponse429ResponseBody extends messageError(
  "GetOrgRateLimitAuthOrgsResponse429ResponseBody",
) {}

/** Status 400 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaResponseBody extends messageError("UpdateOrgQuotaResponseBody") {}
/** Status 401 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponseBody extends messageError("UpdateOrgQuotaAuthOrgsResponseBody") {}
/** Status 403 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponseResponseBody extends messageError(
  "UpdateOrgQuotaAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponse404ResponseBody extends messageError(
  "UpdateOrgQuotaAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponse409ResponseBody extends messageError(
  "UpdateOrgQuotaAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponse410ResponseBody extends messageError(
  "UpdateOrgQuotaAuthOrgsResponse410ResponseBody",
) {}
/** Status 429 of `authOrgsUpdateQuota`. */
export class UpdateOrgQuotaAuthOrgsResponse429ResponseBody extends messageError(
  "UpdateOrgQuotaAuthOrgsResponse429ResponseBody",
) {}

/** Status 400 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitResponseBody extends messageError("UpdateOrgRateLimitResponseBody") {}
/** Status 401 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponseBody",
) {}
/** Status 403 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponseResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponse404ResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponse409ResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponse410ResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponse410ResponseBody",
) {}
/** Status 429 of `authOrgsUpdateRateLimit`. */
export class UpdateOrgRateLimitAuthOrgsResponse429ResponseBody extends messageError(
  "UpdateOrgRateLimitAuthOrgsResponse429ResponseBody",
) {}

/**
 * One entry of the `details` list in the 400 answer of `authOrgsUpdate`, with the same two
 * required strings as `InviteClusterOrgMembersDetails`. Despite its general name it serves this
 * one error. `index.ts` passes it on through `export *`, so the name has to be unique among the
 * modules listed there: a second `Details` would make the export ambiguous. It must also stay
 * above `UpdateOrganizationResponseBody`, which reads it while the module loads.
 */
export const Details = object({ path: string, message: string });
/**
 * Carries the schema's name in the type namespace and takes its members from it, so changing the
 * constant changes both what the error class declares and what callers see in its entries.
 */
export interface Details extends ValueOf<typeof Details> {}

/** Status 400 of `authOrgsUpdate`. */
export class UpdateOrganizationResponseBody extends typedError("UpdateOrganizationResponseBody", {
  message: string,
  details: optional(list(Details)),
}) {}
/** Status 401 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponseBody",
) {}
/** Status 403 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponseResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponseResponseBody",
) {}
/** Status 404 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse404ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse404ResponseBody",
) {}
/** Status 409 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse409ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse409ResponseBody",
) {}
/** Status 410 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse410ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse410ResponseBody",
) {}
/** Status 413 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse413ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse413ResponseBody",
) {}
/** Status 429 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse429ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse429ResponseBody",
) {}
/** Status 500 of `authOrgsUpdate`. */
export class UpdateOrganizationAuthOrgsResponse500ResponseBody extends messageError(
  "UpdateOrganizationAuthOrgsResponse500ResponseBody",
) {}
