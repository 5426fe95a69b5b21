import { trackingExperimentsCreate } from "../funcs/trackingExperimentsCreate.ts";
import { trackingExperimentsDelete } from "../funcs/trackingExperimentsDelete.ts";
import { trackingExperimentsGet } from "../funcs/trackingExperimentsGet.ts";
import { trackingExperimentsGetByName } from "../funcs/trackingExperimentsGetByName.ts";
import { trackingExperimentsSearch } from "../funcs/trackingExperimentsSearch.ts";
import { group } from "../lib/group.ts";

/** Experiments, which hold runs. */
export class Experiments extends group({
  create: trackingExperimentsCreate,
  search: trackingExperimentsSearch,
  get: trackingExperimentsGet,
  getByName: trackingExperimentsGetByName,
  delete: trackingExperimentsDelete,
}) {}
