/*
 * Answers the requests that read and change the settings, and tests the connection to the gateway.
 * Every change made here goes through changeSettings, which saves first and then compares old and
 * new to find out who has to be told. Other code can pass its own way of saving to the same
 * function.
 */
import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import type { DesktopSettings } from "../../../shared/settings/settings.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { sessionOriginFor } from "../../gateway/url-safety.ts";
import { listModels } from "../../models/gateway-models.ts";
import { getDesktopSettings } from "../../settings/desktop-settings.ts";
import { publicSettings, saveSettings } from "../../settings/host-settings.ts";
import type { BridgeServices } from "../bridge-services.ts";

export function settingsRequests(services: BridgeServices) {
  // Returns the settings as pages may see them, after everybody concerned has been told.
  const change = (patch: unknown) => ({
    settings: publicSettings(changeSettings(services, () => saveSettings(patch))),
  });
  return {
    "settings/get": () => ({ settings: publicSettings() }),
    "settings/save": (params: JsonRecord) => {
      // The result is left unused, as the pages learn of the new settings by push.
      change(params.settings);
      // Neither refresh is awaited, so a slow gateway doesn't hold up the saving.
      void services.refreshModels();
      void services.refreshBudgets(false);
      return {};
    },
    "settings/patchLanguage": ({ language }: JsonRecord) => change({ language }),
    "settings/patchPermissionMode": (params: JsonRecord) =>
      change({ permissionMode: normalizePermissionMode(params.permissionMode) }),
    "settings/testConnection": () => testConnection(services),
  } satisfies Requests;
}

/** Saves the settings, then tells the pages, the account and the agents what has changed for them. */
export function changeSettings(host: BridgeServices, save: () => DesktopSettings): DesktopSettings {
  // Has to be read before saving, or there would be nothing left to compare with.
  const before = getDesktopSettings();
  // If saving throws, the language stays and nobody is told of a change.
  const saved = save();
  setLanguage(saved.language);
  // The account belongs to the earlier gateway, and so does a sign-in in progress.
  if (sessionOriginFor(before.baseUrl) !== sessionOriginFor(saved.baseUrl)) host.auth.credentialChanged();
  else host.push({ kind: "settings-changed", settings: publicSettings(saved) });
  // Running agents still use the model that was set when they started.
  if (before.model !== saved.model) host.agent.refreshLocalProviderConfiguration();
  return saved;
}

/**
 * Tests the API key if there is one, by asking for the models anew, and otherwise the session of
 * the account. A failure in either is returned as a message with ok false, so the page needs no
 * error handling of its own for it.
 */
async function testConnection({ auth }: BridgeServices) {
  const { hasApiKey } = publicSettings();
  try {
    if (hasApiKey) return { ok: true, models: await listModels(true) };
    const check = await auth.checkSession();
    return check.ok ? { ok: true } : { ok: false, error: check.failure.message };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
