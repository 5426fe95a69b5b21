/*
 * Describes the GET call that reads the connected repositories as a RepositoryList, the same
 * schema that sandboxGithubRefreshRepositories returns.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * No field is required, and none selects a page or filters the list.
 */
export const ListGitHubRepositoriesRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListGitHubRepositoriesRequest extends InputOf<typeof ListGitHubRepositoriesRequest> {}

/** The repositories of the caller's GitHub connection. */
export const sandboxGithubListRepositories = endpoint({
  id: "listGitHubRepositories",
  at: "GET /api/v1/sandbox/github/repositories",
  request: ListGitHubRepositoriesRequest,
  answers: answer(200, components.RepositoryList),
});
