import { authOrgsGetById } from "../funcs/authOrgsGetById.ts";
import { authOrgsGetQuota } from "../funcs/authOrgsGetQuota.ts";
import { authOrgsGetRateLimit } from "../funcs/authOrgsGetRateLimit.ts";
import { authOrgsUpdate } from "../funcs/authOrgsUpdate.ts";
import { authOrgsUpdateQuota } from "../funcs/authOrgsUpdateQuota.ts";
import { authOrgsUpdateRateLimit } from "../funcs/authOrgsUpdateRateLimit.ts";
import { group } from "../lib/group.ts";

/** An organisation's record, quota and rate limit. */
export class Orgs extends group({
  getById: authOrgsGetById,
  update: authOrgsUpdate,
  getQuota: authOrgsGetQuota,
  updateQuota: authOrgsUpdateQuota,
  getRateLimit: authOrgsGetRateLimit,
  updateRateLimit: authOrgsUpdateRateLimit,
}) {}
