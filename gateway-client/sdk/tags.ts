import { reposTagsDelete } from "../funcs/reposTagsDelete.ts";
import { reposTagsList } from "../funcs/reposTagsList.ts";
import { group } from "../lib/group.ts";

/** A repository's image tags. */
export class Tags extends group({
  list: reposTagsList,
  delete: reposTagsDelete,
}) {}
