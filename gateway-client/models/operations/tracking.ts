/*
 * Holds the small bodies that calls about experiments and runs send and receive. Calls whose
 * bodies look alike share one schema: a bare id, a run with a key and a value, an empty object, or
 * a wrapper around a component. The full `Run` and `Experiment` come from the components, so their
 * fields are changed there.
 */
import { enumeration, type InputOf, object, string, type ValueOf } from "../../lib/schema.ts";
import * as components from "../../models/components/index.ts";

/**
 * Serves in both directions: it is the answer to creating an experiment and the request for
 * deleting one.
 */
export const ExperimentReference = object({
  experiment_id: string,
});
export interface ExperimentReference extends InputOf<typeof ExperimentReference> {}
export {
  ExperimentReference as TrackingExperimentsCreateResponseBody,
  ExperimentReference as TrackingExperimentsDeleteRequestBody,
};

export const ViewType = enumeration({ ActiveOnly: "ACTIVE_ONLY", DeletedOnly: "DELETED_ONLY", All: "ALL" });
export type ViewType = InputOf<typeof ViewType>;
export { ViewType as RunViewType };

export const RunReference = object({
  run_id: string,
});
export interface RunReference extends InputOf<typeof RunReference> {}
export { RunReference as TrackingRunsDeleteRequestBody, RunReference as TrackingRunsRestoreRequestBody };

/**
 * `value` is a string for parameters and tags alike, so a number has to be turned into text first,
 * 0.1 into "0.1" for example.
 */
export const RunEntry = object({
  run_id: string,
  key: string,
  value: string,
});
export interface RunEntry extends InputOf<typeof RunEntry> {}
export { RunEntry as TrackingRunsLogParameterRequestBody, RunEntry as TrackingRunsSetTagRequestBody };

/**
 * Nine calls answer with no declared fields. If one of them gains a field, it needs a schema of
 * its own, or the other eight would change with it.
 */
export const EmptyAnswer = object({});
export type EmptyAnswer = ValueOf<typeof EmptyAnswer>;
export {
  EmptyAnswer as TrackingExperimentsDeleteResponseBody,
  EmptyAnswer as TrackingRunsDeleteResponseBody,
  EmptyAnswer as TrackingRunsDeleteTagResponseBody,
  EmptyAnswer as TrackingRunsLogBatchResponseBody,
  EmptyAnswer as TrackingRunsLogInputsResponseBody,
  EmptyAnswer as TrackingRunsLogMetricResponseBody,
  EmptyAnswer as TrackingRunsLogParameterResponseBody,
  EmptyAnswer as TrackingRunsRestoreResponseBody,
  EmptyAnswer as TrackingRunsSetTagResponseBody,
};

/**
 * The run sits one level down, so callers read `answer.run` and not the answer itself.
 */
export const RunAnswer = object({
  run: components.Run,
});
export interface RunAnswer extends ValueOf<typeof RunAnswer> {}
export { RunAnswer as TrackingRunsCreateResponseBody, RunAnswer as TrackingRunsGetResponseBody };

export const ExperimentAnswer = object({
  experiment: components.Experiment,
});
export interface ExperimentAnswer extends ValueOf<typeof ExperimentAnswer> {}
export {
  ExperimentAnswer as TrackingExperimentsGetByNameResponseBody,
  ExperimentAnswer as TrackingExperimentsGetResponseBody,
};
