/*
 * Describes the PATCH call on one repository, which answers 200 with a Repo; 409 is among the
 * statuses typed as RepoError.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The inner PatchRepoRequest field holds the changes and takes its schema from components, not
 * from this constant of the same name.
 */
export const PatchRepoRequest = object({
  org: string,
  name: string,
  "X-On-Behalf-Of": optional(string),
  PatchRepoRequest: components.PatchRepoRequest,
});
export interface PatchRepoRequest extends InputOf<typeof PatchRepoRequest> {}

/** Changes a repository's name, description or kind. */
export const reposUpdate = endpoint({
  id: "patchRepo",
  at: "PATCH /api/v1/repos/{org}/{name}",
  request: PatchRepoRequest,
  answers: answer(200, components.Repo),
  errors: typed([400, 401, 403, 404, 409, 500], errors.RepoError),
});
