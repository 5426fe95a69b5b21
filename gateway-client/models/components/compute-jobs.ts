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
  number,
  object,
  optional,
  string,
  type ValueOf,
} from "../../lib/schema.ts";
import { ComputeLimits, ComputeRequest, ComputeStandaloneVolumeMount } from "./compute-workload-requests.ts";

/** How far a job or service is. */
export const ComputeResourceState = enumeration({
  Requested: "requested",
  Allocating: "allocating",
  Provisioning: "provisioning",
  Running: "running",
  Ready: "ready",
  Finalizing: "finalizing",
  Terminating: "terminating",
  Succeeded: "succeeded",
  Failed: "failed",
  Terminated: "terminated",
});
export type ComputeResourceState = ValueOf<typeof ComputeResourceState>;

/** How far one machine of a job or service is. */
export const ComputeInstanceState = enumeration({
  Requested: "requested",
  Starting: "starting",
  Running: "running",
  Ready: "ready",
  Busy: "busy",
  Stopping: "stopping",
  Stopped: "stopped",
  Succeeded: "succeeded",
  Failed: "failed",
  Lost: "lost",
  Unknown: "unknown",
});
export type ComputeInstanceState = InputOf<typeof ComputeInstanceState>;

/** The unit of time in which a job is charged. */
export const PricingModel = enumeration({
  InstanceMinutes: "instance_minutes",
  InstanceSeconds: "instance_seconds",
});
export type PricingModel = ValueOf<typeof PricingModel>;

/** Whether a service grows and shrinks by itself at the moment. */
export const ComputeAutoscalerStateStatus = enumeration({
  Disabled: "disabled",
  Active: "active",
  CoolingDown: "cooling_down",
  Blocked: "blocked",
  Unknown: "unknown",
});
export type ComputeAutoscalerStateStatus = ValueOf<typeof ComputeAutoscalerStateStatus>;

/** Whether the platform or the work itself wrote a line. */
export const ComputeLogSource1 = enumeration({ System: "system", User: "user" });
export type ComputeLogSource1 = ValueOf<typeof ComputeLogSource1>;

/** Whose lines a list of log lines is to hold. */
export const ComputeLogSource = ComputeLogSource1;
export type ComputeLogSource = ComputeLogSource1;

/** Where a program wrote a line. */
export const Stream = enumeration({ Stdout: "stdout", Stderr: "stderr" });
export type Stream = ValueOf<typeof Stream>;

/** Whether a list starts with its oldest or newest entry. */
export const ComputeOrder = enumeration({ Asc: "asc", Desc: "desc" });
export type ComputeOrder = InputOf<typeof ComputeOrder>;

/** The hardware that work was given. */
export const ComputeHardware = object({
  accelerator: string,
  gpu_count: integer,
  gpu_memory_gb: integer,
  interconnect: optional(string),
});
export interface ComputeHardware extends ValueOf<typeof ComputeHardware> {}

/** Where a running container can be reached. */
export const ComputeEndpoint = object({
  host: string,
  name: string,
  port: integer,
  protocol: string,
  url: optional(string),
});
export interface ComputeEndpoint extends ValueOf<typeof ComputeEndpoint> {}

/** How to log in to a running container. */
export const ComputeSSH = object({
  command: string,
  host: string,
  port: integer,
  user: string,
});
export interface ComputeSSH extends ValueOf<typeof ComputeSSH> {}

/** Why something is in its state. */
export const ComputeReason = object({
  code: string,
  details: optional(map(json)),
  message: string,
});
export interface ComputeReason extends ValueOf<typeof ComputeReason> {}

/** A job: what it was given, what it has cost, and how far it is. */
export const ComputeJob = object({
  accrued_usd: number,
  allocated_at: optional(dateTime),
  compute: ComputeRequest,
  created_at: dateTime,
  current_price_usd_hr: optional(number),
  endpoints: list(ComputeEndpoint),
  hardware: optional(ComputeHardware),
  id: string,
  instance_price_usd_hr: optional(number),
  limits: ComputeLimits,
  name: optional(string),
  price_usd_hr: optional(number),
  pricing_model: optional(PricingModel),
  provider: optional(string),
  reason: nullable(ComputeReason),
  ssh: optional(ComputeSSH),
  started_at: nullable(dateTime),
  state: ComputeResourceState,
  terminal_at: nullable(dateTime),
  volumes: optional(list(ComputeStandaloneVolumeMount)),
  exit_code: optional(integer),
});
export interface ComputeJob extends ValueOf<typeof ComputeJob> {}

/** One machine of a job or service. */
export const ComputeInstance = object({
  allocated_at: optional(dateTime),
  confirmed_absent_at: optional(dateTime),
  created_at: optional(dateTime),
  draining_at: optional(dateTime),
  endpoints: list(ComputeEndpoint),
  exit_code: optional(integer),
  hardware: ComputeHardware,
  host: optional(string),
  id: string,
  price_usd_hr: optional(number),
  private_host: optional(string),
  provider_id: string,
  provider_resource_type: string,
  rank: optional(integer),
  ready: optional(boolean),
  ready_at: optional(dateTime),
  reason: optional(ComputeReason),
  region: optional(string),
  replica_activation_generation: optional(integer),
  replica_id: optional(string),
  replica_index: optional(integer),
  replica_ordinal: optional(integer),
  ssh: optional(ComputeSSH),
  started_at: optional(dateTime),
  state: ComputeInstanceState,
  terminal_at: optional(dateTime),
});
export interface ComputeInstance extends ValueOf<typeof ComputeInstance> {}

/** How a service grows and shrinks by itself, and what holds it back. */
export const ComputeAutoscalerState = object({
  blocked_reason: nullable(string),
  drain_timeout_seconds: integer,
  evaluation_interval_seconds: integer,
  last_scale_at: nullable(dateTime),
  observed_at: nullable(dateTime),
  observed_concurrency: nullable(integer),
  recommended_replicas: nullable(integer),
  status: ComputeAutoscalerStateStatus,
});
export interface ComputeAutoscalerState extends ValueOf<typeof ComputeAutoscalerState> {}

/** A line that a job or service wrote. */
export const ComputeLog = object({
  id: string,
  instance_rank: optional(integer),
  message: string,
  source: ComputeLogSource1,
  stream: Stream,
  timestamp: dateTime,
});
export interface ComputeLog extends ValueOf<typeof ComputeLog> {}

/** Something that happened to a job or service. */
export const ComputeEvent = object({
  data: map(json),
  id: string,
  timestamp: dateTime,
  type: string,
});
export interface ComputeEvent extends ValueOf<typeof ComputeEvent> {}

/** A page of jobs. */
export const ComputeJobList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeJob),
});
export interface ComputeJobList extends ValueOf<typeof ComputeJobList> {}

/** A page of machines. */
export const ComputeInstanceList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeInstance),
});
export interface ComputeInstanceList extends ValueOf<typeof ComputeInstanceList> {}

/** A page of log lines. */
export const ComputeLogList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeLog),
});
export interface ComputeLogList extends ValueOf<typeof ComputeLogList> {}

/** A page of events. */
export const ComputeEventList = object({
  next_cursor: nullable(string),
  total: integer,
  data: list(ComputeEvent),
});
export interface ComputeEventList extends ValueOf<typeof ComputeEventList> {}

/** Why the compute platform refused. */
export const ComputeError = object({
  code: string,
  details: optional(map(json)),
  message: string,
  request_id: string,
});
export interface ComputeError extends ValueOf<typeof ComputeError> {}

/** What the compute platform answers in place of what was asked for. */
export const ComputeErrorEnvelope = object({
  error: ComputeError,
});
export interface ComputeErrorEnvelope extends ValueOf<typeof ComputeErrorEnvelope> {}
