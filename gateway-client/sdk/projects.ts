import { analyticsProjectsArchive } from "../funcs/analyticsProjectsArchive.ts";
import { analyticsProjectsCreate } from "../funcs/analyticsProjectsCreate.ts";
import { analyticsProjectsGet } from "../funcs/analyticsProjectsGet.ts";
import { analyticsProjectsList } from "../funcs/analyticsProjectsList.ts";
import { analyticsProjectsUpdate } from "../funcs/analyticsProjectsUpdate.ts";
import { group } from "../lib/group.ts";

/** Projects that collect events. */
export class Projects extends group({
  create: analyticsProjectsCreate,
  list: analyticsProjectsList,
  get: analyticsProjectsGet,
  update: analyticsProjectsUpdate,
  archive: analyticsProjectsArchive,
}) {}
