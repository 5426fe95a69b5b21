import {
  dateTime,
  enumeration,
  type InputOf,
  integer,
  list,
  map,
  nullable,
  object,
  optional,
  string,
  type ValueOf,
  withDefault,
} from "../../lib/schema.ts";
import { NetworkAccess } from "./sandbox-sessions.ts";

/** A GitHub repository and the reference that is wanted of it. */
export const EnvironmentRepositoryModel = object({
  repository_id: integer,
  ref: optional(nullable(string)),
});
export interface EnvironmentRepositoryModel extends ValueOf<typeof EnvironmentRepositoryModel> {}

/** Creates an environment or replaces it. */
export const SaveEnvironmentRequest = object({
  name: string,
  environment_variables: optional(map(string)),
  setup_script: optional(nullable(string)),
  repositories: optional(list(EnvironmentRepositoryModel)),
  network_access: optional(nullable(NetworkAccess)),
});
export interface SaveEnvironmentRequest extends InputOf<typeof SaveEnvironmentRequest> {}

/** What a new sandbox starts with: variables, a setup script, repositories and network access. */
export const EnvironmentModel = object({
  environment_id: integer,
  name: string,
  environment_variables: map(string),
  setup_script: optional(nullable(string)),
  repositories: list(EnvironmentRepositoryModel),
  network_access: NetworkAccess,
  created_by_user_id: string,
  created_at: dateTime,
  updated_at: dateTime,
});
export interface EnvironmentModel extends ValueOf<typeof EnvironmentModel> {}

/** The caller's sandbox environments and the service's repository limit. */
export const EnvironmentList = object({
  max_repositories: withDefault(integer, 5),
  environments: list(EnvironmentModel),
});
export interface EnvironmentList extends ValueOf<typeof EnvironmentList> {}

/** The state of an environment's setup run in a session. */
export const EnvironmentSetupRunModelStatus = enumeration({
  Succeeded: "succeeded",
  Failed: "failed",
  Running: "running",
});
export type EnvironmentSetupRunModelStatus = ValueOf<typeof EnvironmentSetupRunModelStatus>;

/** The outcome of running an environment's setup in a session. */
export const EnvironmentSetupRunModel = object({
  session_id: string,
  status: EnvironmentSetupRunModelStatus,
  exit_code: optional(nullable(integer)),
  detail: optional(nullable(string)),
});
export interface EnvironmentSetupRunModel extends ValueOf<typeof EnvironmentSetupRunModel> {}

/** Asks which commit a reference stands for. */
export { EnvironmentRepositoryModel as ResolveReferenceRequest };
