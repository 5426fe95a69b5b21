/*
 * Describes the POST call that creates a repository: a 201 answer is read as the repository, and
 * the listed failure statuses as a RepoError.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The details of the repository go under the nested key.
 */
export const CreateRepoRequest = object({
  "X-On-Behalf-Of": optional(string),
  CreateRepoRequest: components.CreateRepoRequest,
});
export interface CreateRepoRequest extends InputOf<typeof CreateRepoRequest> {}

/** Creates a repository. */
export const reposCreate = endpoint({
  id: "createRepo",
  at: "POST /api/v1/repos",
  request: CreateRepoRequest,
  answers: answer(201, components.Repo),
  errors: typed([400, 401, 403, 409, 500, 502, 503], errors.RepoError),
});
