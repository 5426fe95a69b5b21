import { GatewayError } from "../../host/gateway/gateway-error.ts";
import { listModels } from "../../host/models/gateway-models.ts";
import { getDesktopSettings } from "../../host/settings/desktop-settings.ts";
import { isCustomModel } from "../../shared/models/harness-provider.ts";
import { defaultChatModelId } from "../../shared/models/model-catalogue.ts";

/** The gateway's model to use: the wanted one, else the person's default, else the best of the list. */
export async function chosenModel(wanted = ""): Promise<string> {
  const model = wanted.trim() || usualModel() || defaultChatModelId(await listModels());
  if (model === "") throw new GatewayError({ kind: "no-models" });
  return model;
}

/** The person's default model, if it is one of the gateway's. */
export function usualModel(): string {
  const model = getDesktopSettings().model.trim();
  return isCustomModel(model) ? "" : model;
}
