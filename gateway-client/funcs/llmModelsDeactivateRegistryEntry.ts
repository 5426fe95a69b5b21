import { answer } from "../lib/answers.ts";
import { endpoint } from "../lib/endpoint.ts";
import { type InputOf, object, string } from "../lib/schema.ts";
import * as components from "../models/components/index.ts";

export const DeactivateModelRegistryEntryRequest = object({
  id: string,
});
export interface DeactivateModelRegistryEntryRequest
  extends InputOf<typeof DeactivateModelRegistryEntryRequest> {}

/** Takes a model's name out of use. */
export const llmModelsDeactivateRegistryEntry = endpoint({
  id: "deactivateModelRegistryEntry",
  at: "DELETE /api/v1/llm/models/registry",
  request: DeactivateModelRegistryEntryRequest,
  answers: answer(200, components.DeactivateRegistryEntryResponse),
});
