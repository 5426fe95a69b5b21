import {
  boolean,
  enumeration,
  extensible,
  type InputOf,
  integer,
  json,
  list,
  literal,
  map,
  object,
  optional,
  string,
  union,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The group of a regular expression that holds the answer, by number or by name. */
export const EvalOutputExtraction3Group = union(integer, string);
export type EvalOutputExtraction3Group = InputOf<typeof EvalOutputExtraction3Group>;

const regularExpression = {
  pattern: string,
  group: optional(EvalOutputExtraction3Group),
  flags: optional(string),
};

/** What a task measures. */
export const EvalTaskType = enumeration({
  Classification: "classification",
  MultipleChoice: "multiple_choice",
  Qa: "qa",
  Summarization: "summarization",
  SemanticSimilarity: "semantic_similarity",
  LlmJudge: "llm_judge",
  Numeric: "numeric",
  Math: "math",
  Custom: "custom",
  Transcription: "transcription",
  Embedding: "embedding",
});
export type EvalTaskType = ValueOf<typeof EvalTaskType>;

/** Where a dataset lies. */
export const Source = enumeration({ File: "file", Huggingface: "huggingface" });
export type Source = ValueOf<typeof Source>;

/** The format of a dataset file. */
export const EvalDatasetFormat = enumeration({ Jsonl: "jsonl", Csv: "csv" });
export type EvalDatasetFormat = ValueOf<typeof EvalDatasetFormat>;

/** The files under one name: one, or several. */
export const Three = union(string, list(string));
export type Three = InputOf<typeof Three>;

/** The files of a dataset: one, several, or some under each of several names. */
export const DataFiles = union(string, list(string), map(Three));
export type DataFiles = InputOf<typeof DataFiles>;

/** Where a task's rows come from, either a file of the gateway or a Hugging Face dataset. */
export const EvalDataset = object({
  source: optional(Source),
  file_id: optional(string),
  format: optional(EvalDatasetFormat),
  path: optional(string),
  name: optional(string),
  split: optional(string),
  revision: optional(string),
  data_files: optional(DataFiles),
  dataset_kwargs: optional(map(json)),
  max_rows: optional(integer),
  audio_column: optional(string),
});
export interface EvalDataset extends InputOf<typeof EvalDataset> {}

/** Takes the whole output as the answer. */
export const EvalOutputExtraction1 = object({
  type: literal("none"),
});
export interface EvalOutputExtraction1 extends InputOf<typeof EvalOutputExtraction1> {}

/** Takes the first lines of the output as the answer. */
export const EvalOutputExtraction2 = object({
  type: literal("take_first"),
  lines: withDefault(integer, 1),
});
export interface EvalOutputExtraction2 extends InputOf<typeof EvalOutputExtraction2> {}

/** Takes the first match of a regular expression as the answer. */
export const EvalOutputExtraction3 = object({
  type: literal("regex"),
  ...regularExpression,
});
export interface EvalOutputExtraction3 extends InputOf<typeof EvalOutputExtraction3> {}

/** Takes the last match of a regular expression as the answer. */
export const EvalOutputExtraction4 = object({
  type: literal("regex_last"),
  ...regularExpression,
});
export interface EvalOutputExtraction4 extends InputOf<typeof EvalOutputExtraction4> {}

/** Takes the label that the output names as the answer. */
export const Five = object({
  type: literal("label_set"),
  labels: list(string),
  case_sensitive: withDefault(boolean, false),
});
export interface Five extends InputOf<typeof Five> {}

/** Takes the number in the output as the answer. */
export const Six = object({
  type: literal("number"),
});
export interface Six extends InputOf<typeof Six> {}

/** How the answer is taken out of a model's output. */
export const EvalOutputExtraction = union(
  EvalOutputExtraction1,
  EvalOutputExtraction2,
  EvalOutputExtraction3,
  EvalOutputExtraction4,
  Five,
  Six,
);
export type EvalOutputExtraction = InputOf<typeof EvalOutputExtraction>;

/** How the scores of a metric are summed up. */
export const Aggregation = enumeration({ Mean: "mean", None: "none" });
export type Aggregation = ValueOf<typeof Aggregation>;

/** One metric that a task reports: its id, how it is aggregated and whether a higher value is better. */
export const EvalMetric = extensible({
  id: string,
  aggregation: withDefault(Aggregation, "mean"),
  higher_is_better: withDefault(boolean, true),
  description: optional(string),
});
export interface EvalMetric extends InputOf<typeof EvalMetric> {}

/** What a Python grader is handed: one sample, all of them, or a model besides. */
export const EvalPythonGraderContract = enumeration({
  Sample: "sample",
  Batch: "batch",
  ModelBacked: "model_backed",
});
export type EvalPythonGraderContract = ValueOf<typeof EvalPythonGraderContract>;

/** Whether a grader scores each sample or all of them together. */
export const EvalPythonGraderExecution = enumeration({ PerSample: "per_sample", Aggregate: "aggregate" });
export type EvalPythonGraderExecution = ValueOf<typeof EvalPythonGraderExecution>;

/** Whether a grader may ask a model. */
export const EvalPythonGraderModelAccess = enumeration({ None: "none", Vorq: "vorq" });
export type EvalPythonGraderModelAccess = ValueOf<typeof EvalPythonGraderModelAccess>;

/** A grader written in Python, as source text or as an uploaded file. */
export const EvalPythonGrader = object({
  type: literal("python"),
  contract: optional(EvalPythonGraderContract),
  execution: optional(EvalPythonGraderExecution),
  model_access: optional(EvalPythonGraderModelAccess),
  metric_id: withDefault(string, "score"),
  source: optional(string),
  file_id: optional(string),
  timeout_seconds: withDefault(integer, 120),
  max_model_calls: withDefault(integer, 64),
});
export interface EvalPythonGrader extends InputOf<typeof EvalPythonGrader> {}

/** What an embedding model is measured by. */
export const Kind = enumeration({
  Sts: "sts",
  Classification: "classification",
  MultilabelClassification: "multilabel_classification",
  Retrieval: "retrieval",
  Reranking: "reranking",
});
export type Kind = ValueOf<typeof Kind>;

/** How an embedding model is measured, and which columns of the dataset it reads. */
export const EvalEmbeddingConfig = object({
  kind: Kind,
  text_column: withDefault(string, "text"),
  text1_column: withDefault(string, "sentence1"),
  text2_column: withDefault(string, "sentence2"),
  score_column: withDefault(string, "score"),
  label_column: withDefault(string, "label"),
  id_column: withDefault(string, "_id"),
  title_column: withDefault(string, "title"),
  query_id_column: withDefault(string, "query-id"),
  corpus_id_column: withDefault(string, "corpus-id"),
  corpus_ids_column: withDefault(string, "corpus-ids"),
  train_dataset: optional(EvalDataset),
  corpus_dataset: optional(EvalDataset),
  qrels_dataset: optional(EvalDataset),
  top_ranked_dataset: optional(EvalDataset),
  samples_per_label: withDefault(integer, 8),
  n_experiments: withDefault(integer, 10),
  seed: withDefault(integer, 42),
  k_values: optional(list(integer)),
  max_chars: withDefault(integer, 60000),
  max_texts: withDefault(integer, 50000),
});
export interface EvalEmbeddingConfig extends InputOf<typeof EvalEmbeddingConfig> {}

/** Whether a preprocessor is handed single rows or batches of them. */
export const Contract = enumeration({ Row: "row", Batch: "batch" });
export type Contract = ValueOf<typeof Contract>;

/** Python code that prepares the rows of a dataset. */
export const EvalPythonPreprocessor = object({
  type: literal("python"),
  contract: withDefault(Contract, "row"),
  source: optional(string),
  file_id: optional(string),
  timeout_seconds: withDefault(integer, 120),
});
export interface EvalPythonPreprocessor extends InputOf<typeof EvalPythonPreprocessor> {}

/** Which rows serve as examples. */
export const Strategy = enumeration({ First: "first", Random: "random" });
export type Strategy = ValueOf<typeof Strategy>;

/** The examples that stand before the question in a prompt. */
export const EvalFewshotConfig = object({
  count: withDefault(integer, 0),
  dataset: optional(EvalDataset),
  prompt_template: optional(string),
  target_template: optional(string),
  example_template: withDefault(string, "{{prompt}}\n{{target}}"),
  separator: withDefault(string, "\n\n"),
  strategy: withDefault(Strategy, "first"),
  seed: withDefault(integer, 0),
});
export interface EvalFewshotConfig extends InputOf<typeof EvalFewshotConfig> {}

/** One task of a suite: its dataset, its prompt and how answers are scored. */
export const EvalTask = object({
  id: string,
  name: optional(string),
  type: EvalTaskType,
  dataset: EvalDataset,
  prompt_template: optional(string),
  target_template: optional(string),
  choices: optional(list(string)),
  output_extraction: optional(EvalOutputExtraction),
  metrics: optional(list(EvalMetric)),
  grader: optional(EvalPythonGrader),
  embedding: optional(EvalEmbeddingConfig),
  preprocess: optional(EvalPythonPreprocessor),
  fewshot: optional(EvalFewshotConfig),
  num_fewshot: optional(integer),
  language: optional(string),
  metadata: optional(map(json)),
});
export interface EvalTask extends InputOf<typeof EvalTask> {}

/** The tasks of one version of a suite. */
export const EvalSuiteManifest = object({
  schema_version: withDefault(string, "2026-05-27"),
  tasks: list(EvalTask),
  metadata: optional(map(json)),
});
export interface EvalSuiteManifest extends InputOf<typeof EvalSuiteManifest> {}

/** Creates a suite with its first version. */
export const CreateEvalSuiteRequest = object({
  name: string,
  description: optional(string),
  manifest: EvalSuiteManifest,
  metadata: optional(map(string)),
});
export interface CreateEvalSuiteRequest extends InputOf<typeof CreateEvalSuiteRequest> {}

/** Adds a version to a suite. */
export const CreateEvalSuiteVersionRequest = object({
  manifest: EvalSuiteManifest,
  metadata: optional(map(string)),
  make_active: withDefault(boolean, true),
});
export interface CreateEvalSuiteVersionRequest extends InputOf<typeof CreateEvalSuiteVersionRequest> {}

/** Further names of the forms above, one for each model that uses them. */
export { EvalOutputExtraction3Group as EvalOutputExtractionGroup };
