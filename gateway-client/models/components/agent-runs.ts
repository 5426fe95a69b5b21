import {
  boolean,
  dateTime,
  enumeration,
  integer,
  json,
  list,
  literal,
  map,
  nullable,
  object,
  optional,
  string,
  tagged,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";

/** What stands under `object` in a run. */
export const AgentRunObject = enumeration({ AgentRun: "agent.run" });
export type AgentRunObject = ValueOf<typeof AgentRunObject>;

/** What stands under `object` in the answer to an approval. */
export const AgentRunMcpApprovalObject = enumeration({ AgentRunMcpApproval: "agent.run.mcp_approval" });
export type AgentRunMcpApprovalObject = ValueOf<typeof AgentRunMcpApprovalObject>;

/** What stands under `object` in the answer to a wake-up. */
export const AgentRunWakeObject = enumeration({ AgentRunWake: "agent.run.wake" });
export type AgentRunWakeObject = ValueOf<typeof AgentRunWakeObject>;

/** What stands under `object` in a schedule. */
export const AgentScheduleObject = enumeration({ AgentSchedule: "agent.schedule" });
export type AgentScheduleObject = ValueOf<typeof AgentScheduleObject>;

/** What stands under `object` in a page of runs. */
export const AgentRunListObject = enumeration({ List: "list" });
export type AgentRunListObject = ValueOf<typeof AgentRunListObject>;

/** What stands under `object` in a page of schedules. */
export const AgentScheduleListObject = enumeration({ List: "list" });
export type AgentScheduleListObject = ValueOf<typeof AgentScheduleListObject>;

/** The only way to keep a run's context small. */
export const AgentCompactionContextManagementType = enumeration({ Compaction: "compaction" });
export type AgentCompactionContextManagementType = ValueOf<typeof AgentCompactionContextManagementType>;

/** Compacts a run's context once it has grown to the threshold. */
export const AgentCompactionContextManagement = object({
  type: AgentCompactionContextManagementType,
  compact_threshold: integer,
});
export interface AgentCompactionContextManagement extends ValueOf<typeof AgentCompactionContextManagement> {}

/** How far a run is. */
export const AgentRunStatus = enumeration({
  Queued: "queued",
  Submitting: "submitting",
  Completed: "completed",
  Failed: "failed",
});
export type AgentRunStatus = ValueOf<typeof AgentRunStatus>;

/** One run of an agent: what it was given, what it continues, and what came of it. */
export const AgentRun = object({
  object: AgentRunObject,
  id: string,
  agent_id: string,
  agent_version: nullable(integer),
  status: AgentRunStatus,
  input: optional(json),
  conversation: optional(json),
  previous_response_id: nullable(string),
  metadata: nullable(map(string)),
  gateway_response_id: nullable(string),
  gateway_response: optional(json),
  error: optional(json),
  created_at: dateTime,
  completed_at: nullable(dateTime),
});
export interface AgentRun extends ValueOf<typeof AgentRun> {}

/** A decision on an MCP tool call that a run waited with, and the run that goes on after it. */
export const AgentRunMcpApproval = object({
  object: AgentRunMcpApprovalObject,
  approval_request_id: string,
  approved: boolean,
  source_run_id: string,
  continuation_run: AgentRun,
});
export interface AgentRunMcpApproval extends ValueOf<typeof AgentRunMcpApproval> {}

/** The answer to waking a run; what the gateway tells of the wake-up is passed on as it came. */
export const AgentRunWake = object({
  object: AgentRunWakeObject,
  run_id: string,
  gateway_response_id: string,
  gateway_wake: map(json),
});
export interface AgentRunWake extends ValueOf<typeof AgentRunWake> {}

/** One run at a given time. */
export const AgentScheduleSpec1 = object({
  type: literal("once"),
  run_at: dateTime,
  timezone: withDefault(string, "UTC"),
});
export interface AgentScheduleSpec1 extends ValueOf<typeof AgentScheduleSpec1> {}

/** A run every so many seconds. */
export const AgentScheduleSpec2 = object({
  type: literal("interval"),
  interval_seconds: integer,
  start_at: optional(dateTime),
  timezone: withDefault(string, "UTC"),
});
export interface AgentScheduleSpec2 extends ValueOf<typeof AgentScheduleSpec2> {}

/** Runs at the times of a cron expression. */
export const AgentScheduleSpec3 = object({
  type: literal("cron"),
  cron_expression: string,
  timezone: withDefault(string, "UTC"),
});
export interface AgentScheduleSpec3 extends ValueOf<typeof AgentScheduleSpec3> {}

/** When a schedule starts its runs. */
export const AgentScheduleSpec = tagged("type", AgentScheduleSpec1, AgentScheduleSpec2, AgentScheduleSpec3);
export type AgentScheduleSpec = ValueOf<typeof AgentScheduleSpec>;

/** Whether a schedule still starts runs. */
export const AgentScheduleStatus = enumeration({
  Active: "active",
  Paused: "paused",
  Completed: "completed",
  Deleted: "deleted",
});
export type AgentScheduleStatus = ValueOf<typeof AgentScheduleStatus>;

/** Starts runs of an agent by itself: when, with what input, and what has come of it so far. */
export const AgentSchedule = object({
  object: AgentScheduleObject,
  id: string,
  agent_id: string,
  name: nullable(string),
  status: AgentScheduleStatus,
  schedule: AgentScheduleSpec,
  input: optional(json),
  conversation: optional(json),
  previous_response_id: nullable(string),
  context_management: nullable(list(AgentCompactionContextManagement)),
  metadata: nullable(map(string)),
  temporal_schedule_id: nullable(string),
  last_run_at: nullable(dateTime),
  last_run_id: nullable(string),
  run_count: integer,
  created_at: dateTime,
  updated_at: dateTime,
  deleted_at: nullable(dateTime),
});
export interface AgentSchedule extends ValueOf<typeof AgentSchedule> {}

/** A page of an agent's runs. */
export const AgentRunList = object({
  object: AgentRunListObject,
  data: list(AgentRun),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface AgentRunList extends ValueOf<typeof AgentRunList> {}

/** A page of an agent's schedules. */
export const AgentScheduleList = object({
  object: AgentScheduleListObject,
  data: list(AgentSchedule),
  first_id: nullable(string),
  last_id: nullable(string),
  has_more: boolean,
});
export interface AgentScheduleList extends ValueOf<typeof AgentScheduleList> {}
