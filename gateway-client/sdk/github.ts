import { sandboxGithubAddSessionRepository } from "../funcs/sandboxGithubAddSessionRepository.ts";
import { sandboxGithubCloneRepository } from "../funcs/sandboxGithubCloneRepository.ts";
import { sandboxGithubConnect } from "../funcs/sandboxGithubConnect.ts";
import { sandboxGithubCreateAuthorizationIntent } from "../funcs/sandboxGithubCreateAuthorizationIntent.ts";
import { sandboxGithubCreateOrUpdatePullRequest } from "../funcs/sandboxGithubCreateOrUpdatePullRequest.ts";
import { sandboxGithubDisconnect } from "../funcs/sandboxGithubDisconnect.ts";
import { sandboxGithubDismissSessionRepository } from "../funcs/sandboxGithubDismissSessionRepository.ts";
import { sandboxGithubGetConnection } from "../funcs/sandboxGithubGetConnection.ts";
import { sandboxGithubListRepositories } from "../funcs/sandboxGithubListRepositories.ts";
import { sandboxGithubListSessionRepositories } from "../funcs/sandboxGithubListSessionRepositories.ts";
import { sandboxGithubPush } from "../funcs/sandboxGithubPush.ts";
import { sandboxGithubRefreshRepositories } from "../funcs/sandboxGithubRefreshRepositories.ts";
import { sandboxGithubResolveReference } from "../funcs/sandboxGithubResolveReference.ts";
import { group } from "../lib/group.ts";

/** GitHub repositories in sessions. */
export class Github extends group({
  createAuthorizationIntent: sandboxGithubCreateAuthorizationIntent,
  connect: sandboxGithubConnect,
  getConnection: sandboxGithubGetConnection,
  disconnect: sandboxGithubDisconnect,
  listRepositories: sandboxGithubListRepositories,
  refreshRepositories: sandboxGithubRefreshRepositories,
  resolveReference: sandboxGithubResolveReference,
  cloneRepository: sandboxGithubCloneRepository,
  listSessionRepositories: sandboxGithubListSessionRepositories,
  addSessionRepository: sandboxGithubAddSessionRepository,
  dismissSessionRepository: sandboxGithubDismissSessionRepository,
  push: sandboxGithubPush,
  createOrUpdatePullRequest: sandboxGithubCreateOrUpdatePullRequest,
}) {}
