/*
 * Reads what the sandbox service says about repositories, in two ways. The manifest of a session
 * is strict: any invalid entry, repeated id or excess over the limit makes it null, so a caller
 * never works with part of it. The GitHub connection is lenient: invalid repositories are left out
 * and the others remain. Both build on `recordReader`, whose null either travels outward through
 * `needed` and `nullable` or is dropped by `readRepositories`.
 */
import { asArray, asBoolean, asNumber, asString, str } from "../text/json-values.ts";
import { listOf, needed, nullable, positiveInteger, recordReader } from "./wire-values.ts";

/** A limit of our own for the repositories of a session, in case the service allows more. */
const CLOUD_REPOSITORY_LIMIT = 5;

/** Why the service refused something, or why a repository failed. */
export interface CloudFailure {
  code: string;
  message: string;
  retryable: boolean;
}

interface CloudPullRequest {
  number: number;
  url: string | null;
  state: string | null;
  draft: boolean | null;
  headBranch: string | null;
  baseBranch: string | null;
  updatedAt: string | null;
}

/** A repository's copy on the computer of a cloud session. */
export interface CloudSessionRepository {
  /**
   * Unique within a manifest, because `listOf` refuses two entries with the same id.
   */
  repositoryId: number;
  owner: string;
  repository: string;
  /** The branch or tag that was requested. */
  requestedRef: string | null;
  ref: string;
  defaultBranch: string | null;
  baseSha: string;
  checkoutAlias: string;
  checkoutPath: string;
  status: "cloning" | "ready" | "failed";
  failure: CloudFailure | null;
  /**
   * Null when the service reports no push; a push that lacks one of its three values is invalid
   * instead.
   */
  lastPush: { branch: string; headSha: string; pushedAt: string } | null;
  pullRequest: CloudPullRequest | null;
  createdAt: string;
  updatedAt: string;
}

/** The repositories of one cloud session. */
export interface CloudRepositoryManifest {
  /**
   * Not always the service's own number: reading lowers it to `CLOUD_REPOSITORY_LIMIT` when it is
   * higher.
   */
  maxRepositories: number;
  repositories: CloudSessionRepository[];
}

/**
 * All three values are required. A failure that lacks one reads as null, which `nullable` in the
 * surrounding reader treats as invalid, so the manifest is lost too.
 */
const failureOf = recordReader(
  ({ code, message, retryable }): CloudFailure => ({
    code: needed(asString(code)),
    message: needed(asString(message)),
    retryable: needed(asBoolean(retryable)),
  }),
);

/**
 * Only the number is required. The other values may be absent, but one of the wrong type, such as
 * "yes" for `draft`, still makes the pull request unreadable.
 */
const pullRequestOf = recordReader(
  (record): CloudPullRequest => ({
    number: needed(positiveInteger(record.number)),
    url: nullable(record.url, asString),
    state: nullable(record.state, asString),
    draft: nullable(record.draft, asBoolean),
    headBranch: nullable(record.head_branch, asString),
    baseBranch: nullable(record.base_branch, asString),
    updatedAt: nullable(record.updated_at, asString),
  }),
);

const pushOf = recordReader((record) => ({
  branch: needed(asString(record.branch)),
  headSha: needed(asString(record.head_sha)),
  pushedAt: needed(asString(record.pushed_at)),
}));

/**
 * Has to match the union in `CloudSessionRepository`. A status that isn't listed, such as "lost",
 * makes the repository and its manifest null.
 */
const STATUSES = ["cloning", "ready", "failed"] as const;

export const readCloudSessionRepository = recordReader(
  (record): CloudSessionRepository => ({
    repositoryId: needed(positiveInteger(record.repository_id)),
    owner: needed(asString(record.owner)),
    repository: needed(asString(record.repository)),
    requestedRef: nullable(record.requested_ref, asString),
    ref: needed(asString(record.ref)),
    defaultBranch: nullable(record.default_branch, asString),
    baseSha: needed(asString(record.base_sha)),
    checkoutAlias: needed(asString(record.checkout_alias)),
    checkoutPath: needed(asString(record.checkout_path)),
    status: needed(STATUSES.find((known) => known === record.status)),
    failure: nullable(record.failure, failureOf),
    lastPush: nullable(record.last_push, pushOf),
    pullRequest: nullable(record.pull_request, pullRequestOf),
    createdAt: needed(asString(record.created_at)),
    updatedAt: needed(asString(record.updated_at)),
  }),
);

const manifestOf = recordReader(
  (record): CloudRepositoryManifest => ({
    maxRepositories: Math.min(needed(positiveInteger(record.max_repositories)), CLOUD_REPOSITORY_LIMIT),
    repositories: listOf(record.repositories, readCloudSessionRepository, ({ repositoryId }) => repositoryId),
  }),
);

/**
 * The count is checked here, after reading, because `listOf` knows no limit. With a stated 8 the
 * limit is 5, so 6 repositories give null rather than the first 5.
 */
export function readCloudRepositoryManifest(value: unknown): CloudRepositoryManifest | null {
  const manifest = manifestOf(value);
  return manifest && manifest.repositories.length <= manifest.maxRepositories ? manifest : null;
}

/** A repository that the account's GitHub connection grants. */
export interface SandboxGitHubRepository {
  repositoryId: number;
  owner: string;
  repository: string;
  /**
   * Only a literal true counts; a missing value reads as false.
   */
  private: boolean;
  defaultBranch: string | null;
}

export interface SandboxGitHubConnection {
  githubLogin: string;
  /** Changes with each new connection, so it tells when the person has connected the account. */
  syncedAt: string | null;
  tokenInvalidAt: string | null;
  repositories: SandboxGitHubRepository[];
}

/**
 * `needed` throws inside the reader, so a missing id, owner or name turns this one entry into
 * null, which `readRepositories` replaces with an empty array that `flatMap` removes. A missing
 * default branch is just null.
 */
const readRepository = recordReader((record): SandboxGitHubRepository => {
  const repositoryId = needed(asNumber(record.repository_id));
  return {
    repositoryId: needed(Number.isInteger(repositoryId) ? repositoryId : null),
    owner: needed(asString(record.owner)),
    repository: needed(asString(record.repository)),
    private: record.private === true,
    defaultBranch: asString(record.default_branch),
  };
});

/** The repositories in a list that are valid. */
export const readRepositories = (value: unknown): SandboxGitHubRepository[] =>
  (asArray(value) ?? []).flatMap((entry) => readRepository(entry) ?? []);

/**
 * No field uses `needed`, so missing ones don't discard the connection, and a missing list of
 * repositories reads as an empty one.
 */
export const readGitHubConnection = recordReader(
  (record): SandboxGitHubConnection => ({
    githubLogin: str(record.github_login),
    syncedAt: asString(record.synced_at),
    tokenInvalidAt: asString(record.token_invalid_at),
    repositories: readRepositories(record.repositories),
  }),
);
