import { flagsAuditList } from "../funcs/flagsAuditList.ts";
import { group } from "../lib/group.ts";

/** Who changed which flag. */
export class Audit extends group({
  list: flagsAuditList,
}) {}
