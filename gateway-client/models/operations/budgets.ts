/*
 * Declares the schemas and matching static types for budget calls: the settings sent to set a
 * budget, the records that come back, deletion receipts, budget events and the currency setting.
 * Small enumerations are composed into thresholds and usage figures, these into budget records,
 * and those into list envelopes, so an edit to an inner schema reaches each record built from it.
 * Every schema const shares its name with a type derived from it, and the export blocks republish
 * that pair under operation-specific names without copying anything. The consts are evaluated top
 * to bottom at module load, so an inner schema must stay above the schemas that use it.
 */
import {
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/**
 * BudgetSettings falls back to "org", so renaming that value here without changing the default
 * there would leave the default outside the enumeration.
 */
export const BudgetOwner = enumeration({ Cluster: "cluster", Org: "org" });
/**
 * A const and a type may share one name because TypeScript keeps values and types in separate
 * namespaces. Importers get the schema in expressions and the derived type in annotations from a
 * single import.
 */
export type BudgetOwner = ValueOf<typeof BudgetOwner>;
/**
 * An export specifier carries both meanings of the name, so each alias works as schema and as
 * type. They are one binding at runtime: DeleteTeamBudgetOwner === Owner holds, and a change to
 * BudgetOwner affects query parameters, request bodies and responses together.
 */
export {
  BudgetOwner as DataOwner,
  BudgetOwner as DeleteApiKeyBudgetOwner,
  BudgetOwner as DeleteApiKeyBudgetQueryParamOwner,
  BudgetOwner as DeleteExternalUserBudgetOwner,
  BudgetOwner as DeleteExternalUserBudgetQueryParamOwner,
  BudgetOwner as DeleteExternalUserDefaultBudgetOwner,
  BudgetOwner as DeleteExternalUserDefaultBudgetQueryParamOwner,
  BudgetOwner as DeleteOrgBudgetOwner,
  BudgetOwner as DeleteTeamBudgetOwner,
  BudgetOwner as DeleteTeamBudgetQueryParamOwner,
  BudgetOwner as DeleteTeamDefaultBudgetOwner,
  BudgetOwner as DeleteTeamDefaultBudgetQueryParamOwner,
  BudgetOwner as DeleteUserBudgetOwner,
  BudgetOwner as DeleteUserBudgetQueryParamOwner,
  BudgetOwner as DeleteUserDefaultBudgetOwner,
  BudgetOwner as DeleteUserDefaultBudgetQueryParamOwner,
  BudgetOwner as GetApiKeyBudgetsOwner,
  BudgetOwner as GetExternalUserBudgetsOwner,
  BudgetOwner as GetExternalUserDefaultBudgetsOwner,
  BudgetOwner as GetOrgBudgetsOwner,
  BudgetOwner as GetTeamBudgetsOwner,
  BudgetOwner as GetTeamDefaultBudgetsOwner,
  BudgetOwner as GetUserBudgetsOwner,
  BudgetOwner as GetUserDefaultBudgetsOwner,
  BudgetOwner as ListBudgetsDataOwner,
  BudgetOwner as Owner,
  BudgetOwner as QueryParamOwner,
  BudgetOwner as SetApiKeyBudgetBudgetsOwner,
  BudgetOwner as SetApiKeyBudgetOwner,
  BudgetOwner as SetExternalUserBudgetBudgetsOwner,
  BudgetOwner as SetExternalUserBudgetOwner,
  BudgetOwner as SetExternalUserDefaultBudgetBudgetsOwner,
  BudgetOwner as SetExternalUserDefaultBudgetOwner,
  BudgetOwner as SetOrgBudgetOwner,
  BudgetOwner as SetTeamBudgetBudgetsOwner,
  BudgetOwner as SetTeamBudgetOwner,
  BudgetOwner as SetTeamDefaultBudgetBudgetsOwner,
  BudgetOwner as SetTeamDefaultBudgetOwner,
  BudgetOwner as SetUserBudgetBudgetsOwner,
  BudgetOwner as SetUserBudgetOwner,
  BudgetOwner as SetUserDefaultBudgetBudgetsOwner,
  BudgetOwner as SetUserDefaultBudgetOwner,
};

/**
 * The three values ending in _default are scopes in their own right, not flags on user, team and
 * external_user. Org and apikey have no such counterpart, which agrees with the DefaultBudget
 * aliases below covering just those three kinds.
 */
export const BudgetScope = enumeration({
  Org: "org",
  Apikey: "apikey",
  User: "user",
  Team: "team",
  ExternalUser: "external_user",
  UserDefault: "user_default",
  TeamDefault: "team_default",
  ExternalUserDefault: "external_user_default",
});
export type BudgetScope = ValueOf<typeof BudgetScope>;
/**
 * Each alias admits the full set of scopes, so SetUserBudgetScope is not narrowed to "user" by its
 * name. Code that depends on the scope fitting the operation has to compare the value itself.
 */
export {
  BudgetScope as DataScope,
  BudgetScope as DeleteApiKeyBudgetScope,
  BudgetScope as DeleteExternalUserBudgetScope,
  BudgetScope as DeleteExternalUserDefaultBudgetScope,
  BudgetScope as DeleteOrgBudgetScope,
  BudgetScope as DeleteTeamBudgetScope,
  BudgetScope as DeleteTeamDefaultBudgetScope,
  BudgetScope as DeleteUserBudgetScope,
  BudgetScope as DeleteUserDefaultBudgetScope,
  BudgetScope as GetApiKeyBudgetsScope,
  BudgetScope as GetExternalUserBudgetsScope,
  BudgetScope as GetExternalUserDefaultBudgetsScope,
  BudgetScope as GetOrgBudgetsScope,
  BudgetScope as GetTeamBudgetsScope,
  BudgetScope as GetTeamDefaultBudgetsScope,
  BudgetScope as GetUserBudgetsScope,
  BudgetScope as GetUserDefaultBudgetsScope,
  BudgetScope as ListBudgetsDataScope,
  BudgetScope as Scope,
  BudgetScope as SetApiKeyBudgetScope,
  BudgetScope as SetExternalUserBudgetScope,
  BudgetScope as SetExternalUserDefaultBudgetScope,
  BudgetScope as SetTeamBudgetScope,
  BudgetScope as SetTeamDefaultBudgetScope,
  BudgetScope as SetUserBudgetScope,
  BudgetScope as SetUserDefaultBudgetScope,
};

/**
 * The period is required in the settings sent as well as in the records returned; unlike owner, it
 * has no fallback value.
 */
export const BudgetPeriod = enumeration({ Daily: "daily", Weekly: "weekly", Monthly: "monthly" });
export type BudgetPeriod = ValueOf<typeof BudgetPeriod>;
/**
 * These names cover requests and responses alike, so a period added above becomes valid in both
 * directions at once, and an exhaustive switch over the type would need a further case.
 */
export {
  BudgetPeriod as DataPeriod,
  BudgetPeriod as GetApiKeyBudgetsPeriod,
  BudgetPeriod as GetExternalUserBudgetsPeriod,
  BudgetPeriod as GetExternalUserDefaultBudgetsPeriod,
  BudgetPeriod as GetOrgBudgetsPeriod,
  BudgetPeriod as GetTeamBudgetsPeriod,
  BudgetPeriod as GetTeamDefaultBudgetsPeriod,
  BudgetPeriod as GetUserBudgetsPeriod,
  BudgetPeriod as GetUserDefaultBudgetsPeriod,
  BudgetPeriod as ListBudgetsDataPeriod,
  BudgetPeriod as Period,
  BudgetPeriod as SetApiKeyBudgetBudgetsPeriod,
  BudgetPeriod as SetApiKeyBudgetPeriod,
  BudgetPeriod as SetExternalUserBudgetBudgetsPeriod,
  BudgetPeriod as SetExternalUserBudgetPeriod,
  BudgetPeriod as SetExternalUserDefaultBudgetBudgetsPeriod,
  BudgetPeriod as SetExternalUserDefaultBudgetPeriod,
  BudgetPeriod as SetOrgBudgetPeriod,
  BudgetPeriod as SetTeamBudgetBudgetsPeriod,
  BudgetPeriod as SetTeamBudgetPeriod,
  BudgetPeriod as SetTeamDefaultBudgetBudgetsPeriod,
  BudgetPeriod as SetTeamDefaultBudgetPeriod,
  BudgetPeriod as SetUserBudgetBudgetsPeriod,
  BudgetPeriod as SetUserBudgetPeriod,
  BudgetPeriod as SetUserDefaultBudgetBudgetsPeriod,
  BudgetPeriod as SetUserDefaultBudgetPeriod,
};

/**
 * The action is chosen per threshold, not per budget, so a single budget can alert at one
 * percentage and block at another.
 */
export const BudgetAction = enumeration({ Alert: "alert", Block: "block" });
export type BudgetAction = ValueOf<typeof BudgetAction>;
export {
  BudgetAction as Action,
  BudgetAction as DataAction,
  BudgetAction as GetApiKeyBudgetsAction,
  BudgetAction as GetExternalUserBudgetsAction,
  BudgetAction as GetExternalUserDefaultBudgetsAction,
  BudgetAction as GetOrgBudgetsAction,
  BudgetAction as GetTeamBudgetsAction,
  BudgetAction as GetTeamDefaultBudgetsAction,
  BudgetAction as GetUserBudgetsAction,
  BudgetAction as GetUserDefaultBudgetsAction,
  BudgetAction as ListBudgetsDataAction,
  BudgetAction as SetApiKeyBudgetAction,
  BudgetAction as SetApiKeyBudgetBudgetsAction,
  BudgetAction as SetExternalUserBudgetAction,
  BudgetAction as SetExternalUserBudgetBudgetsAction,
  BudgetAction as SetExternalUserDefaultBudgetAction,
  BudgetAction as SetExternalUserDefaultBudgetBudgetsAction,
  BudgetAction as SetOrgBudgetAction,
  BudgetAction as SetTeamBudgetAction,
  BudgetAction as SetTeamBudgetBudgetsAction,
  BudgetAction as SetTeamDefaultBudgetAction,
  BudgetAction as SetTeamDefaultBudgetBudgetsAction,
  BudgetAction as SetUserBudgetAction,
  BudgetAction as SetUserBudgetBudgetsAction,
  BudgetAction as SetUserDefaultBudgetAction,
  BudgetAction as SetUserDefaultBudgetBudgetsAction,
};

/**
 * Pairs a percentage with the reaction to it, as in { pct: 80, action: "alert" } followed by {
 * pct: 100, action: "block" }. The schema states no ordering or uniqueness for a list of these, so
 * code that walks the list should not assume it is sorted by pct.
 */
export const BudgetThreshold = object({
  pct: integer,
  action: BudgetAction,
});
/**
 * An empty interface that extends the derived type gives the shape its own name in editor hints
 * and compiler messages. That form needs an object type: an interface cannot extend a union, so
 * the enumerations use a type alias instead.
 */
export interface BudgetThreshold extends ValueOf<typeof BudgetThreshold> {}
/**
 * Settings and returned budgets use the same element type, so thresholds read from a budget can be
 * passed on in a later set call without conversion.
 */
export {
  BudgetThreshold as DataThresholds,
  BudgetThreshold as GetApiKeyBudgetsThresholds,
  BudgetThreshold as GetExternalUserBudgetsThresholds,
  BudgetThreshold as GetExternalUserDefaultBudgetsThresholds,
  BudgetThreshold as GetOrgBudgetsThresholds,
  BudgetThreshold as GetTeamBudgetsThresholds,
  BudgetThreshold as GetTeamDefaultBudgetsThresholds,
  BudgetThreshold as GetUserBudgetsThresholds,
  BudgetThreshold as GetUserDefaultBudgetsThresholds,
  BudgetThreshold as ListBudgetsDataThresholds,
  BudgetThreshold as SetApiKeyBudgetBudgetsThresholds,
  BudgetThreshold as SetApiKeyBudgetThresholds,
  BudgetThreshold as SetExternalUserBudgetBudgetsThresholds,
  BudgetThreshold as SetExternalUserBudgetThresholds,
  BudgetThreshold as SetExternalUserDefaultBudgetBudgetsThresholds,
  BudgetThreshold as SetExternalUserDefaultBudgetThresholds,
  BudgetThreshold as SetOrgBudgetThresholds,
  BudgetThreshold as SetTeamBudgetBudgetsThresholds,
  BudgetThreshold as SetTeamBudgetThresholds,
  BudgetThreshold as SetTeamDefaultBudgetBudgetsThresholds,
  BudgetThreshold as SetTeamDefaultBudgetThresholds,
  BudgetThreshold as SetUserBudgetBudgetsThresholds,
  BudgetThreshold as SetUserBudgetThresholds,
  BudgetThreshold as SetUserDefaultBudgetBudgetsThresholds,
  BudgetThreshold as SetUserDefaultBudgetThresholds,
  BudgetThreshold as Thresholds,
};

/**
 * There is no state for a threshold whose action is "alert". Such a case shows up as a BudgetEvent
 * of type "threshold_alert" and cannot be told from this status.
 */
export const BudgetStatus = enumeration({ Ok: "ok", Blocked: "blocked" });
export type BudgetStatus = ValueOf<typeof BudgetStatus>;
/**
 * No alias here belongs to a default budget, because DefaultBudget has no spend and so no status.
 */
export {
  BudgetStatus as DataStatus,
  BudgetStatus as GetApiKeyBudgetsStatus,
  BudgetStatus as GetExternalUserBudgetsStatus,
  BudgetStatus as GetOrgBudgetsStatus,
  BudgetStatus as GetTeamBudgetsStatus,
  BudgetStatus as GetUserBudgetsStatus,
  BudgetStatus as SetApiKeyBudgetStatus,
  BudgetStatus as SetExternalUserBudgetStatus,
  BudgetStatus as SetOrgBudgetStatus,
  BudgetStatus as SetTeamBudgetStatus,
  BudgetStatus as SetUserBudgetStatus,
};

/**
 * Carries usage figures as received; pct is not computed here from cost_spent and limit. It is
 * declared an integer while both amounts are plain numbers: 1 spent of 3 is 33.33 percent, which
 * no integer pct equals, so compare the amounts where precision matters.
 */
export const BudgetSpend = object({
  window: string,
  cost_spent: number,
  limit: number,
  pct: integer,
  status: BudgetStatus,
});
export interface BudgetSpend extends ValueOf<typeof BudgetSpend> {}
export {
  BudgetSpend as DataSpend,
  BudgetSpend as GetApiKeyBudgetsSpend,
  BudgetSpend as GetExternalUserBudgetsSpend,
  BudgetSpend as GetOrgBudgetsSpend,
  BudgetSpend as GetTeamBudgetsSpend,
  BudgetSpend as GetUserBudgetsSpend,
  BudgetSpend as SetApiKeyBudgetSpend,
  BudgetSpend as SetExternalUserBudgetSpend,
  BudgetSpend as SetTeamBudgetSpend,
  BudgetSpend as SetUserBudgetSpend,
  BudgetSpend as Spend,
};

/**
 * Describes a budget together with its usage. A limit occurs both here and inside spend, and the
 * schema does not tie the two values together. The scope_org_id and alert_webhook_url fields are
 * nullable but not optional, so test them for null and not for a missing key.
 */
export const Budget = object({
  id: string,
  scope: BudgetScope,
  scope_id: string,
  scope_org_id: nullable(string),
  owner: BudgetOwner,
  period: BudgetPeriod,
  limit: number,
  thresholds: list(BudgetThreshold),
  alert_webhook_url: nullable(string),
  spend: BudgetSpend,
});
export interface Budget extends ValueOf<typeof Budget> {}
/**
 * The set operations answer with the whole budget, including its id and spend, not with an echo of
 * the settings, so a caller can refresh its copy from the reply.
 */
export {
  Budget as Data1,
  Budget as GetApiKeyBudgetsData,
  Budget as GetExternalUserBudgetsData,
  Budget as GetOrgBudgetsData,
  Budget as GetTeamBudgetsData,
  Budget as GetUserBudgetsData,
  Budget as SetApiKeyBudgetResponseBody,
  Budget as SetExternalUserBudgetResponseBody,
  Budget as SetOrgBudgetResponseBody,
  Budget as SetTeamBudgetResponseBody,
  Budget as SetUserBudgetResponseBody,
};

/**
 * Has the same fields as Budget apart from spend. The two are declared separately, so a field
 * added to one does not reach the other, and a shared change must be made twice. By structural
 * typing a Budget can be assigned to a DefaultBudget, but not the reverse.
 */
export const DefaultBudget = object({
  id: string,
  scope: BudgetScope,
  scope_id: string,
  scope_org_id: nullable(string),
  owner: BudgetOwner,
  period: BudgetPeriod,
  limit: number,
  thresholds: list(BudgetThreshold),
  alert_webhook_url: nullable(string),
});
export interface DefaultBudget extends ValueOf<typeof DefaultBudget> {}
/**
 * Code that handles both kinds of record can tell them apart by the presence of spend, since the
 * scope type is the same in each.
 */
export {
  DefaultBudget as Data2,
  DefaultBudget as GetExternalUserDefaultBudgetsData,
  DefaultBudget as GetTeamDefaultBudgetsData,
  DefaultBudget as GetUserDefaultBudgetsData,
  DefaultBudget as SetExternalUserDefaultBudgetResponseBody,
  DefaultBudget as SetTeamDefaultBudgetResponseBody,
  DefaultBudget as SetUserDefaultBudgetResponseBody,
};

/**
 * Holds what a caller sends to set a budget. The address is named webhook_url here but
 * alert_webhook_url in the returned records, so a record needs mapping before it can serve as
 * settings. The webhook_secret field has no counterpart in Budget or DefaultBudget and cannot be
 * read back from them. For both webhook fields, omitting the key and sending null are distinct
 * inputs.
 */
export const BudgetSettings = object({
  owner: withDefault(BudgetOwner, "org"),
  period: BudgetPeriod,
  limit: number,
  thresholds: list(BudgetThreshold),
  webhook_url: optional(nullable(string)),
  webhook_secret: optional(nullable(string)),
});
/**
 * InputOf gives the shape before defaults are filled in, where the records use ValueOf. A caller
 * may write { period: "monthly", limit: 100, thresholds: [] } and leave out owner, which then
 * becomes "org". With ValueOf here, owner would become mandatory for callers.
 */
export interface BudgetSettings extends InputOf<typeof BudgetSettings> {}
/**
 * The body names neither a scope nor a target, so both have to come from the operation being
 * called.
 */
export {
  BudgetSettings as SetApiKeyBudgetRequestBody,
  BudgetSettings as SetExternalUserBudgetRequestBody,
  BudgetSettings as SetExternalUserDefaultBudgetRequestBody,
  BudgetSettings as SetOrgBudgetRequestBody,
  BudgetSettings as SetTeamBudgetRequestBody,
  BudgetSettings as SetTeamDefaultBudgetRequestBody,
  BudgetSettings as SetUserBudgetRequestBody,
  BudgetSettings as SetUserDefaultBudgetRequestBody,
};

/**
 * Identifies what was removed by scope, scope_id and owner, not by budget id, so a caller that
 * caches budgets by id must find the entry through those three. Since deleted is the literal true,
 * this shape cannot express a deletion that failed.
 */
export const DeletedBudget = object({
  scope: BudgetScope,
  scope_id: string,
  owner: BudgetOwner,
  deleted: literal(true),
});
export interface DeletedBudget extends ValueOf<typeof DeletedBudget> {}
export {
  DeletedBudget as DeleteApiKeyBudgetResponseBody,
  DeletedBudget as DeleteExternalUserBudgetResponseBody,
  DeletedBudget as DeleteExternalUserDefaultBudgetResponseBody,
  DeletedBudget as DeleteOrgBudgetResponseBody,
  DeletedBudget as DeleteTeamBudgetResponseBody,
  DeletedBudget as DeleteTeamDefaultBudgetResponseBody,
  DeletedBudget as DeleteUserBudgetResponseBody,
  DeletedBudget as DeleteUserDefaultBudgetResponseBody,
};

/**
 * The object field is a fixed tag and data holds the entries; an empty array fits. There is no
 * has_more or cursor, so the type cannot signal that further entries exist.
 */
export const BudgetList = object({
  object: literal("list"),
  data: list(Budget),
});
export interface BudgetList extends ValueOf<typeof BudgetList> {}
export {
  BudgetList as GetApiKeyBudgetsResponseBody,
  BudgetList as GetExternalUserBudgetsResponseBody,
  BudgetList as GetOrgBudgetsResponseBody,
  BudgetList as GetTeamBudgetsResponseBody,
  BudgetList as GetUserBudgetsResponseBody,
};

/**
 * The element schema differs, so a separate envelope is needed: BudgetList would demand spend on
 * entries that lack it. Both carry the same "list" tag, which therefore does not tell them apart.
 */
export const DefaultBudgetList = object({
  object: literal("list"),
  data: list(DefaultBudget),
});
export interface DefaultBudgetList extends ValueOf<typeof DefaultBudgetList> {}
export {
  DefaultBudgetList as GetExternalUserDefaultBudgetsResponseBody,
  DefaultBudgetList as GetTeamDefaultBudgetsResponseBody,
  DefaultBudgetList as GetUserDefaultBudgetsResponseBody,
};

/**
 * The string "blocked" also occurs in BudgetStatus, but there it is a state and here it is the
 * kind of a recorded event. The literals are identical, so the compiler does not catch one being
 * used for the other.
 */
export const BudgetEventType = enumeration({ ThresholdAlert: "threshold_alert", Blocked: "blocked" });
export type BudgetEventType = ValueOf<typeof BudgetEventType>;
export {
  BudgetEventType as ListApiKeyBudgetEventsType,
  BudgetEventType as ListExternalUserBudgetEventsType,
  BudgetEventType as ListExternalUserDefaultBudgetEventsType,
  BudgetEventType as ListTeamBudgetEventsType,
  BudgetEventType as ListTeamDefaultBudgetEventsType,
  BudgetEventType as ListUserBudgetEventsType,
  BudgetEventType as ListUserDefaultBudgetEventsType,
  BudgetEventType as Type,
};

/**
 * The event holds its own spend_snapshot and limit_snapshot, separate from the figures on the
 * budget, so the two may differ. Unlike in BudgetThreshold and BudgetSpend, pct may be null and is
 * not restricted to integers. Check for null before comparing: JavaScript coerces null to 0, so
 * null < 80 is true.
 */
export const BudgetEvent = object({
  id: string,
  budget_id: string,
  type: BudgetEventType,
  pct: nullable(number),
  period_key: string,
  target_id: string,
  spend_snapshot: number,
  limit_snapshot: number,
  created_at: string,
});
export interface BudgetEvent extends ValueOf<typeof BudgetEvent> {}
/**
 * Events of ordinary and default budgets share one shape, although the budget records themselves
 * are split in two; budget_id links an event to its budget.
 */
export {
  BudgetEvent as ListApiKeyBudgetEventsData,
  BudgetEvent as ListExternalUserBudgetEventsData,
  BudgetEvent as ListExternalUserDefaultBudgetEventsData,
  BudgetEvent as ListOrgBudgetEventsData,
  BudgetEvent as ListTeamBudgetEventsData,
  BudgetEvent as ListTeamDefaultBudgetEventsData,
  BudgetEvent as ListUserBudgetEventsData,
  BudgetEvent as ListUserDefaultBudgetEventsData,
};

/**
 * Like the budget lists, this envelope has no paging fields.
 */
export const BudgetEventList = object({
  object: literal("list"),
  data: list(BudgetEvent),
});
export interface BudgetEventList extends ValueOf<typeof BudgetEventList> {}
export {
  BudgetEventList as ListApiKeyBudgetEventsResponseBody,
  BudgetEventList as ListExternalUserBudgetEventsResponseBody,
  BudgetEventList as ListExternalUserDefaultBudgetEventsResponseBody,
  BudgetEventList as ListOrgBudgetEventsResponseBody,
  BudgetEventList as ListTeamBudgetEventsResponseBody,
  BudgetEventList as ListTeamDefaultBudgetEventsResponseBody,
  BudgetEventList as ListUserBudgetEventsResponseBody,
  BudgetEventList as ListUserDefaultBudgetEventsResponseBody,
};

/**
 * Serves as request and reply alike. The value is a plain string, not an enumeration, so a
 * misspelt currency is not a type error. Budget amounts carry no currency field of their own.
 */
export const Currency = object({
  currency: string,
});
export interface Currency extends ValueOf<typeof Currency> {}
export {
  Currency as GetCurrencyResponseBody,
  Currency as SetCurrencyRequestBody,
  Currency as SetCurrencyResponseBody,
};
