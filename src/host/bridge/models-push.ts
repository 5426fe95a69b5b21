/*
 * Builds the message that tells pages which models exist, which of them are local and, if anything
 * is known about it, which take images.
 */
import type { ModelChoice } from "../../shared/models/model-choice.ts";
import type { BridgePush } from "../../shared/protocol/bridge-push.ts";
import {
  customHarnessModelChoices,
  type HarnessProviderRegistry,
  localHarnessModels,
} from "../models/custom-providers.ts";

export function modelsPush(
  choices: ModelChoice[],
  registry: HarnessProviderRegistry,
): Extract<BridgePush, { kind: "models-changed" }> {
  const models = choices.map((choice) => choice.id);
  // When this is undefined, the spread below leaves the field out altogether.
  const imageModels = imageCapableModels(choices, registry);
  return {
    kind: "models-changed",
    models,
    localModels: localHarnessModels(models, registry),
    ...(imageModels && { imageModels }),
  };
}

/** Undefined when the gateway does not say for any model whether it takes images. */
function imageCapableModels(choices: ModelChoice[], registry: HarnessProviderRegistry): string[] | undefined {
  // Also true for an empty list, whatever the registry holds.
  if (choices.every((choice) => choice.supportsImages === undefined)) return undefined;
  // Once one choice has spoken, silence counts as yes: of true, undefined and false the first two
  // stay. A custom model has to say true.
  return [
    ...choices.filter((choice) => choice.supportsImages !== false),
    ...customHarnessModelChoices(registry).filter((choice) => choice.supportsImages === true),
  ].map((choice) => choice.id);
}
