import { productName } from "../../../../shared/brand/brand-record.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { defaultChatModelId } from "../../../../shared/models/model-catalogue.ts";
import {
  customHarnessModelIds,
  customModelSelector,
  type HarnessProviderRegistry,
  readHarnessProviderRegistryQuietly,
} from "../../../models/custom-providers.ts";
import { listModelsQuietly } from "../../../models/gateway-models.ts";
import { contextLimit } from "../../../models/token-usage.ts";
import { getSettings } from "../../../settings/host-settings.ts";
import { PROVIDER_ID } from "./config-documents.ts";
import type { HarnessModelSelection } from "./prepared-spawn.ts";

/** Sessions from before still name models of this provider, which nobody serves any more. */
const RETIRED_CHATGPT_PROVIDER_PREFIX = "openai-codex/";

/** The model that a running session changes to. */
export async function resolveHarnessModelSelection(preferred?: string): Promise<HarnessModelSelection> {
  return harnessModelFromCatalogue(
    preferred,
    await listModelsQuietly(),
    readHarnessProviderRegistryQuietly(),
  );
}

export async function resolveHarnessModel(preferred?: string): Promise<string> {
  return (await resolveHarnessModelSelection(preferred)).selector;
}

/**
 * The model asked for, else the one that the person used last, else a default. One that is no longer on offer is
 * never replaced silently.
 */
export function harnessModelFromCatalogue(
  preferred: string | undefined,
  catalogue: readonly string[],
  registry: HarnessProviderRegistry,
): HarnessModelSelection {
  const wanted = preferred?.trim() || getSettings().model.trim();
  const usable = wanted.startsWith(RETIRED_CHATGPT_PROVIDER_PREFIX) ? "" : wanted;
  const selector =
    usable || defaultChatModelId(catalogue) || defaultChatModelId(customHarnessModelIds(registry));
  const selection = harnessModelSelections(catalogue, registry).find((entry) => entry.selector === selector);
  if (selection) return selection;
  if (selector === "") {
    throw new Error(
      t(
        "nenhum modelo disponível. Confira seu acesso nos ajustes ou adicione um provedor de modelos.",
        "no model is available. Check your access in the settings, or add a model provider.",
      ),
    );
  }
  throw new Error(
    t(
      `Modelo indisponível para o agente do ${productName()}: ${selector}`,
      `Model unavailable to the ${productName()} agent: ${selector}`,
    ),
  );
}

/** Every model that a child can use, the gateway's first. */
export function harnessModelSelections(
  catalogue: readonly string[],
  registry: HarnessProviderRegistry,
): HarnessModelSelection[] {
  return [
    ...catalogue.map((id) => ({
      ...{ selector: id, providerId: PROVIDER_ID, modelId: id, contextWindow: contextLimit(id) },
    })),
    ...registry.providers.flatMap((provider) =>
      provider.models.map((model) => ({
        selector: customModelSelector(provider, model),
        providerId: provider.id,
        modelId: model.id,
        contextWindow: model.contextWindow,
      })),
    ),
  ];
}
