/*
 * Describes the GET call that fetches a repository; a 200 answer is read as the repository, and
 * 401, 403 and 404 as a RepoError.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * org and name are both required, since the path contains both.
 */
export const GetRepoRequest = object({
  org: string,
  name: string,
  "X-On-Behalf-Of": optional(string),
});
export interface GetRepoRequest extends InputOf<typeof GetRepoRequest> {}

/** One repository. */
export const reposGet = endpoint({
  id: "getRepo",
  at: "GET /api/v1/repos/{org}/{name}",
  request: GetRepoRequest,
  answers: answer(200, components.Repo),
  errors: typed([401, 403, 404], errors.RepoError),
});
