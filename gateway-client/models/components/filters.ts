import {
  boolean,
  enumeration,
  type InputOf,
  lazy,
  list,
  number,
  type ObjectSchema,
  object,
  type Schema,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** How a filter compares an attribute with its value. */
export const ComparisonFilterType = enumeration({
  Eq: "eq",
  Ne: "ne",
  Gt: "gt",
  Gte: "gte",
  Lt: "lt",
  Lte: "lte",
});
export type ComparisonFilterType = ValueOf<typeof ComparisonFilterType>;

/** Whether all filters of a compound must hold, or one of them. */
export const CompoundFilterType = enumeration({ And: "and", Or: "or" });
export type CompoundFilterType = InputOf<typeof CompoundFilterType>;

/** What an attribute can be compared with. */
export const Value = union(string, number, boolean);
export type Value = ValueOf<typeof Value>;

/** Keeps the files whose attribute `key` compares so with the value. */
export const ComparisonFilter = object({
  type: ComparisonFilterType,
  key: string,
  value: Value,
});
export interface ComparisonFilter extends ValueOf<typeof ComparisonFilter> {}

/** Joins filters, which may be compounds themselves. One that can't be read spoils the whole. */
export const CompoundFilter: ObjectSchema<CompoundFilter> = object({
  type: CompoundFilterType,
  filters: list(lazy(() => Filters)),
});
export interface CompoundFilter {
  type: CompoundFilterType;
  filters: readonly Filters[];
}

/** A filter on the attributes of files, of any depth. */
export const Filters: Schema<Filters> = union(ComparisonFilter, CompoundFilter);
export type Filters = ComparisonFilter | CompoundFilter;
