import { setLanguage } from "../../../shared/language/ui-language.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { normalizePermissionMode } from "../../../shared/settings/permission-modes.ts";
import { errorMessage } from "../../../shared/text/error-message.ts";
import { asRecord, type JsonRecord } from "../../../shared/text/json-values.ts";
import { sessionOriginFor } from "../../gateway/url-safety.ts";
import { listModels } from "../../models/gateway-models.ts";
import { getSettings, publicSettings, saveSettings } from "../../settings/host-settings.ts";
import type { BridgeServices } from "../bridge-services.ts";

export function settingsRequests(services: BridgeServices) {
  const saveAndTell = (patch: JsonRecord) => {
    const saved = saveSettings(patch);
    setLanguage(saved.language);
    const settings = publicSettings(saved);
    services.push({ kind: "settings-changed", settings });
    return { settings };
  };
  return {
    "settings/get": () => ({ settings: publicSettings() }),
    "settings/save": (params: JsonRecord) => saveWhole(services, asRecord(params.settings) ?? {}),
    "settings/patchLanguage": ({ language }: JsonRecord) => saveAndTell({ language }),
    "settings/patchPermissionMode": (params: JsonRecord) =>
      saveAndTell({ permissionMode: normalizePermissionMode(params.permissionMode) }),
    "settings/testConnection": () => testConnection(services),
  } satisfies Requests;
}

function saveWhole(services: BridgeServices, patch: JsonRecord): Record<string, never> {
  const before = publicSettings();
  const saved = saveSettings(patch);
  const settings = publicSettings(saved);
  setLanguage(saved.language);
  const accountMoved =
    sessionOriginFor(before.baseUrl) !== sessionOriginFor(settings.baseUrl) ||
    before.hasSession !== settings.hasSession ||
    before.hasApiKey !== settings.hasApiKey;
  // A changed account is published whole, the settings with it.
  if (accountMoved) services.auth.syncFromDisk();
  else services.push({ kind: "settings-changed", settings });
  // Agents were told the usual model when they started.
  if (before.model !== settings.model) services.agent.refreshLocalProviderConfiguration();
  void services.refreshModels();
  void services.refreshBudgets(false);
  return {};
}

async function testConnection(services: BridgeServices) {
  const { apiKey, sessionCookieHeader } = getSettings();
  if (sessionCookieHeader?.trim() || !apiKey.trim()) {
    const result = await services.auth.checkSession();
    return result.ok ? { ok: true } : result;
  }
  try {
    return { ok: true, models: await listModels(true) };
  } catch (error) {
    return { ok: false, error: errorMessage(error) };
  }
}
