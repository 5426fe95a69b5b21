import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  json,
  list,
  map,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** The type of a flag's values. */
export const FeatureFlagValueType = enumeration({
  Boolean: "boolean",
  String: "string",
  Number: "number",
  Json: "json",
});
export type FeatureFlagValueType = ValueOf<typeof FeatureFlagValueType>;

/** How a condition compares a trait with its value. */
export const FeatureFlagOperator = enumeration({
  Eq: "eq",
  Neq: "neq",
  In: "in",
  NotIn: "not_in",
  Contains: "contains",
  NotContains: "not_contains",
  Gt: "gt",
  Gte: "gte",
  Lt: "lt",
  Lte: "lte",
  Exists: "exists",
  NotExists: "not_exists",
});
export type FeatureFlagOperator = ValueOf<typeof FeatureFlagOperator>;

/** One condition of a targeting rule. */
export const FeatureFlagCondition = object({
  operator: FeatureFlagOperator,
  trait: string,
  value: optional(json),
});
export interface FeatureFlagCondition extends ValueOf<typeof FeatureFlagCondition> {}

/** Gives a flag another value for those whose traits meet all conditions. */
export const FeatureFlagRule = object({
  conditions: list(FeatureFlagCondition),
  description: optional(string),
  enabled: boolean,
  rollout_percentage: withDefault(integer, 100),
  value: optional(json),
});
export interface FeatureFlagRule extends ValueOf<typeof FeatureFlagRule> {}

/** Gives a flag another value for one identity. */
export const FeatureFlagOverride = object({
  enabled: boolean,
  identity: string,
  value: optional(json),
});
export interface FeatureFlagOverride extends ValueOf<typeof FeatureFlagOverride> {}

const state = {
  enabled: boolean,
  overrides: list(FeatureFlagOverride),
  rollout_percentage: integer,
  rules: list(FeatureFlagRule),
  value: optional(json),
};

/** Sets what a flag does in one environment. */
export const FeatureFlagStateInput = object(state);
export interface FeatureFlagStateInput extends InputOf<typeof FeatureFlagStateInput> {}

/** What a flag does in one environment. */
export const FeatureFlagState = object({
  ...state,
  updated_at: dateTime,
  version: string,
});
export interface FeatureFlagState extends ValueOf<typeof FeatureFlagState> {}

/** What a flag does in one environment, in figures. */
export const FeatureFlagStateSummary = object({
  enabled: boolean,
  override_count: integer,
  rollout_percentage: integer,
  rule_count: integer,
});
export interface FeatureFlagStateSummary extends ValueOf<typeof FeatureFlagStateSummary> {}

const flag = {
  archived_at: nullable(dateTime),
  created_at: dateTime,
  default_value: optional(json),
  description: string,
  key: string,
  name: string,
  project_id: string,
  updated_at: dateTime,
  value_type: FeatureFlagValueType,
};

/** Creates a flag. */
export const FeatureFlagCreateRequest = object({
  default_value: optional(json),
  description: optional(string),
  key: string,
  name: string,
  project_id: optional(string),
  value_type: FeatureFlagValueType,
});
export interface FeatureFlagCreateRequest extends InputOf<typeof FeatureFlagCreateRequest> {}

/** Changes a flag's name, description, default value or project. */
export const FeatureFlagUpdateRequest = object({
  default_value: optional(json),
  description: optional(string),
  name: optional(string),
  project_id: optional(string),
});
export interface FeatureFlagUpdateRequest extends InputOf<typeof FeatureFlagUpdateRequest> {}

/** A flag with all that it does in each environment. */
export const FeatureFlagDetail = object({
  ...flag,
  states: map(FeatureFlagState),
});
export interface FeatureFlagDetail extends ValueOf<typeof FeatureFlagDetail> {}

/** A flag as a list shows it, with a summary of each environment. */
export const FeatureFlagListItem = object({
  ...flag,
  states: map(FeatureFlagStateSummary),
});
export interface FeatureFlagListItem extends ValueOf<typeof FeatureFlagListItem> {}

/** An environment, such as production, in which flags have their own values. */
export const FeatureFlagEnvironment = object({
  created_at: dateTime,
  evaluation_key_configured: boolean,
  evaluation_key_hint: nullable(string),
  id: string,
  key: string,
  name: string,
  updated_at: dateTime,
});
export interface FeatureFlagEnvironment extends ValueOf<typeof FeatureFlagEnvironment> {}

/** Creates an environment. */
export const FeatureFlagEnvironmentCreateRequest = object({
  key: string,
  name: string,
});
export interface FeatureFlagEnvironmentCreateRequest
  extends InputOf<typeof FeatureFlagEnvironmentCreateRequest> {}

/** Renames an environment. */
export const FeatureFlagEnvironmentUpdateRequest = object({
  name: string,
});
export interface FeatureFlagEnvironmentUpdateRequest
  extends InputOf<typeof FeatureFlagEnvironmentUpdateRequest> {}

/** The key with which a client asks for an environment's flags. */
export const FeatureFlagEvaluationKeyResponse = object({
  key: string,
});
export interface FeatureFlagEvaluationKeyResponse extends ValueOf<typeof FeatureFlagEvaluationKeyResponse> {}

/** A project that groups flags. */
export const FeatureFlagProject = object({
  created_at: dateTime,
  id: string,
  key: string,
  name: string,
  updated_at: dateTime,
});
export interface FeatureFlagProject extends ValueOf<typeof FeatureFlagProject> {}

/** Creates a project. */
export const FeatureFlagProjectCreateRequest = object({
  key: string,
  name: string,
});
export interface FeatureFlagProjectCreateRequest extends InputOf<typeof FeatureFlagProjectCreateRequest> {}

/** Renames a project. */
export const FeatureFlagProjectUpdateRequest = object({
  name: string,
});
export interface FeatureFlagProjectUpdateRequest extends InputOf<typeof FeatureFlagProjectUpdateRequest> {}

/** Asks what an environment's flags are for one identity and its traits. */
export const FeatureFlagEvaluateRequest = object({
  identity: optional(string),
  traits: optional(map(json)),
});
export interface FeatureFlagEvaluateRequest extends InputOf<typeof FeatureFlagEvaluateRequest> {}

/** What a flag is for the identity that asked, and why. */
export const FeatureFlagEvaluation = object({
  enabled: boolean,
  reason: string,
  value: optional(json),
});
export interface FeatureFlagEvaluation extends ValueOf<typeof FeatureFlagEvaluation> {}

/** What each flag of an environment is for the identity that asked. */
export const FeatureFlagEvaluateResponse = object({
  environment: string,
  flags: map(FeatureFlagEvaluation),
});
export interface FeatureFlagEvaluateResponse extends ValueOf<typeof FeatureFlagEvaluateResponse> {}

/** One change to a flag, an environment or a project, and who made it. */
export const FeatureFlagAuditEntry = object({
  action: string,
  actor: string,
  actor_api_key_id: string,
  actor_org_id: string,
  actor_team_id: string,
  actor_user_id: string,
  actor_user_type: string,
  after: optional(json),
  before: optional(json),
  entity_key: string,
  entity_type: string,
  id: integer,
  occurred_at: dateTime,
  request_id: string,
});
export interface FeatureFlagAuditEntry extends ValueOf<typeof FeatureFlagAuditEntry> {}

/** One page of changes. */
export const FeatureFlagAuditPage = object({
  entries: list(FeatureFlagAuditEntry),
  next_before: nullable(integer),
});
export interface FeatureFlagAuditPage extends ValueOf<typeof FeatureFlagAuditPage> {}
