import { flagsArchive } from "../funcs/flagsArchive.ts";
import { flagsCreate } from "../funcs/flagsCreate.ts";
import { flagsDelete } from "../funcs/flagsDelete.ts";
import { flagsGet } from "../funcs/flagsGet.ts";
import { flagsList } from "../funcs/flagsList.ts";
import { flagsSetEnvironmentState } from "../funcs/flagsSetEnvironmentState.ts";
import { flagsUnarchive } from "../funcs/flagsUnarchive.ts";
import { flagsUpdate } from "../funcs/flagsUpdate.ts";
import { group } from "../lib/group.ts";
import { Audit } from "./audit.ts";
import { SDKEnvironments } from "./sdkenvironments.ts";
import { SDKProjects } from "./sdkprojects.ts";

/** Feature flags. */
export class Flags extends group({
  projects: SDKProjects,
  audit: Audit,
  environments: SDKEnvironments,
  list: flagsList,
  create: flagsCreate,
  delete: flagsDelete,
  get: flagsGet,
  update: flagsUpdate,
  archive: flagsArchive,
  setEnvironmentState: flagsSetEnvironmentState,
  unarchive: flagsUnarchive,
}) {}
