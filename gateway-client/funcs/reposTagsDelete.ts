/*
 * Describes the DELETE call for one tag of a repository, which succeeds with an empty 204 answer
 * and reports four failure statuses as RepoError.
 */
import { noContent } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The keys org, name and tag must match the path placeholders letter for letter.
 */
export const DeleteRepoTagRequest = object({
  org: string,
  name: string,
  tag: string,
  "X-On-Behalf-Of": optional(string),
});
export interface DeleteRepoTagRequest extends InputOf<typeof DeleteRepoTagRequest> {}

/** Removes a tag; the image that it names stays. */
export const reposTagsDelete = endpoint({
  id: "deleteRepoTag",
  at: "DELETE /api/v1/repos/{org}/{name}/tags/{tag}",
  request: DeleteRepoTagRequest,
  answers: noContent(204),
  errors: typed([401, 403, 404, 500], errors.RepoError),
});
