import type { Requests } from "../../../shared/protocol/requests.ts";
import { required } from "../../../shared/protocol/required-param.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { readBudgetSummary } from "../../account/budget-cache.ts";
import { probeApiKey } from "../../models/gateway-models.ts";
import { apiKeyWriteExpectation, publicSettings, saveApiKey } from "../../settings/host-settings.ts";
import type { BridgeServices } from "../bridge-services.ts";

export function accountRequests(services: BridgeServices) {
  const { auth } = services;
  return {
    "auth/useApiKey": async (params: JsonRecord) => {
      const apiKey = required(params.apiKey, "apiKey");
      const expectation = apiKeyWriteExpectation();
      const baseUrl = typeof params.baseUrl === "string" ? params.baseUrl : expectation.baseUrl;
      // Nothing is stored before the gateway has taken the key.
      await probeApiKey(apiKey, baseUrl);
      const saved = saveApiKey(apiKey, expectation.baseUrl, baseUrl, expectation.version);
      auth.cancel();
      auth.syncFromDisk();
      return { settings: publicSettings(saved) };
    },
    "auth/begin": async (params: JsonRecord) => {
      if (params.reopen === true) await auth.reopen();
      else auth.begin();
      return {};
    },
    "auth/cancel": () => {
      auth.cancel();
      return {};
    },
    "auth/status": () => ({ state: auth.snapshot() }),
    "auth/signOut": async () => {
      await auth.signOut();
      return {};
    },
    "budgets/get": async (params: JsonRecord) => {
      const summary = await readBudgetSummary(params.force === true);
      if (summary) services.push({ kind: "budgets-changed", summary });
      return { summary };
    },
  } satisfies Requests;
}
