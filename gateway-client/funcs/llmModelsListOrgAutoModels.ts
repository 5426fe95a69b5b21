import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** The organisation's automatic choices of models. */
export const llmModelsListOrgAutoModels = endpoint({
  id: "listOrgAutoModels",
  at: "GET /api/v1/llm/models/auto",
  answers: answer(200, components.ListOrgAutoModelsResponse),
});
