/*
 * Declares the GET call that looks up access from the organisation's side, answered by an
 * AccessListResponse with status 200.
 */
import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

/**
 * The key is spelled like the {org_id} placeholder in the path, so rename both together.
 */
export const ListModelCatalogOrgAccessRequest = object({
  org_id: string,
});
export interface ListModelCatalogOrgAccessRequest extends InputOf<typeof ListModelCatalogOrgAccessRequest> {}

/** The cluster's models that an organisation holds. */
export const llmModelsListCatalogOrgAccess = endpoint({
  id: "listModelCatalogOrgAccess",
  at: "GET /api/v1/llm/models/catalog/orgs/{org_id}/access",
  request: ListModelCatalogOrgAccessRequest,
  answers: answer(200, components.AccessListResponse),
});
