import { reposCreate } from "../funcs/reposCreate.ts";
import { reposDelete } from "../funcs/reposDelete.ts";
import { reposGet } from "../funcs/reposGet.ts";
import { reposList } from "../funcs/reposList.ts";
import { reposUpdate } from "../funcs/reposUpdate.ts";
import { group } from "../lib/group.ts";
import { Tags } from "./tags.ts";

/** Repositories of the gateway. */
export class Repos extends group({
  tags: Tags,
  list: reposList,
  create: reposCreate,
  delete: reposDelete,
  get: reposGet,
  update: reposUpdate,
}) {}
