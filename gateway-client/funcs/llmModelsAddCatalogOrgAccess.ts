import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const AddModelCatalogOrgAccessRequest = object({
  org_id: string,
  AddAccessMutationRequest: components.AddAccessMutationRequest,
});
export interface AddModelCatalogOrgAccessRequest extends InputOf<typeof AddModelCatalogOrgAccessRequest> {}

/** Grants more of the cluster's models to an organisation. */
export const llmModelsAddCatalogOrgAccess = endpoint({
  id: "addModelCatalogOrgAccess",
  at: "POST /api/v1/llm/models/catalog/orgs/{org_id}/access",
  request: AddModelCatalogOrgAccessRequest,
  answers: answer(200, components.AccessMutationResponse),
});
