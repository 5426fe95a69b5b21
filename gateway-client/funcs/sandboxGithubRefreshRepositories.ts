/*
 * Describes the POST call that refreshes the repositories and returns the new RepositoryList in
 * its answer, so no separate list call is needed to see it.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * An empty object is valid, since the only field is optional.
 */
export const RefreshGitHubRepositoriesRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface RefreshGitHubRepositoriesRequest extends InputOf<typeof RefreshGitHubRepositoriesRequest> {}

/** Reads the list of repositories from GitHub again. */
export const sandboxGithubRefreshRepositories = endpoint({
  id: "refreshGitHubRepositories",
  at: "POST /api/v1/sandbox/github/repositories/refresh",
  request: RefreshGitHubRepositoriesRequest,
  answers: answer(200, components.RepositoryList),
});
