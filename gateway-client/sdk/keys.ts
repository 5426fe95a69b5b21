import { analyticsKeysCreate } from "../funcs/analyticsKeysCreate.ts";
import { analyticsKeysList } from "../funcs/analyticsKeysList.ts";
import { analyticsKeysRevoke } from "../funcs/analyticsKeysRevoke.ts";
import { group } from "../lib/group.ts";

/** Keys by which events come in. */
export class Keys extends group({
  create: analyticsKeysCreate,
  list: analyticsKeysList,
  revoke: analyticsKeysRevoke,
}) {}
