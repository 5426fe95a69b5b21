import { asArray, asRecord, asString, type JsonRecord, str } from "../text/json-values.ts";
import { positiveInteger } from "./wire-values.ts";

/** How long before its end a session in the cloud says that it ends. */
export const ABSOLUTE_EXPIRY_WARNING_MS = 30 * 60_000;

const STOP_REASONS = [
  "user_suspend",
  "idle_expired",
  "absolute_expired",
  "runner_drain",
  "runner_recovery",
] as const;

/** The times at which a cloud session ends, or null. */
export interface CloudSessionLifecycle {
  status: string;
  lastUserActivityAt: string | null;
  /** When the computer is suspended if it is not used before. */
  idleExpiresAt: string | null;
  absoluteExpiresAt: string | null;
  workspaceExpiresAt: string | null;
  stopReason: (typeof STOP_REASONS)[number] | null;
  lastCheckpointAt: string | null;
}

/** One session of the sandbox service. */
export interface CodingHarnessSession {
  sessionId: string;
  sessionKind: string;
  status: string;
  /** How often the session has got a computer; 0 for never. Every change has to contain this number. */
  assignmentGeneration: number;
  serviceReady: boolean;
  /** 0 when the session supports no repositories. */
  repositoryManifestVersion: number;
  environmentId: number | null;
  environmentSetupStatus: string | null;
  lifecycle: CloudSessionLifecycle;
  createdAt: string | null;
  updatedAt: string | null;
}

function readCloudSessionLifecycle(record: JsonRecord): CloudSessionLifecycle {
  return {
    status: str(record.status),
    lastUserActivityAt: timeOf(record.last_user_activity_at),
    idleExpiresAt: timeOf(record.idle_expires_at),
    absoluteExpiresAt: timeOf(record.absolute_expires_at),
    workspaceExpiresAt: timeOf(record.workspace_expires_at),
    stopReason: STOP_REASONS.find((reason) => reason === record.stop_reason) ?? null,
    lastCheckpointAt: timeOf(record.last_checkpoint_at),
  };
}

const timeOf = (value: unknown) => (Number.isNaN(Date.parse(str(value))) ? null : str(value));

export function readSession(value: unknown): CodingHarnessSession | null {
  const record = asRecord(value);
  const sessionId = asString(record?.session_id);
  if (!record || !sessionId) return null;
  const services = (asArray(record.managed_services) ?? [])
    .map(asRecord)
    .filter((service) => service?.name === "coding_harness");
  return {
    sessionId,
    sessionKind: str(record.session_kind),
    status: str(record.status),
    assignmentGeneration: Math.max(
      ...[record, ...services].map((holder) => positiveInteger(holder?.assignment_generation) ?? 0),
    ),
    serviceReady: services.at(-1)?.status === "ready",
    repositoryManifestVersion: positiveInteger(record.github_repository_manifest_version) ?? 0,
    environmentId: positiveInteger(record.environment_id),
    environmentSetupStatus: asString(record.environment_setup_status),
    lifecycle: readCloudSessionLifecycle(record),
    createdAt: asString(record.created_at),
    updatedAt: asString(record.updated_at),
  };
}

/** The session in an answer, which is either the answer itself or one of its members. */
export const readSessionPayload = (answer: JsonRecord | null): CodingHarnessSession | null =>
  readSession(asRecord(answer?.session) ?? answer);
