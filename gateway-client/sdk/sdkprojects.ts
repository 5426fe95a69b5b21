import { flagsProjectsCreate } from "../funcs/flagsProjectsCreate.ts";
import { flagsProjectsDelete } from "../funcs/flagsProjectsDelete.ts";
import { flagsProjectsGet } from "../funcs/flagsProjectsGet.ts";
import { flagsProjectsList } from "../funcs/flagsProjectsList.ts";
import { flagsProjectsUpdate } from "../funcs/flagsProjectsUpdate.ts";
import { group } from "../lib/group.ts";

/** Projects that hold flags. */
export class SDKProjects extends group({
  list: flagsProjectsList,
  create: flagsProjectsCreate,
  delete: flagsProjectsDelete,
  get: flagsProjectsGet,
  update: flagsProjectsUpdate,
}) {}
