/*
 * Declares the schemas for sandbox prices and sandbox usage, and derives a static type of the same
 * name from each, so a field is changed in one place. The pricing card and its update share one
 * rate shape. Usage nests: a page holds buckets, a bucket holds results, and a result puts
 * counters beside nullable fields such as user, operation and session kind.
 */
import {
  boolean,
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  literal,
  map,
  nullable,
  number,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { SessionKind } from "./sandbox-sessions.ts";

/** What an hour costs, and a gibibyte for an hour. */
export const SandboxPriceRate = object({
  per_hour: withDefault(number, 0),
  per_gib_hour: withDefault(number, 0),
});
export interface SandboxPriceRate extends ValueOf<typeof SandboxPriceRate> {}

/** What sandboxes cost. */
export const SandboxPricingCard = object({
  object: withDefault(literal("sandbox.pricing"), "sandbox.pricing"),
  rates: optional(map(SandboxPriceRate)),
  updated_at: optional(nullable(dateTime)),
  updated_by: optional(nullable(string)),
});
/**
 * `rates` may be absent here, though an update must carry it. Its keys are not limited to a known
 * set by this schema.
 */
export interface SandboxPricingCard extends ValueOf<typeof SandboxPricingCard> {}

/** Sets what sandboxes cost. */
export const SandboxPricingUpdate = object({
  rates: map(SandboxPriceRate),
});
/**
 * Typed with `InputOf` because a caller writes it. The default for a price left out of an entry is
 * 0, not the price set before.
 */
export interface SandboxPricingUpdate extends InputOf<typeof SandboxPricingUpdate> {}

/** What was done in a sandbox. */
export const SandboxUsageOperation = enumeration({
  SessionStart: "session_start",
  SessionStop: "session_stop",
  SessionTerminate: "session_terminate",
  Turn: "turn",
  RepoTask: "repo_task",
  Command: "command",
  Code: "code",
  WorkspaceManifest: "workspace_manifest",
  WorkspaceDownload: "workspace_download",
  WorkspaceArchiveDownload: "workspace_archive_download",
  WorkspaceUpload: "workspace_upload",
  WorkspaceArchiveUpload: "workspace_archive_upload",
});
export type SandboxUsageOperation = ValueOf<typeof SandboxUsageOperation>;

/** What was used, for one group of a stretch of time. */
export const SandboxUsageResult = object({
  object: withDefault(literal("organization.usage.sandbox.result"), "organization.usage.sandbox.result"),
  num_operations: withDefault(integer, 0),
  num_sessions: withDefault(integer, 0),
  request_count: withDefault(integer, 0),
  duration_ms: withDefault(integer, 0),
  workspace_bytes_in: withDefault(integer, 0),
  workspace_bytes_out: withDefault(integer, 0),
  files_changed_count: withDefault(integer, 0),
  oom_killed_count: withDefault(integer, 0),
  peak_memory_mib: optional(nullable(number)),
  reserved_memory_mib: optional(nullable(integer)),
  user_id: optional(nullable(string)),
  api_key_id: optional(nullable(string)),
  org_id: optional(nullable(string)),
  operation: optional(nullable(SandboxUsageOperation)),
  provider: optional(nullable(string)),
  session_kind: optional(nullable(SessionKind)),
});
/**
 * The counters default to 0, so a missing count reads like a real zero; the two memory figures
 * have no default and can stay absent or null. `provider` is a plain string, not the
 * `SandboxProvider` enumeration.
 */
export interface SandboxUsageResult extends ValueOf<typeof SandboxUsageResult> {}

/** What was used in one stretch of time. */
export const SandboxUsageBucket = object({
  object: withDefault(literal("bucket"), "bucket"),
  start_time: integer,
  end_time: integer,
  results: optional(list(SandboxUsageResult)),
});
/**
 * Both times are integers, unlike the `dateTime` of the pricing card. `results` may be absent, so
 * check before looping.
 */
export interface SandboxUsageBucket extends ValueOf<typeof SandboxUsageBucket> {}

/** One page of the usage report. */
export const SandboxUsagePage = object({
  object: withDefault(literal("page"), "page"),
  data: optional(list(SandboxUsageBucket)),
  has_more: withDefault(boolean, false),
  next_page: optional(nullable(string)),
});
/**
 * A page without `has_more` counts as the last one, since the default is false.
 */
export interface SandboxUsagePage extends ValueOf<typeof SandboxUsagePage> {}

/** How long the stretches of a usage report are. */
export const SandboxUsageBucketWidth = enumeration({ Onem: "1m", Oneh: "1h", Oned: "1d" });
export type SandboxUsageBucketWidth = ValueOf<typeof SandboxUsageBucketWidth>;
