import { productName } from "../../../../shared/brand/brand-record.ts";
import { t } from "../../../../shared/language/ui-language.ts";
import { isCustomModel } from "../../../../shared/models/harness-provider.ts";
import { defaultChatModelId } from "../../../../shared/models/model-catalogue.ts";
import type { ModelChoice } from "../../../../shared/models/model-choice.ts";
import { errorMessage } from "../../../../shared/text/error-message.ts";
import { log } from "../../../diagnostics/log.ts";
import {
  customHarnessModelIds,
  customModelSelector,
  type HarnessProviderRegistry,
  readHarnessProviderRegistry,
  readHarnessProviderRegistryQuietly,
} from "../../../models/custom-providers.ts";
import { listModelChoices, listModelChoicesInTime } from "../../../models/gateway-models.ts";
import { contextLimit } from "../../../models/token-usage.ts";
import { getSettings } from "../../../settings/host-settings.ts";
import { PROVIDER_ID } from "./config-documents.ts";
import type { HarnessModelSelection } from "./prepared-spawn.ts";

/** Old sessions may still name models of this provider, which is no longer available. */
const RETIRED_CHATGPT_PROVIDER_PREFIX = "openai-codex/";

/** The model to which a running session is switched. */
export async function resolveHarnessModelSelection(preferred?: string): Promise<HarnessModelSelection> {
  return modelOnOffer(preferred, await gatewayModels(preferred), readHarnessProviderRegistryQuietly());
}

export async function resolveHarnessModel(preferred?: string): Promise<string> {
  return (await resolveHarnessModelSelection(preferred)).selector;
}

export interface GatewayModels {
  choices: ModelChoice[];
  /** Why the list is empty: nobody is signed in, the gateway refused or could not be reached. */
  unlisted?: Error;
}

/** How long to wait for the gateway's models when the person uses a model of their own. */
const NOT_NEEDED_MS = 3000;

export async function gatewayModels(preferred: string | undefined): Promise<GatewayModels> {
  const wanted = wantedModel(preferred);
  if (isCustomModel(wanted)) return { choices: await listModelChoicesInTime(NOT_NEEDED_MS) };
  try {
    const choices = await listModelChoices();
    if (wanted === "" || choices.some(({ id }) => id === wanted)) return { choices };
    // The account may have got the model since: a remote host keeps its list for as long as it is connected.
    return { choices: await listModelChoices(true).catch(() => choices) };
  } catch (error) {
    log("omp", "going on without the gateway's models:", errorMessage(error));
    return { choices: [], ...(error instanceof Error && { unlisted: error }) };
  }
}

/**
 * The wanted model from the lists. If the gateway gave no list, the error says why, and not that the model is missing.
 */
export function modelOnOffer(
  preferred: string | undefined,
  { choices, unlisted }: GatewayModels,
  registry: HarnessProviderRegistry,
): HarnessModelSelection {
  try {
    return harnessModelFromCatalogue(
      preferred,
      choices.map(({ id }) => id),
      registry,
    );
  } catch (error) {
    // A model of the person's own may only be missing because its file can't be read: then this throws the reason.
    if (isCustomModel(wantedModel(preferred))) readHarnessProviderRegistry();
    else if (unlisted) throw unlisted;
    throw error;
  }
}

/**
 * The requested model, else the last one used, else a default. A model that is no longer available is never replaced
 * silently.
 */
export function harnessModelFromCatalogue(
  preferred: string | undefined,
  catalogue: readonly string[],
  registry: HarnessProviderRegistry,
): HarnessModelSelection {
  const wanted = wantedModel(preferred);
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

const wantedModel = (preferred: string | undefined) => preferred?.trim() || getSettings().model.trim();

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
