/*
 * Describes the environments that cloud sessions start from, and turns the service's snake_case
 * answers into these types. The record readers are built with `recordReader`, so a value that
 * `needed`, `nullable` or `listOf` finds invalid ends the read with null instead of a half-filled
 * object. They nest: the list reads environments, which read their repositories, and an invalid
 * inner record makes the outer one null as well.
 */
import { asNumber, asRecord, asString } from "../text/json-values.ts";
import { listOf, needed, nullable, positiveInteger, recordReader } from "./wire-values.ts";

/**
 * Caps the `maxRepositories` that is read: a service that says 9 yields 5, one that says 3 yields
 * 3.
 */
export const CLOUD_ENVIRONMENT_REPOSITORY_LIMIT = 5;

/** What the computer of a session may reach. */
export const CLOUD_NETWORK_ACCESS_LEVELS = ["none", "package_managers", "full"] as const;
export type CloudNetworkAccess = (typeof CLOUD_NETWORK_ACCESS_LEVELS)[number];
export const DEFAULT_CLOUD_NETWORK_ACCESS: CloudNetworkAccess = "package_managers";

export interface CloudEnvironmentRepository {
  repositoryId: number;
  /** Absent: the repository's default branch. */
  ref: string | null;
}

/** What sessions in the cloud can begin with: repositories, variables and a script that prepares the computer. */
export interface CloudEnvironment {
  environmentId: number;
  name: string;
  environmentVariables: Record<string, string>;
  setupScript: string | null;
  repositories: CloudEnvironmentRepository[];
  networkAccess: CloudNetworkAccess;
  createdByUserId: string;
  createdAt: string;
  updatedAt: string;
}

export interface CloudEnvironmentList {
  maxRepositories: number;
  environments: CloudEnvironment[];
}

export interface CloudEnvironmentSave {
  /** Null for a new one. */
  environmentId: number | null;
  name: string;
  environmentVariables: Record<string, string>;
  setupScript: string | null;
  repositories: CloudEnvironmentRepository[];
  /** Only set when the person chose a level, since a service that does not know the setting refuses it. */
  networkAccess?: CloudNetworkAccess;
}

export interface CloudSetupRunResult {
  status: "succeeded" | "failed" | "running";
  exitCode: number | null;
  detail: string | null;
}

/**
 * Null for anything but a known level. Within `nullable` that null counts as invalid, so "lan"
 * spoils the environment, while an absent level becomes the default.
 */
export const readCloudNetworkAccess = (value: unknown): CloudNetworkAccess | null =>
  CLOUD_NETWORK_ACCESS_LEVELS.find((level) => level === value) ?? null;

const repositoryOf = recordReader(
  (record): CloudEnvironmentRepository => ({
    repositoryId: needed(positiveInteger(record.repository_id)),
    ref: nullable(record.ref, asString),
  }),
);

/** Names and their values, when every value is a text. */
export function readVariables(value: unknown): Record<string, string> | null {
  const record = asRecord(value);
  // One value of another type rejects the whole record, so { A: 1 } gives null. An empty record
  // passes, since `every` holds when there are no entries.
  if (!record || !Object.values(record).every((entry) => typeof entry === "string")) return null;
  // A shallow copy, so that later changes to the result don't reach the parsed input.
  return { ...(record as Record<string, string>) };
}

export const readCloudEnvironment = recordReader(
  (record): CloudEnvironment => ({
    environmentId: needed(positiveInteger(record.environment_id)),
    name: needed(asString(record.name)),
    environmentVariables: nullable(record.environment_variables, readVariables) ?? {},
    setupScript: nullable(record.setup_script, asString),
    repositories: listOf(record.repositories, repositoryOf, ({ repositoryId }) => repositoryId),
    networkAccess: nullable(record.network_access, readCloudNetworkAccess) ?? DEFAULT_CLOUD_NETWORK_ACCESS,
    createdByUserId: needed(asString(record.created_by_user_id)),
    createdAt: needed(asString(record.created_at)),
    updatedAt: needed(asString(record.updated_at)),
  }),
);

/**
 * One invalid environment, or two with the same id, makes the whole list null.
 */
export const readCloudEnvironmentList = recordReader(
  (record): CloudEnvironmentList => ({
    maxRepositories: Math.min(
      needed(positiveInteger(record.max_repositories)),
      CLOUD_ENVIRONMENT_REPOSITORY_LIMIT,
    ),
    environments: listOf(record.environments, readCloudEnvironment, ({ environmentId }) => environmentId),
  }),
);

const RESULTS = ["succeeded", "failed", "running"] as const;

/**
 * Only the status can spoil this result. An exit code of 1.5 becomes null, and 0 is kept because
 * the check is for an integer, not for truthiness.
 */
export const readCloudSetupRunResult = recordReader(
  (record): CloudSetupRunResult => ({
    status: needed(RESULTS.find((known) => known === record.status)),
    exitCode: Number.isInteger(record.exit_code) ? asNumber(record.exit_code) : null,
    detail: asString(record.detail),
  }),
);
