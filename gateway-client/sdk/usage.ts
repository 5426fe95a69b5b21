import { usageCosts } from "../funcs/usageCosts.ts";
import { usageSandbox } from "../funcs/usageSandbox.ts";
import { group } from "../lib/group.ts";

/** The use of the gateway and what it cost. */
export class Usage extends group({
  sandbox: usageSandbox,
  costs: usageCosts,
}) {}
