import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { CodingHarnessStopReason } from "./sandbox-commands.ts";
import { Access } from "./shell-environments.ts";

/** One memory store mounted into a sandbox session. */
export const MemoryMount = object({
  store_id: string,
  label: string,
  access: optional(Access),
});
export interface MemoryMount extends ValueOf<typeof MemoryMount> {}

/** A feature asked for when a session is created and reported in its record. */
export const SandboxFeature = enumeration({ Python: "python", Git: "git", ClaudeCode: "claude-code" });
export type SandboxFeature = ValueOf<typeof SandboxFeature>;

/** The size class of the sandbox. */
export const SandboxResourceClass = enumeration({ Medium: "medium" });
export type SandboxResourceClass = ValueOf<typeof SandboxResourceClass>;

/** The runtime image profile of the sandbox. */
export const SandboxRuntimeProfile = enumeration({ Standard: "standard", EvalPython: "eval-python" });
export type SandboxRuntimeProfile = ValueOf<typeof SandboxRuntimeProfile>;

/** What a session is for. */
export const SessionKind = enumeration({
  Standard: "standard",
  Browser: "browser",
  CodingHarness: "coding_harness",
});
export type SessionKind = ValueOf<typeof SessionKind>;

/** Asks for a new sandbox session. */
export const CreateSessionRequest = object({
  session_id: string,
  session_key: optional(nullable(string)),
  user_id: withDefault(string, "demo-user"),
  session_kind: optional(SessionKind),
  resource_class: optional(nullable(SandboxResourceClass)),
  ttl_seconds: withDefault(integer, 600),
  sandbox_features: optional(list(SandboxFeature)),
  runtime_profile: optional(SandboxRuntimeProfile),
  memory_mounts: optional(list(MemoryMount)),
  queue_if_full: withDefault(boolean, false),
  skip_llm_credential_exchange: withDefault(boolean, false),
  environment_id: optional(nullable(integer)),
});
export interface CreateSessionRequest extends InputOf<typeof CreateSessionRequest> {}

/** What runs a session's sandbox. */
export const SandboxProvider = enumeration({
  InMemory: "in-memory",
  RunnerProcess: "runner-process",
  RunnerDocker: "runner-docker",
  RunnerFirecracker: "runner-firecracker",
});
export type SandboxProvider = ValueOf<typeof SandboxProvider>;

/** The services that the sandbox service runs inside a session. */
export const ManagedServiceName = enumeration({ CodingHarness: "coding_harness" });
export type ManagedServiceName = ValueOf<typeof ManagedServiceName>;

/** Whether a service inside a sandbox can be used. */
export const ManagedServiceStatus = enumeration({
  Starting: "starting",
  Ready: "ready",
  Unhealthy: "unhealthy",
  Stopped: "stopped",
});
export type ManagedServiceStatus = ValueOf<typeof ManagedServiceStatus>;

/** One service that runs inside a session's sandbox, with the container port it listens on. */
export const ManagedServiceRecord = object({
  name: ManagedServiceName,
  container_port: integer,
  assignment_generation: integer,
  status: optional(ManagedServiceStatus),
  failure_reason: optional(nullable(string)),
});
export interface ManagedServiceRecord extends ValueOf<typeof ManagedServiceRecord> {}

/** The outbound network access of a sandbox. */
export const NetworkAccess = enumeration({ None: "none", PackageManagers: "package_managers", Full: "full" });
export type NetworkAccess = ValueOf<typeof NetworkAccess>;

/** The life state of a session. */
export const SessionStatus = enumeration({
  Queued: "queued",
  Pending: "pending",
  Provisioning: "provisioning",
  Running: "running",
  Idle: "idle",
  Stopping: "stopping",
  Stopped: "stopped",
  Failed: "failed",
  Terminated: "terminated",
});
export type SessionStatus = ValueOf<typeof SessionStatus>;

/** One sandbox session as the gateway keeps it. */
export const SessionRecord = object({
  session_id: string,
  session_key: optional(nullable(string)),
  user_id: string,
  org_id: optional(nullable(string)),
  team_id: optional(nullable(string)),
  status: optional(SessionStatus),
  session_kind: optional(SessionKind),
  resource_class: optional(nullable(SandboxResourceClass)),
  assignment_generation: withDefault(integer, 1),
  managed_services: optional(list(ManagedServiceRecord)),
  github_repository_manifest_version: optional(nullable(integer)),
  environment_id: optional(nullable(integer)),
  environment_setup_status: optional(nullable(string)),
  environment_network_access: optional(nullable(NetworkAccess)),
  ttl_seconds: withDefault(integer, 600),
  workspace_expires_at: optional(nullable(dateTime)),
  last_user_activity_at: optional(nullable(dateTime)),
  idle_expires_at: optional(nullable(dateTime)),
  absolute_expires_at: optional(nullable(dateTime)),
  stop_reason: optional(nullable(CodingHarnessStopReason)),
  runner_cleanup_hold_reason: optional(nullable(string)),
  runner_cleanup_held_at: optional(nullable(dateTime)),
  last_checkpoint_at: optional(nullable(dateTime)),
  last_checkpoint_generation: optional(nullable(integer)),
  sandbox_features: optional(list(SandboxFeature)),
  runtime_profile: optional(SandboxRuntimeProfile),
  memory_mounts: optional(list(MemoryMount)),
  api_key_id: optional(nullable(string)),
  permissions: optional(list(string)),
  sandbox_memory_mib: withDefault(integer, 256),
  created_at: optional(dateTime),
  updated_at: optional(dateTime),
});
export interface SessionRecord extends ValueOf<typeof SessionRecord> {}

/** A new session, with the token that opens its files and addresses. */
export const CreateSessionResponse = object({
  session: SessionRecord,
  session_token: optional(nullable(string)),
  provider: optional(nullable(SandboxProvider)),
});
export interface CreateSessionResponse extends ValueOf<typeof CreateSessionResponse> {}

/** Ends a session, if it is of the expected kind. */
export const TerminateSessionRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  expected_session_kind: optional(nullable(SessionKind)),
});
export interface TerminateSessionRequest extends InputOf<typeof TerminateSessionRequest> {}

/** A session after its end. */
export const TerminateSessionResponse = object({
  session: SessionRecord,
});
export interface TerminateSessionResponse extends ValueOf<typeof TerminateSessionResponse> {}

/** The address at which a session answers. */
export const SessionUrlResponse = object({
  session_id: string,
  url: string,
});
export interface SessionUrlResponse extends ValueOf<typeof SessionUrlResponse> {}
