/*
 * Describes the DELETE call for a repository; success is an empty 204, while the listed failure
 * statuses are read as a RepoError.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * org and name together address the repository in the path.
 */
export const DeleteRepoRequest = object({
  org: string,
  name: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteRepoRequest extends InputOf<typeof DeleteRepoRequest> {}

/** Deletes a repository. */
export const reposDelete = endpoint({
  id: "deleteRepo",
  at: "DELETE /api/v1/repos/{org}/{name}",
  request: DeleteRepoRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404, 500], errors.RepoError),
});
