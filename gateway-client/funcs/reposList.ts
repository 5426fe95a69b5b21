/*
 * Describes the GET call that lists repositories, pairing a request schema with the schema of its
 * 200 answer and the statuses that carry a RepoError.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string, type ValueOf } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * Both fields may be left out. The hyphenated key must stay quoted, since it is not a valid
 * identifier.
 */
export const ListReposRequest = object({
  kind: optional(components.RepoKind),
  "X-On-Behalf-Of": optional(string),
});
export interface ListReposRequest extends InputOf<typeof ListReposRequest> {}

export const ListReposResponseBody = object({
  repos: list(components.Repo),
});
/**
 * Built with ValueOf, where the request type uses InputOf, because this is data received and not
 * data supplied.
 */
export interface ListReposResponseBody extends ValueOf<typeof ListReposResponseBody> {}

/** The repositories of the caller's organisation. */
export const reposList = endpoint({
  id: "listRepos",
  at: "GET /api/v1/repos",
  request: ListReposRequest,
  answers: answer(200, ListReposResponseBody),
  errors: typed([400, 401, 403, 500, 503], errors.RepoError),
});
