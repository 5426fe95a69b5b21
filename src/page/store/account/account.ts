import { type ReadonlySignal, signal } from "@preact/signals";
import type { DesktopAuthState } from "../../../shared/account/auth-state.ts";
import type { Host } from "../../host/bridge.ts";
import type { Models } from "./models.ts";
import type { Settings } from "./settings.ts";

/** The progress of a sign-in; the signed-in account is in the settings. */
export interface Account {
  readonly signIn: ReadonlySignal<DesktopAuthState>;
  useApiKey(apiKey: string, baseUrl: string): Promise<void>;
}

export function createAccount(host: Host, settings: Settings, models: Models): Account {
  const signIn = signal(host.bootstrap.auth);
  host.onShellEvent((event) => {
    if (event.kind !== "auth") return;
    const isNewCredential = event.state.revision !== signIn.peek().revision;
    signIn.value = event.state;
    if (!isNewCredential) return;
    // The host pushes neither the settings nor the models of a new account.
    void settings.read();
    void models.read(true);
  });
  return {
    signIn,
    async useApiKey(apiKey, baseUrl) {
      settings.take((await host.request("app/auth/useApiKey", { apiKey, baseUrl })).settings);
      await models.read(true);
    },
  };
}
