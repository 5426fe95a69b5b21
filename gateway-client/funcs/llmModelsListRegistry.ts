import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** The names of models in use in the organisation. */
export const llmModelsListRegistry = endpoint({
  id: "listModelRegistry",
  at: "GET /api/v1/llm/models/registry",
  answers: answer(200, components.RegistryManagementListResponse),
});
