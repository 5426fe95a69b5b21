import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { FileContentItem } from "./vector-store-files.ts";
import { VectorStoreFileAttributes } from "./vector-stores.ts";

/** How an attribute is compared with a value. */
export const FilterType = enumeration({
  Eq: "eq",
  Ne: "ne",
  Gt: "gt",
  Gte: "gte",
  Lt: "lt",
  Lte: "lte",
  In: "in",
  Nin: "nin",
});
export type FilterType = ValueOf<typeof FilterType>;

/** One value that an attribute can be compared with. */
export const Value4 = union(string, number, boolean);
export type Value4 = InputOf<typeof Value4>;

/** What an attribute is compared with: one value, or a list of them. */
export const FilterValue = union(string, number, boolean, list(Value4));
export type FilterValue = InputOf<typeof FilterValue>;

/** Compares one attribute. */
export const Filter1 = object({
  type: FilterType,
  key: string,
  value: FilterValue,
});
export interface Filter1 extends InputOf<typeof Filter1> {}

/** Whether all conditions must hold or one of them. */
export const Filter2Type = enumeration({ And: "and", Or: "or" });
export type Filter2Type = ValueOf<typeof Filter2Type>;

/** A condition two levels down; what is no comparison is kept as it came. */
export const FilterFiltersFilters = union(Filter1, json);
export type FilterFiltersFilters = InputOf<typeof FilterFiltersFilters>;

/** Joins conditions inside a joined filter. */
export const FilterFilters2 = object({
  type: Filter2Type,
  filters: list(FilterFiltersFilters),
});
export interface FilterFilters2 extends InputOf<typeof FilterFilters2> {}

/** A condition inside a joined filter. */
export const FilterFilters = union(Filter1, FilterFilters2);
export type FilterFilters = InputOf<typeof FilterFilters>;

/** Joins several conditions. */
export const Filter2 = object({
  type: Filter2Type,
  filters: list(FilterFilters),
});
export interface Filter2 extends InputOf<typeof Filter2> {}

/** Which files a search may find, by their attributes. */
export const Filter = union(Filter1, Filter2);
export type Filter = InputOf<typeof Filter>;

/** One question to search for, or several. */
export const Query = union(string, list(string));
export type Query = InputOf<typeof Query>;

/** Whether the gateway ranks the results. */
export const Ranker = enumeration({ Auto: "auto", None: "none" });
export type Ranker = ValueOf<typeof Ranker>;

/** How results are ranked, and how good they must be. */
export const SearchVectorStoreRequestRankingOptions = object({
  ranker: withDefault(Ranker, "auto"),
  score_threshold: withDefault(number, 0),
});
export interface SearchVectorStoreRequestRankingOptions
  extends InputOf<typeof SearchVectorStoreRequestRankingOptions> {}

/** Searches a vector store. */
export const SearchVectorStoreRequest = object({
  query: Query,
  filters: optional(Filter),
  max_num_results: withDefault(integer, 10),
  ranking_options: optional(SearchVectorStoreRequestRankingOptions),
  rewrite_query: withDefault(boolean, false),
});
export interface SearchVectorStoreRequest extends InputOf<typeof SearchVectorStoreRequest> {}

/** One file that matched, with its score and matched text. */
export const VectorSearchResult = object({
  file_id: string,
  filename: string,
  score: number,
  attributes: optional(map(VectorStoreFileAttributes)),
  content: list(FileContentItem),
});
export interface VectorSearchResult extends ValueOf<typeof VectorSearchResult> {}

/** One page of what a search found. */
export const VectorStoreSearchResults = object({
  object: literal("vector_store.search_results.page"),
  search_query: string,
  data: list(VectorSearchResult),
  has_more: boolean,
  next_page: nullable(string),
});
export interface VectorStoreSearchResults extends ValueOf<typeof VectorStoreSearchResults> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  Filter1 as Filters1,
  Filter1 as FilterFilters1,
  Filter2Type as FilterFilters2Type,
  FilterType as FilterFiltersType,
  FilterType as FilterFilters2FiltersType,
  FilterValue as FiltersValue,
  FilterValue as FilterFiltersValue,
  Value4 as FilterValue4,
  Value4 as FilterValue24,
};
