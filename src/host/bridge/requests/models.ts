/*
 * Lists the models for the pages and edits the user's own providers. A list joins the gateway's
 * models with the provider registry, and goes both to the pages as a push and to the asker as the
 * answer. Saving and deleting a provider share one follow-up, which refreshes the agents and the
 * models and returns the public settings.
 */
import type { Requests } from "../../../shared/protocol/requests.ts";
import { required } from "../../../shared/protocol/required-param.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { log } from "../../diagnostics/log.ts";
import {
  deleteHarnessProvider,
  localHarnessModels,
  publicHarnessProviderSettings,
  readHarnessProviderRegistryQuietly,
  saveHarnessProvider,
} from "../../models/custom-providers.ts";
import { listModelChoices, renewOldModelChoices } from "../../models/gateway-models.ts";
import type { BridgeServices } from "../bridge-services.ts";
import { modelsPush } from "../models-push.ts";
import { harnessProviderDraft } from "../request-params.ts";

export function modelRequests(services: BridgeServices) {
  const providersChanged = () => {
    services.agent.refreshLocalProviderConfiguration();
    void services.refreshModels();
    return publicHarnessProviderSettings();
  };
  return {
    "models/list": async (params: JsonRecord) => {
      // Read before the try, since the catch branch needs it too.
      const registry = readHarnessProviderRegistryQuietly();
      try {
        const push = modelsPush(await listModelChoices(params.force === true), registry);
        services.push(push);
        // Not awaited: the asker gets the list at hand, and a renewed one follows as a push.
        void renewOldModelChoices().then((isRenewed) => {
          if (isRenewed) void services.refreshModels();
        });
        const { kind: _, ...lists } = push;
        return lists;
      } catch (error) {
        log("bridge", "failed to list models:", errorMessage(error));
        // When the gateway fails, the registry alone still gives the local models.
        return { models: [], localModels: localHarnessModels([], registry) };
      }
    },
    "harness/providers/list": () => publicHarnessProviderSettings(),
    "harness/providers/save": (params: JsonRecord) => {
      saveHarnessProvider(harnessProviderDraft(params.provider));
      return providersChanged();
    },
    "harness/providers/delete": (params: JsonRecord) => {
      deleteHarnessProvider(required(params.providerId, "providerId"));
      return providersChanged();
    },
  } satisfies Requests;
}
