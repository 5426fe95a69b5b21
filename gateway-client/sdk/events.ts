import { analyticsEventsSearch } from "../funcs/analyticsEventsSearch.ts";
import { group } from "../lib/group.ts";

/** The events of a project. */
export class Events extends group({
  search: analyticsEventsSearch,
}) {}
