import { analyticsVisitorsSearch } from "../funcs/analyticsVisitorsSearch.ts";
import { group } from "../lib/group.ts";

/** The people behind a project's events. */
export class Visitors extends group({
  search: analyticsVisitorsSearch,
}) {}
