/*
 * Declares the PUT call that replaces an organisation's whole set of cluster models, so models
 * left out of the request are no longer held.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The organisation is named by the path and the mutation sits under its own key, which keeps the
 * two apart.
 */
export const ReplaceModelCatalogOrgAccessRequest = object({
  org_id: string,
  AccessMutationRequest: components.AccessMutationRequest,
});
export interface ReplaceModelCatalogOrgAccessRequest
  extends InputOf<typeof ReplaceModelCatalogOrgAccessRequest> {}

/** Makes these the only models of the cluster that an organisation holds. */
export const llmModelsReplaceCatalogOrgAccess = endpoint({
  id: "replaceModelCatalogOrgAccess",
  at: "PUT /api/v1/llm/models/catalog/orgs/{org_id}/access",
  request: ReplaceModelCatalogOrgAccessRequest,
  answers: answer(200, components.AccessMutationResponse),
});
