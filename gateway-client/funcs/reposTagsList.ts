/*
 * Describes the GET call that reads a repository's tags, decoding a 200 answer as RepoTagList and
 * four failure statuses as RepoError.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Both org and name are required because the path has a placeholder for each, as in
 * /api/v1/repos/acme/web/tags.
 */
export const ListRepoTagsRequest = object({
  org: string,
  name: string,
  "X-On-Behalf-Of": optional(string),
});
export interface ListRepoTagsRequest extends InputOf<typeof ListRepoTagsRequest> {}

/** One page of a repository's image tags. */
export const reposTagsList = endpoint({
  id: "listRepoTags",
  at: "GET /api/v1/repos/{org}/{name}/tags",
  request: ListRepoTagsRequest,
  answers: answer(200, components.RepoTagList),
  errors: typed([401, 403, 404, 500], errors.RepoError),
});
