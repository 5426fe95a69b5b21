import {
  enumeration,
  integer,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  tagged,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** A whole number, or text such as "auto". */
export const BatchSize = union(string, integer);
export type BatchSize = ValueOf<typeof BatchSize>;

/** A number, or text such as "auto". */
export const LearningRateMultiplier = union(string, number);
export type LearningRateMultiplier = ValueOf<typeof LearningRateMultiplier>;

/** How a model is trained. */
export const Type = enumeration({ Supervised: "supervised", Dpo: "dpo", Reinforcement: "reinforcement" });
export type Type = ValueOf<typeof Type>;

/** The hyperparameters of training on examples. */
export const SupervisedHyperparameters = object({
  batch_size: optional(nullable(BatchSize)),
  learning_rate_multiplier: optional(nullable(LearningRateMultiplier)),
  n_epochs: optional(nullable(BatchSize)),
});
export interface SupervisedHyperparameters extends ValueOf<typeof SupervisedHyperparameters> {}

/** Training on examples. */
export const Supervised = object({
  hyperparameters: optional(nullable(SupervisedHyperparameters)),
});
export interface Supervised extends ValueOf<typeof Supervised> {}

/** The hyperparameters of training on preferences. */
export const DpoHyperparameters = object({
  batch_size: optional(nullable(BatchSize)),
  beta: optional(nullable(LearningRateMultiplier)),
  learning_rate_multiplier: optional(nullable(LearningRateMultiplier)),
  n_epochs: optional(nullable(BatchSize)),
});
export interface DpoHyperparameters extends ValueOf<typeof DpoHyperparameters> {}

/** Training on preferences between two answers. */
export const Dpo = object({
  hyperparameters: optional(nullable(DpoHyperparameters)),
});
export interface Dpo extends ValueOf<typeof Dpo> {}

/** One message of the prompt to a grading model. */
export const OneInput = object({
  role: string,
  content: string,
});
export interface OneInput extends ValueOf<typeof OneInput> {}

/** How a text is compared with its reference. */
export const Operation = enumeration({ Eq: "eq", Ne: "ne", Like: "like", Ilike: "ilike" });
export type Operation = ValueOf<typeof Operation>;

/** Passes an output that matches a reference. */
export const One1 = object({
  type: literal("string_check"),
  name: string,
  input: string,
  reference: string,
  operation: Operation,
});
export interface One1 extends ValueOf<typeof One1> {}

/** How the likeness of two texts is measured. */
export const EvaluationMetric = enumeration({
  Cosine: "cosine",
  FuzzyMatch: "fuzzy_match",
  Bleu: "bleu",
  Gleu: "gleu",
  Meteor: "meteor",
  Rouge1: "rouge_1",
  Rouge2: "rouge_2",
  Rouge3: "rouge_3",
  Rouge4: "rouge_4",
  Rouge5: "rouge_5",
  RougeL: "rouge_l",
});
export type EvaluationMetric = ValueOf<typeof EvaluationMetric>;

/** Scores how alike an output and a reference are. */
export const One2 = object({
  type: literal("text_similarity"),
  name: string,
  input: string,
  reference: string,
  evaluation_metric: EvaluationMetric,
});
export interface One2 extends ValueOf<typeof One2> {}

/** Scores an output with Python code. */
export const One3 = object({
  type: literal("python"),
  name: string,
  source: string,
  image_tag: optional(nullable(string)),
});
export interface One3 extends ValueOf<typeof One3> {}

/** How much a grading model thinks. */
export const SamplingParamsReasoningEffort = enumeration({ Low: "low", Medium: "medium", High: "high" });
export type SamplingParamsReasoningEffort = ValueOf<typeof SamplingParamsReasoningEffort>;

/** The sampling settings of a grading model. */
export const SamplingParams = object({
  max_completions_tokens: optional(nullable(integer)),
  reasoning_effort: optional(nullable(SamplingParamsReasoningEffort)),
  seed: optional(nullable(integer)),
  temperature: optional(nullable(number)),
  top_p: optional(nullable(number)),
});
export interface SamplingParams extends ValueOf<typeof SamplingParams> {}

/** Lets a model score an output. */
export const One4 = object({
  type: literal("score_model"),
  name: string,
  model: string,
  input: list(OneInput),
  range: optional(nullable(list(number))),
  sampling_params: optional(nullable(SamplingParams)),
});
export interface One4 extends ValueOf<typeof One4> {}

/** Lets a model label an output; some of the labels pass. */
export const One5 = object({
  type: literal("label_model"),
  name: string,
  model: string,
  input: list(OneInput),
  labels: list(string),
  passing_labels: list(string),
});
export interface One5 extends ValueOf<typeof One5> {}

/** One grader; one of another kind arrives as unknown. */
export const Grader1 = tagged("type", One1, One2, One3, One4, One5);
export type Grader1 = ValueOf<typeof Grader1>;

/** Several graders whose scores are put together by a formula. */
export const Grader2 = object({
  type: literal("multi"),
  name: string,
  graders: map(Grader1),
  calculate_output: string,
});
export interface Grader2 extends ValueOf<typeof Grader2> {}

/** How much the model thinks while it is trained. */
export const ReinforcementHyperparametersReasoningEffort = enumeration({
  Default: "default",
  Low: "low",
  Medium: "medium",
  High: "high",
});
export type ReinforcementHyperparametersReasoningEffort = ValueOf<
  typeof ReinforcementHyperparametersReasoningEffort
>;

/** The hyperparameters of training by reinforcement. */
export const ReinforcementHyperparameters = object({
  batch_size: optional(nullable(BatchSize)),
  compute_multiplier: optional(nullable(LearningRateMultiplier)),
  eval_interval: optional(nullable(BatchSize)),
  eval_samples: optional(nullable(BatchSize)),
  learning_rate_multiplier: optional(nullable(LearningRateMultiplier)),
  n_epochs: optional(nullable(BatchSize)),
  reasoning_effort: optional(nullable(ReinforcementHyperparametersReasoningEffort)),
});
export interface ReinforcementHyperparameters extends ValueOf<typeof ReinforcementHyperparameters> {}

/** What scores the outputs in reinforcement training. */
export const Grader = union(Grader2, Grader1);
export type Grader = ValueOf<typeof Grader>;

/** Training by reinforcement, with the grader that scores the outputs. */
export const Reinforcement = object({
  grader: Grader,
  hyperparameters: optional(nullable(ReinforcementHyperparameters)),
});
export interface Reinforcement extends ValueOf<typeof Reinforcement> {}

/** How a job trains its model. */
export const Method = object({
  type: Type,
  supervised: optional(nullable(Supervised)),
  dpo: optional(nullable(Dpo)),
  reinforcement: optional(nullable(Reinforcement)),
});
export interface Method extends ValueOf<typeof Method> {}

/** Further names of the forms above, one for each model that uses them. */
export {
  BatchSize as NEpochs,
  BatchSize as EvalInterval,
  BatchSize as EvalSamples,
  BatchSize as DpoHyperparametersBatchSize,
  BatchSize as DpoHyperparametersNEpochs,
  BatchSize as ReinforcementHyperparametersBatchSize,
  BatchSize as ReinforcementHyperparametersNEpochs,
  BatchSize as FineTuningJobBatchSize,
  BatchSize as FineTuningJobNEpochs,
  BatchSize as HyperparametersBatchSize,
  BatchSize as HyperparametersNEpochs,
  EvaluationMetric as GradersEvaluationMetric,
  Grader1 as Graders,
  LearningRateMultiplier as Beta,
  LearningRateMultiplier as ComputeMultiplier,
  LearningRateMultiplier as DpoHyperparametersLearningRateMultiplier,
  LearningRateMultiplier as ReinforcementHyperparametersLearningRateMultiplier,
  LearningRateMultiplier as FineTuningJobLearningRateMultiplier,
  LearningRateMultiplier as HyperparametersLearningRateMultiplier,
  One1 as Graders1,
  One2 as Graders2,
  One3 as Graders3,
  One4 as Graders4,
  One5 as Graders5,
  OneInput as Method1Input,
  OneInput as GradersInput,
  OneInput as MethodGradersInput,
  Operation as GradersOperation,
  SamplingParams as GradersSamplingParams,
  SamplingParamsReasoningEffort as MethodSamplingParamsReasoningEffort,
  SupervisedHyperparameters as FineTuningJobHyperparameters,
  SupervisedHyperparameters as Hyperparameters,
};
