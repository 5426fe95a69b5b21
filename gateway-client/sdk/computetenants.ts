import { computeTenantsGetComputeTenant } from "../funcs/computeTenantsGetComputeTenant.ts";
import { computeTenantsListComputeTenants } from "../funcs/computeTenantsListComputeTenants.ts";
import { computeTenantsPutComputeTenant } from "../funcs/computeTenantsPutComputeTenant.ts";
import { group } from "../lib/group.ts";

/** Which organisations may compute, and how much. */
export class ComputeTenants extends group({
  listComputeTenants: computeTenantsListComputeTenants,
  getComputeTenant: computeTenantsGetComputeTenant,
  putComputeTenant: computeTenantsPutComputeTenant,
}) {}
