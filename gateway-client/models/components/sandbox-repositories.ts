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

/** One GitHub repository that the connected account reaches. */
export const ConnectedRepository = object({
  repository_id: integer,
  owner: string,
  repository: string,
  private: boolean,
  default_branch: optional(nullable(string)),
});
export interface ConnectedRepository extends ValueOf<typeof ConnectedRepository> {}

/** The connected GitHub account with its repositories. */
export const Connection = object({
  github_login: string,
  github_user_id: integer,
  scopes: string,
  synced_at: dateTime,
  token_invalid_at: optional(nullable(dateTime)),
  repositories: list(ConnectedRepository),
});
export interface Connection extends ValueOf<typeof Connection> {}

/** The answer that reports the current connection. */
export const ConnectionEnvelope = object({
  connection: optional(nullable(Connection)),
});
export interface ConnectionEnvelope extends ValueOf<typeof ConnectionEnvelope> {}

/** Completes the sign-in at GitHub with what its redirect brought. */
export const ConnectRequest = object({
  code: string,
  state: string,
});
export interface ConnectRequest extends InputOf<typeof ConnectRequest> {}

/** Clones a connected repository into a session, at a given commit. */
export const GitHubReadCloneRequest = object({
  assignment_generation: integer,
  repository_id: integer,
  owner: string,
  repository: string,
  base_sha: string,
});
export interface GitHubReadCloneRequest extends InputOf<typeof GitHubReadCloneRequest> {}

/** The outcome of a clone. */
export const GitHubReadCloneResult = object({
  session_id: string,
  assignment_generation: integer,
  repository_id: integer,
  owner: string,
  repository: string,
  base_sha: string,
  checkout_path: optional(nullable(string)),
});
export interface GitHubReadCloneResult extends ValueOf<typeof GitHubReadCloneResult> {}

/** Pushes a branch of a session's checkout. */
export const GitHubPushRequest = object({
  assignment_generation: integer,
  branch: string,
  checkout_path: withDefault(string, ""),
  force: withDefault(boolean, false),
});
export interface GitHubPushRequest extends InputOf<typeof GitHubPushRequest> {}

/** The outcome of a push. */
export const GitHubPushResult = object({
  session_id: string,
  assignment_generation: integer,
  repository_id: integer,
  owner: string,
  repository: string,
  branch: string,
  remote_head_sha: string,
  no_changes: boolean,
});
export interface GitHubPushResult extends ValueOf<typeof GitHubPushResult> {}

/** Opens a pull request for a branch, or updates the one that is there. */
export const GitHubPullRequestRequest = object({
  branch: string,
  title: string,
  body: withDefault(string, ""),
  base: optional(nullable(string)),
  draft: withDefault(boolean, false),
  checkout_path: withDefault(string, ""),
});
export interface GitHubPullRequestRequest extends InputOf<typeof GitHubPullRequestRequest> {}

/** The pull request after the call. */
export const GitHubPullRequestResult = object({
  session_id: string,
  repository_id: integer,
  owner: string,
  repository: string,
  number: integer,
  url: string,
  state: string,
  draft: boolean,
  head_branch: string,
  base_branch: nullable(string),
  created: boolean,
});
export interface GitHubPullRequestResult extends ValueOf<typeof GitHubPullRequestResult> {}

/** Removes a repository from a session. */
export const DismissSessionRepositoryRequest = object({
  assignment_generation: integer,
});
export interface DismissSessionRepositoryRequest extends InputOf<typeof DismissSessionRepositoryRequest> {}

/** Whether a repository is ready for work in its session. */
export const SessionRepositoryModelStatus = enumeration({
  Cloning: "cloning",
  Ready: "ready",
  Failed: "failed",
});
export type SessionRepositoryModelStatus = ValueOf<typeof SessionRepositoryModelStatus>;

/** Why a repository can't be used in its session. */
export const SessionRepositoryFailure = object({
  code: string,
  message: string,
  retryable: boolean,
});
export interface SessionRepositoryFailure extends ValueOf<typeof SessionRepositoryFailure> {}

/** The last push made from the repository. */
export const SessionRepositoryPush = object({
  branch: string,
  head_sha: string,
  pushed_at: dateTime,
});
export interface SessionRepositoryPush extends ValueOf<typeof SessionRepositoryPush> {}

/** The pull request of the repository. */
export const SessionRepositoryPullRequest = object({
  number: integer,
  url: optional(nullable(string)),
  state: optional(nullable(string)),
  draft: optional(nullable(boolean)),
  head_branch: optional(nullable(string)),
  base_branch: optional(nullable(string)),
  updated_at: optional(nullable(dateTime)),
});
export interface SessionRepositoryPullRequest extends ValueOf<typeof SessionRepositoryPullRequest> {}

/** One repository checked out in a session. */
export const SessionRepositoryModel = object({
  repository_id: integer,
  owner: string,
  repository: string,
  requested_ref: optional(nullable(string)),
  ref: string,
  default_branch: optional(nullable(string)),
  base_sha: string,
  checkout_alias: string,
  checkout_path: string,
  status: SessionRepositoryModelStatus,
  failure: optional(nullable(SessionRepositoryFailure)),
  last_push: optional(nullable(SessionRepositoryPush)),
  pull_request: optional(nullable(SessionRepositoryPullRequest)),
  created_at: dateTime,
  updated_at: dateTime,
});
export interface SessionRepositoryModel extends ValueOf<typeof SessionRepositoryModel> {}

/** The repositories checked out in one session. */
export const SessionRepositoryManifest = object({
  max_repositories: withDefault(integer, 5),
  repositories: list(SessionRepositoryModel),
});
export interface SessionRepositoryManifest extends ValueOf<typeof SessionRepositoryManifest> {}

/** Adds a repository to a session. */
export const PutSessionRepositoryRequest = object({
  assignment_generation: integer,
  ref: optional(nullable(string)),
});
export interface PutSessionRepositoryRequest extends InputOf<typeof PutSessionRepositoryRequest> {}

/** The GitHub repositories that the connected account reaches. */
export const RepositoryList = object({
  repositories: list(ConnectedRepository),
});
export interface RepositoryList extends ValueOf<typeof RepositoryList> {}

/** A reference resolved to a commit. */
export const ResolvedReference = object({
  repository_id: integer,
  owner: string,
  repository: string,
  ref: string,
  sha: string,
  default_branch: string,
});
export interface ResolvedReference extends ValueOf<typeof ResolvedReference> {}
