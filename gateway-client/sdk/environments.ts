import { sandboxEnvironmentsCreate } from "../funcs/sandboxEnvironmentsCreate.ts";
import { sandboxEnvironmentsDelete } from "../funcs/sandboxEnvironmentsDelete.ts";
import { sandboxEnvironmentsGet } from "../funcs/sandboxEnvironmentsGet.ts";
import { sandboxEnvironmentsList } from "../funcs/sandboxEnvironmentsList.ts";
import { sandboxEnvironmentsRunSetup } from "../funcs/sandboxEnvironmentsRunSetup.ts";
import { sandboxEnvironmentsUpdate } from "../funcs/sandboxEnvironmentsUpdate.ts";
import { group } from "../lib/group.ts";

/** What a session starts with: variables, repositories and a set-up script. */
export class Environments extends group({
  list: sandboxEnvironmentsList,
  create: sandboxEnvironmentsCreate,
  get: sandboxEnvironmentsGet,
  update: sandboxEnvironmentsUpdate,
  delete: sandboxEnvironmentsDelete,
  runSetup: sandboxEnvironmentsRunSetup,
}) {}
