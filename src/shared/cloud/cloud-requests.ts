import type { Method } from "../protocol/method.ts";
import type {
  CloudEnvironment,
  CloudEnvironmentList,
  CloudEnvironmentSave,
  CloudSetupRunResult,
} from "./cloud-environments.ts";
import type {
  CloudFailure,
  CloudRepositoryManifest,
  CloudSessionRepository,
  SandboxGitHubConnection,
} from "./cloud-repositories.ts";
import type { CloudSessionLifecycle } from "./cloud-session.ts";

/** A refusal of the service: a whole sentence for the person, and what the service itself said when it did. */
export interface CloudRefusal {
  ok: false;
  error: string;
  failure?: CloudFailure;
}

type Cloud<Answer> = ({ ok: true } & Answer) | CloudRefusal;

interface OfSession {
  sessionId: string;
}

/** The repositories after a change, also when it was refused; absent when they can't be read. */
interface WithManifest {
  manifest?: CloudRepositoryManifest;
}

interface ManifestState {
  repositoryManifestVersion: number;
  /** Absent when the service does not report it. */
  environmentSetupStatus?: string;
}

export type CloudManifestAnswer =
  | ({ ok: true; manifest: CloudRepositoryManifest } & ManifestState)
  | ({ ok: false; error: string } & ManifestState);

export type CloudCloneAnswer =
  ({ ok: true; repository: CloudSessionRepository } & WithManifest) | (CloudRefusal & WithManifest);

export type CloudDismissAnswer =
  { ok: true; manifest: CloudRepositoryManifest } | (CloudRefusal & WithManifest);

export type CloudLifecycleAnswer = Cloud<{ lifecycle: CloudSessionLifecycle }>;

export interface CloudMethods {
  "app/sandbox/check": Method<undefined, Cloud<{ kind: "session" | "api-key"; sessions: number }>>;
  /** Without a model, the one in the settings is used. */
  "app/sandbox/create": Method<
    { environmentId?: number; model?: string },
    Cloud<{ sessionId: string; repositoryManifestVersion: number }>
  >;
  "app/sandbox/setup": Method<OfSession, Cloud<CloudSetupRunResult>>;
  "app/sandbox/lifecycle": Method<OfSession, CloudLifecycleAnswer>;
  "app/sandbox/suspend": Method<OfSession, CloudLifecycleAnswer>;
  "app/sandbox/resume": Method<OfSession, CloudLifecycleAnswer>;
  "app/sandbox/repositories": Method<OfSession, CloudManifestAnswer>;
  "app/sandbox/clone": Method<
    OfSession & { clone: { repositoryId: number; ref?: string } },
    CloudCloneAnswer
  >;
  "app/sandbox/repository/dismiss": Method<OfSession & { repositoryId: number }, CloudDismissAnswer>;
  "app/sandbox/createPullRequest": Method<OfSession & { repositoryId: number }, Cloud<{ url: string }>>;
  /** `refresh` has the service ask GitHub anew, `verify` whether the connection still holds. */
  "app/sandbox/github": Method<
    { refresh?: boolean; verify?: boolean },
    Cloud<{ connection?: SandboxGitHubConnection; refreshError?: string }>
  >;
  /** Opens GitHub's page in the system's browser; the connection exists when the person has agreed there. */
  "app/sandbox/github/connect": Method<undefined, { ok: true } | { ok: false; error?: string }>;
  "app/environments/list": Method<undefined, Cloud<CloudEnvironmentList>>;
  "app/environments/save": Method<{ save: CloudEnvironmentSave }, Cloud<{ environment: CloudEnvironment }>>;
  "app/environments/delete": Method<{ environmentId: number }, Cloud<unknown>>;
}
