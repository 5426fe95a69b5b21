import { permissionsLlmCheck } from "../funcs/permissionsLlmCheck.ts";
import { permissionsLlmGrant } from "../funcs/permissionsLlmGrant.ts";
import { permissionsLlmRevoke } from "../funcs/permissionsLlmRevoke.ts";
import { group } from "../lib/group.ts";

/** Roles on the objects of the model service. */
export class SDKLlm extends group({
  grant: permissionsLlmGrant,
  revoke: permissionsLlmRevoke,
  check: permissionsLlmCheck,
}) {}
