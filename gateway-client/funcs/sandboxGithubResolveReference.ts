/*
 * Describes the POST call that resolves a reference to a ResolvedReference; it works without a
 * session, as neither the path nor the request names one.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * The repository and reference have to be given inside ResolveReferenceRequest, because the path
 * has no placeholders.
 */
export const ResolveGitHubReferenceRequest = object({
  "X-On-Behalf-Of": optional(string),
  ResolveReferenceRequest: components.ResolveReferenceRequest,
});
export interface ResolveGitHubReferenceRequest extends InputOf<typeof ResolveGitHubReferenceRequest> {}

/** The commit that a reference of a repository names. */
export const sandboxGithubResolveReference = endpoint({
  id: "resolveGitHubReference",
  at: "POST /api/v1/sandbox/github/repositories/resolve",
  request: ResolveGitHubReferenceRequest,
  answers: answer(200, components.ResolvedReference),
  errors: typed([422], errors.HTTPValidationError),
});
