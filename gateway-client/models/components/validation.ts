import { integer, json, list, object, optional, string, union, type ValueOf } from "../../lib/schema.ts";

/** Details of a validation problem, of which the client keeps nothing. */
export const Context = object({});
export interface Context extends ValueOf<typeof Context> {}

/** One step on the way to a refused value: a key or a position. */
export const Loc = union(string, integer);
export type Loc = ValueOf<typeof Loc>;

/** Why the gateway refused a value, and where it stands. */
export const ValidationError = object({
  loc: list(Loc),
  msg: string,
  type: string,
  input: optional(json),
  ctx: optional(Context),
});
export interface ValidationError extends ValueOf<typeof ValidationError> {}
