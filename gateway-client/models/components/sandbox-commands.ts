import {
  boolean,
  enumeration,
  type InputOf,
  integer,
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

/** What runs a piece of code; some have two names. */
export const CodeRuntime = enumeration({
  Python: "python",
  Python3: "python3",
  Javascript: "javascript",
  Node: "node",
  Go: "go",
  Bash: "bash",
  Shell: "shell",
  Sh: "sh",
});
export type CodeRuntime = ValueOf<typeof CodeRuntime>;

/** A piece of code to run in a sandbox. */
export const CodeRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  runtime: optional(CodeRuntime),
  code: string,
  cwd: optional(nullable(string)),
  env: optional(map(string)),
  timeout_seconds: withDefault(integer, 60),
});
export interface CodeRequest extends InputOf<typeof CodeRequest> {}

/** A command to run in a sandbox. */
export const CommandRequest = object({
  session_id: string,
  session_token: optional(nullable(string)),
  command_request_id: optional(nullable(string)),
  command: string,
  args: optional(list(string)),
  cwd: optional(nullable(string)),
  env: optional(map(string)),
  timeout_seconds: withDefault(integer, 60),
});
export interface CommandRequest extends InputOf<typeof CommandRequest> {}

/** How much memory a run took, and whether it was ended for want of it. */
export const RuntimeResourceUsage = object({
  reserved_memory_mib: optional(nullable(integer)),
  peak_memory_mib: optional(nullable(number)),
  memory_pressure: optional(nullable(number)),
  oom_killed: withDefault(boolean, false),
});
export interface RuntimeResourceUsage extends ValueOf<typeof RuntimeResourceUsage> {}

/** What a piece of code wrote, and the files that it changed. */
export const CodeResult = object({
  session_id: string,
  runtime: CodeRuntime,
  cwd: string,
  stdout: withDefault(string, ""),
  stderr: withDefault(string, ""),
  exit_code: integer,
  files_changed: optional(list(string)),
  resource_usage: optional(nullable(RuntimeResourceUsage)),
});
export interface CodeResult extends ValueOf<typeof CodeResult> {}

/** What a command wrote, and the files that it changed. */
export const CommandResult = object({
  session_id: string,
  command: string,
  args: optional(list(string)),
  cwd: string,
  stdout: withDefault(string, ""),
  stderr: withDefault(string, ""),
  exit_code: integer,
  files_changed: optional(list(string)),
  resource_usage: optional(nullable(RuntimeResourceUsage)),
});
export interface CommandResult extends ValueOf<typeof CommandResult> {}

/** Why the sandbox of a coding agent stopped. */
export const CodingHarnessStopReason = enumeration({
  UserSuspend: "user_suspend",
  IdleExpired: "idle_expired",
  AbsoluteExpired: "absolute_expired",
  RunnerDrain: "runner_drain",
  RunnerRecovery: "runner_recovery",
});
export type CodingHarnessStopReason = ValueOf<typeof CodingHarnessStopReason>;

/** Where a person lets the sandbox service into their GitHub account, and for how long that can be done. */
export const AuthorizeIntent = object({
  state: string,
  authorize_url: string,
  expires_in_seconds: integer,
});
export interface AuthorizeIntent extends ValueOf<typeof AuthorizeIntent> {}
