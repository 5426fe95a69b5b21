/*
 * Describes the GET call that lists the projects for flags. The 200 body is a bare array whose
 * items have the same model as a single project read.
 */
import { answer } from "../lib/answers.ts";
import { endpoint, typed } from "../lib/endpoint.ts";
import { type InputOf, list, object, optional, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";
import * as errors from "../models/errors/index.ts";

/**
 * There is no filter or paging entry, so an empty object is a valid request.
 */
export const ListFeatureFlagProjectsRequest = object({
  "X-On-Behalf-Of": optional(string),
});
export interface ListFeatureFlagProjectsRequest extends InputOf<typeof ListFeatureFlagProjectsRequest> {}

/** The projects for flags. */
export const flagsProjectsList = endpoint({
  id: "listFeatureFlagProjects",
  at: "GET /api/v1/flags/-/projects",
  request: ListFeatureFlagProjectsRequest,
  answers: answer(200, list(components.FeatureFlagProject)),
  errors: typed([401, 403], errors.FeatureFlagError),
});
