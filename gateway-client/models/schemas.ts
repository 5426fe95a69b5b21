/**
 * Both conversions of every model under its published names, as in `componentSchemas.Agent$inboundSchema(json)`. Some
 * names stand for two things, a part of the API and a request or an error of it: hence three records.
 */
import { type InputOf, type Parsed, Schema, type ValueOf } from "../lib/schema.ts";
import * as components from "./components/index.ts";
import * as errors from "./errors/index.ts";
import { type ErrorModel, readError, writeError } from "./errors/typed-error.ts";
import * as operations from "./operations/index.ts";

export const componentSchemas = published(components);
export const operationSchemas = published(operations);
/**
 * The two helpers pick different exports of one module, schemas and error classes. On an equal key
 * the later spread would win.
 */
export const errorSchemas = { ...published(errors), ...publishedErrors(errors) };

/**
 * Maps each key to itself or to `never`, then indexes to get the union of schema names. `& string`
 * lets them be used in the template literals below.
 */
type Models<M> = { [K in keyof M]: M[K] extends Schema ? K : never }[keyof M] & string;
type Published<M> = {
  readonly [K in Models<M> as `${K}$inboundSchema`]: (wire: unknown) => Parsed<ValueOf<M[K]>>;
} & {
  readonly [K in Models<M> as `${K}$outboundSchema`]: (value: InputOf<M[K]>) => Parsed<unknown>;
};

/**
 * Walks the exports at run time, so an alias gets its own pair of functions: `Rating` and
 * `QueryParamRating` would each yield two.
 */
function published<M extends object>(models: M): Published<M> {
  const conversions: Record<string, unknown> = {};
  for (const [name, model] of Object.entries(models)) {
    // This test must agree with `Models`, since the cast on return hides any difference from the
    // compiler.
    if (!(model instanceof Schema)) continue;
    // The arrow keeps `model` as the receiver, so callers may detach the function.
    conversions[`${name}$inboundSchema`] = (wire: unknown) => model.read(wire);
    conversions[`${name}$outboundSchema`] = (value: unknown) => model.write(value);
  }
  return conversions as Published<M>;
}

type ErrorNames<M> = { [K in keyof M]: M[K] extends ErrorModel ? K : never }[keyof M] & string;
type PublishedErrors<M> = {
  /**
   * Reading is typed as the common `SDKError`, whichever class the name belongs to.
   */
  readonly [K in ErrorNames<M> as `${K}$inboundSchema`]: (record: unknown) => Parsed<errors.SDKError>;
} & {
  readonly [K in ErrorNames<M> as `${K}$outboundSchema`]: (error: unknown) => Parsed<unknown>;
};

function publishedErrors<M extends object>(classes: M): PublishedErrors<M> {
  const conversions: Record<string, unknown> = {};
  for (const [name, ErrorClass] of Object.entries(classes) as [string, ErrorModel][]) {
    // The cast above claims every export is an error class, and this line does the real sorting.
    // `typeof` goes first because `in` throws on a primitive.
    if (typeof ErrorClass !== "function" || !("record" in ErrorClass)) continue;
    conversions[`${name}$inboundSchema`] = (record: unknown) => readError(ErrorClass, record);
    // Passes the class along, so that an error of another class can be refused.
    conversions[`${name}$outboundSchema`] = (error: unknown) => writeError(ErrorClass, error);
  }
  return conversions as PublishedErrors<M>;
}
