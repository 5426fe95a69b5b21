import { analyticsCapture } from "../funcs/analyticsCapture.ts";
import { analyticsQuery } from "../funcs/analyticsQuery.ts";
import { group } from "../lib/group.ts";
import { Events } from "./events.ts";
import { Keys } from "./keys.ts";
import { Projects } from "./projects.ts";
import { Visitors } from "./visitors.ts";

/** Product analytics: events, and questions about them. */
export class Analytics extends group({
  projects: Projects,
  keys: Keys,
  events: Events,
  visitors: Visitors,
  capture: analyticsCapture,
  query: analyticsQuery,
}) {}
