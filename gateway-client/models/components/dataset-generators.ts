import {
  boolean,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** One input that a generator declares. */
export const Input = object({
  format: string,
  required: withDefault(boolean, false),
});
export interface Input extends ValueOf<typeof Input> {}

/** The compute that a generator's runs get. */
export const Resources = object({
  cpu: withDefault(string, "1"),
  memory: withDefault(string, "2Gi"),
  ephemeral_storage: withDefault(string, "10Gi"),
});
export interface Resources extends ValueOf<typeof Resources> {}

/** How long a generation may run, what it may cost and how often it may ask a model. */
export const Limits = object({
  max_runtime_hours: number,
  max_cost: number,
  max_llm_calls: integer,
});
export interface Limits extends ValueOf<typeof Limits> {}

const declaration = {
  id: string,
  version: string,
  title: string,
  description: string,
  emits: string,
  inputs: optional(map(Input)),
  resources: optional(Resources),
  default_limits: Limits,
};

/** What a generator makes, what it needs and what its runs may cost. */
export const Declaration = object(declaration);
export interface Declaration extends ValueOf<typeof Declaration> {}

/** The generators that the gateway offers. */
export const GeneratorList = object({
  data: list(Declaration),
});
export interface GeneratorList extends ValueOf<typeof GeneratorList> {}

/** A generator with the schema of its parameters and an example of them. */
export const GeneratorDetail = object({
  ...declaration,
  params_schema: map(json),
  example_params: map(json),
});
export interface GeneratorDetail extends ValueOf<typeof GeneratorDetail> {}

/** Parameters of a generator whose cost is to be estimated. */
export const QuoteRequest = object({
  params: map(json),
});
export interface QuoteRequest extends InputOf<typeof QuoteRequest> {}

/** What one model would add to the cost of a run. */
export const ModelQuote = object({
  model: string,
  estimated_calls: integer,
  estimated_input_tokens: integer,
  estimated_output_tokens: integer,
  estimated_cost: nullable(number),
});
export interface ModelQuote extends ValueOf<typeof ModelQuote> {}

/** What a run of a generator would cost, per model and in total. */
export const QuoteResponse = object({
  llm: list(ModelQuote),
  estimated_calls: integer,
  estimated_input_tokens: integer,
  estimated_output_tokens: integer,
  estimated_cost: nullable(number),
  currency: nullable(string),
  unpriced: list(string),
  limits: Limits,
});
export interface QuoteResponse extends ValueOf<typeof QuoteResponse> {}

/** Whether breaking a rule of a dataset format is an error. */
export const Severity = enumeration({ Error: "error", Warning: "warning" });
export type Severity = ValueOf<typeof Severity>;

/** A rule of a dataset format that a schema can't express. */
export const SemanticRule = object({
  code: string,
  severity: Severity,
  description: string,
});
export interface SemanticRule extends ValueOf<typeof SemanticRule> {}

const formatSummary = {
  id: string,
  title: string,
  trains: list(string),
};

/** One dataset format as the catalogue lists it. */
export const FormatSummary = object(formatSummary);
export interface FormatSummary extends ValueOf<typeof FormatSummary> {}

/** The dataset formats that the gateway knows. */
export const FormatList = object({
  data: list(FormatSummary),
});
export interface FormatList extends ValueOf<typeof FormatList> {}

/** A dataset format in full: its rows, its layout and its rules. */
export const FormatDetail = object({
  ...formatSummary,
  row_schema: map(json),
  layout: map(json),
  semantics: list(SemanticRule),
  converters: list(string),
});
export interface FormatDetail extends ValueOf<typeof FormatDetail> {}
