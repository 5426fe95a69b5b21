import {
  boolean,
  dateTime,
  type InputOf,
  integer,
  list,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  union,
  type ValueOf,
} from "../../lib/schema.ts";

/** What a property of an event can hold besides null: events are flat. */
export const Properties = union(string, number, boolean);
export type Properties = ValueOf<typeof Properties>;

/** Something that somebody did, or that happened, in a product. */
export const AnalyticsEvent = object({
  event_id: string,
  event_name: string,
  timestamp: dateTime,
  distinct_id: string,
  properties: map(nullable(Properties)),
});
export interface AnalyticsEvent extends ValueOf<typeof AnalyticsEvent> {}

/** One batch of events. A batch sent again under its old key is stored only once. */
export const AnalyticsCaptureRequest = object({
  idempotency_key: string,
  events: list(AnalyticsEvent),
});
export interface AnalyticsCaptureRequest extends InputOf<typeof AnalyticsCaptureRequest> {}

/** The receipt for a batch of events. */
export const AnalyticsCaptureResponse = object({
  batch_id: string,
  duplicate: boolean,
  event_count: integer,
});
export interface AnalyticsCaptureResponse extends ValueOf<typeof AnalyticsCaptureResponse> {}

/** A key that sends events to a project, as lists show it: by its first characters only. */
export const AnalyticsCaptureKey = object({
  id: string,
  project_id: string,
  name: string,
  prefix: string,
  created_at: dateTime,
  revoked_at: nullable(dateTime),
});
export interface AnalyticsCaptureKey extends ValueOf<typeof AnalyticsCaptureKey> {}

/** A new capture key, this one time with the whole key. */
export const AnalyticsCreatedCaptureKey = object({
  id: string,
  project_id: string,
  name: string,
  prefix: string,
  created_at: dateTime,
  revoked_at: nullable(dateTime),
  key: string,
});
export interface AnalyticsCreatedCaptureKey extends ValueOf<typeof AnalyticsCreatedCaptureKey> {}

/** Names a new capture key. */
export const AnalyticsKeyCreate = object({
  name: string,
});
export interface AnalyticsKeyCreate extends InputOf<typeof AnalyticsKeyCreate> {}

/** Renames a project. */
export const AnalyticsProjectUpdate = object({
  name: string,
});
export interface AnalyticsProjectUpdate extends InputOf<typeof AnalyticsProjectUpdate> {}

/** A page of a project's capture keys. */
export const AnalyticsKeyList = object({
  keys: list(AnalyticsCaptureKey),
  next_cursor: nullable(string),
});
export interface AnalyticsKeyList extends ValueOf<typeof AnalyticsKeyList> {}

/** What events are captured for; it belongs to a team or to a whole organization. */
export const AnalyticsProject = object({
  id: string,
  org_id: string,
  team_id: nullable(string),
  name: string,
  created_at: dateTime,
  updated_at: dateTime,
  archived_at: nullable(dateTime),
});
export interface AnalyticsProject extends ValueOf<typeof AnalyticsProject> {}

/** A new project and who it belongs to. */
export const AnalyticsProjectCreate = object({
  name: string,
  /** Absent: the caller's own team. Null: the whole organization. */
  team_id: optional(nullable(string)),
});
export interface AnalyticsProjectCreate extends ValueOf<typeof AnalyticsProjectCreate> {}

/** A page of projects. */
export const AnalyticsProjectList = object({
  projects: list(AnalyticsProject),
  next_cursor: nullable(string),
});
export interface AnalyticsProjectList extends ValueOf<typeof AnalyticsProjectList> {}
