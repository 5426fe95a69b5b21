/*
 * Answers the pages' requests about the account: taking an API key, running a sign-in, signing out
 * and reading the budget. A sign-in is only started or cancelled here; how far it has come is read
 * from the session's snapshot. An entered key takes a longer way through replaceApiKey, which asks
 * the gateway first, then stores the key and at last tells the session.
 */
import type { DesktopAuthState, HostAuthState } from "../../../shared/account/auth-state.ts";
import type { Requests } from "../../../shared/protocol/requests.ts";
import { required } from "../../../shared/protocol/required-param.ts";
import type { DesktopSettings } from "../../../shared/settings/settings.ts";
import type { JsonRecord } from "../../../shared/text/json-values.ts";
import { readBudgetSummary } from "../../account/budget-cache.ts";
import type { DesktopAuthSession } from "../../account/desktop-auth-session.ts";
import { enteredKey } from "../../gateway/entered-key.ts";
import { probeApiKey } from "../../models/gateway-models.ts";
import { apiKeyWriteExpectation, publicSettings, saveApiKey } from "../../settings/host-settings.ts";
import type { BridgeServices } from "../bridge-services.ts";

export function accountRequests(services: BridgeServices) {
  const { auth } = services;
  return {
    "auth/useApiKey": async (params: JsonRecord) => {
      const saved = await replaceApiKey(auth, required(params.apiKey, "apiKey"), params.baseUrl);
      return { settings: publicSettings(saved) };
    },
    "auth/begin": (params: JsonRecord) => {
      if (params.reopen === true) auth.reopenVerificationPage();
      else auth.beginSignIn();
      return {};
    },
    "auth/cancel": () => {
      auth.cancelSignIn();
      return {};
    },
    "auth/status": () => ({ state: withAccount(auth.snapshot()) }),
    "auth/signOut": async () => {
      await auth.signOut();
      return {};
    },
    "budgets/get": async (params: JsonRecord) => {
      const summary = await readBudgetSummary(params.force === true);
      // Without a summary nothing is pushed, and only the page that asked gets the answer.
      if (summary) services.push({ kind: "budgets-changed", summary });
      return { summary };
    },
  } satisfies Requests;
}

/** Adds the signed-in account; with an API key there is none. */
export const withAccount = (state: DesktopAuthState): HostAuthState => ({
  ...state,
  user: publicSettings().sessionUser,
});

/** Checks an API key with the gateway, and then stores it instead of the present account or key. */
export async function replaceApiKey(
  auth: DesktopAuthSession,
  written: string,
  wantedUrl: unknown,
): Promise<DesktopSettings> {
  const apiKey = enteredKey(written);
  // Taken before the wait for the gateway, so that saveApiKey gets the address and version from
  // when the check began, not from when it ended.
  const expectation = apiKeyWriteExpectation();
  // Anything but a string, such as undefined, keeps the present address.
  const baseUrl = typeof wantedUrl === "string" ? wantedUrl : expectation.baseUrl;
  // A refused key throws here, so neither the settings nor the session change.
  await probeApiKey(apiKey, baseUrl);
  const saved = saveApiKey(apiKey, expectation.baseUrl, baseUrl, expectation.version);
  auth.credentialChanged();
  return saved;
}
