import { answer } from "../lib/answers.ts";
import { endpoint, WHOLE_REQUEST } from "../lib/endpoint.ts";
import * as components from "../models/components/index.ts";

/** Makes a model's name usable in the organisation. */
export const llmModelsActivateRegistryEntry = endpoint({
  id: "activateModelRegistryEntry",
  at: "POST /api/v1/llm/models/registry",
  request: components.ActivateRegistryEntryRequest,
  body: WHOLE_REQUEST,
  answers: answer(200, components.RegistryEntryResponse),
});
