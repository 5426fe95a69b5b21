import { trackingRunsCreate } from "../funcs/trackingRunsCreate.ts";
import { trackingRunsDelete } from "../funcs/trackingRunsDelete.ts";
import { trackingRunsDeleteTag } from "../funcs/trackingRunsDeleteTag.ts";
import { trackingRunsGet } from "../funcs/trackingRunsGet.ts";
import { trackingRunsGetMetricHistory } from "../funcs/trackingRunsGetMetricHistory.ts";
import { trackingRunsLogBatch } from "../funcs/trackingRunsLogBatch.ts";
import { trackingRunsLogInputs } from "../funcs/trackingRunsLogInputs.ts";
import { trackingRunsLogMetric } from "../funcs/trackingRunsLogMetric.ts";
import { trackingRunsLogParameter } from "../funcs/trackingRunsLogParameter.ts";
import { trackingRunsRestore } from "../funcs/trackingRunsRestore.ts";
import { trackingRunsSearch } from "../funcs/trackingRunsSearch.ts";
import { trackingRunsSetTag } from "../funcs/trackingRunsSetTag.ts";
import { trackingRunsUpdate } from "../funcs/trackingRunsUpdate.ts";
import { group } from "../lib/group.ts";

/** The runs of experiments, with what they recorded. */
export class Runs extends group({
  create: trackingRunsCreate,
  get: trackingRunsGet,
  search: trackingRunsSearch,
  update: trackingRunsUpdate,
  delete: trackingRunsDelete,
  restore: trackingRunsRestore,
  logMetric: trackingRunsLogMetric,
  logParameter: trackingRunsLogParameter,
  setTag: trackingRunsSetTag,
  deleteTag: trackingRunsDeleteTag,
  logBatch: trackingRunsLogBatch,
  logInputs: trackingRunsLogInputs,
  getMetricHistory: trackingRunsGetMetricHistory,
}) {}
