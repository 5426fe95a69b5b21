import {
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { AnalyticsEvent, Properties } from "./analytics.ts";

/** How a filter tests a property of events. */
export const Op = enumeration({
  Eq: "eq",
  Neq: "neq",
  Gt: "gt",
  Gte: "gte",
  Lt: "lt",
  Lte: "lte",
  Exists: "exists",
  NotExists: "not_exists",
});
export type Op = InputOf<typeof Op>;

/** How a search for events tests a property. */
export const AnalyticsEventSearchRequestOp = Op;
export type AnalyticsEventSearchRequestOp = Op;

/** How a search for visitors tests a property. */
export const AnalyticsVisitorSearchRequestOp = Op;
export type AnalyticsVisitorSearchRequestOp = Op;

/** What a search for events compares a property with. */
export const AnalyticsEventSearchRequestValue = Properties;
export type AnalyticsEventSearchRequestValue = Properties;

/** What a search for visitors compares a property with. */
export const AnalyticsVisitorSearchRequestValue = Properties;
export type AnalyticsVisitorSearchRequestValue = Properties;

/** What a query compares a property with. */
export const AnalyticsQueryRequestValue = Properties;
export type AnalyticsQueryRequestValue = Properties;

/** The property value that the events of a row have in common. */
export const Group = Properties;
export type Group = Properties;

/** Narrows events by one property. The tests for presence need no value. */
export const AnalyticsQueryRequestFilters = object({
  property: string,
  op: Op,
  value: optional(nullable(AnalyticsQueryRequestValue)),
});
export interface AnalyticsQueryRequestFilters extends InputOf<typeof AnalyticsQueryRequestFilters> {}

/** Narrows a search for events. */
export const AnalyticsEventSearchRequestFilters = AnalyticsQueryRequestFilters;
export type AnalyticsEventSearchRequestFilters = AnalyticsQueryRequestFilters;

/** Looks for the events of a time range, which ends just before `to`. */
export const AnalyticsEventSearchRequest = object({
  from: dateTime,
  to: dateTime,
  event_name: optional(string),
  filters: optional(list(AnalyticsEventSearchRequestFilters)),
  distinct_id: optional(string),
  limit: withDefault(integer, 50),
  cursor: optional(string),
});
export interface AnalyticsEventSearchRequest extends InputOf<typeof AnalyticsEventSearchRequest> {}

/** A page of events, the newest first. */
export const AnalyticsEventSearchResponse = object({
  events: list(AnalyticsEvent),
  next_cursor: nullable(string),
});
export interface AnalyticsEventSearchResponse extends ValueOf<typeof AnalyticsEventSearchResponse> {}

/** Somebody who was seen in a product: when, and with how many events. */
export const AnalyticsVisitor = object({
  distinct_id: string,
  first_seen: dateTime,
  last_seen: dateTime,
  event_count: integer,
});
export interface AnalyticsVisitor extends ValueOf<typeof AnalyticsVisitor> {}

/** Narrows a search for visitors. */
export const AnalyticsVisitorSearchRequestFilters = AnalyticsQueryRequestFilters;
export type AnalyticsVisitorSearchRequestFilters = AnalyticsQueryRequestFilters;

/** Looks for the visitors of a time range, which ends just before `to`. */
export const AnalyticsVisitorSearchRequest = object({
  from: dateTime,
  to: dateTime,
  event_name: optional(string),
  filters: optional(list(AnalyticsVisitorSearchRequestFilters)),
  limit: withDefault(integer, 50),
  cursor: optional(string),
});
export interface AnalyticsVisitorSearchRequest extends InputOf<typeof AnalyticsVisitorSearchRequest> {}

/** A page of visitors, the most recent first. */
export const AnalyticsVisitorSearchResponse = object({
  visitors: list(AnalyticsVisitor),
  next_cursor: nullable(string),
});
export interface AnalyticsVisitorSearchResponse extends ValueOf<typeof AnalyticsVisitorSearchResponse> {}

/** Whether a query counts events or those who caused them. */
export const AnalyticsQueryRequestMetric = enumeration({ Count: "count", UniqueVisitors: "unique_visitors" });
export type AnalyticsQueryRequestMetric = InputOf<typeof AnalyticsQueryRequestMetric>;

/** What was counted. */
export const AnalyticsQueryResponseMetric = AnalyticsQueryRequestMetric;
export type AnalyticsQueryResponseMetric = AnalyticsQueryRequestMetric;

/** The length of the pieces into which a query cuts its time range. */
export const Bucket = enumeration({ Hour: "hour", Day: "day", Week: "week" });
export type Bucket = InputOf<typeof Bucket>;

/** Counts over a time range, in pieces of it or by the values of one property where asked. */
export const AnalyticsQueryRequest = object({
  metric: AnalyticsQueryRequestMetric,
  from: dateTime,
  to: dateTime,
  event_name: optional(string),
  bucket: optional(Bucket),
  timezone: optional(string),
  group_by: optional(string),
  filters: optional(list(AnalyticsQueryRequestFilters)),
  limit: withDefault(integer, 100),
});
export interface AnalyticsQueryRequest extends InputOf<typeof AnalyticsQueryRequest> {}

/** One count, with the start of its piece of time and the property value that it stands for. */
export const Rows = object({
  bucket: optional(string),
  group: optional(nullable(Group)),
  value: number,
});
export interface Rows extends ValueOf<typeof Rows> {}

/** The counts that a query asked for. */
export const AnalyticsQueryResponse = object({
  metric: AnalyticsQueryResponseMetric,
  rows: list(Rows),
});
export interface AnalyticsQueryResponse extends ValueOf<typeof AnalyticsQueryResponse> {}
