import { type ReadonlySignal, signal } from "@preact/signals";
import { isCustomModel } from "../../../shared/models/harness-provider.ts";
import type { SettingsPatch } from "../../../shared/protocol/requests.ts";
import type { PublicDesktopSettings } from "../../../shared/settings/settings.ts";
import type { Host } from "../../host/bridge.ts";

export interface Settings {
  readonly current: ReadonlySignal<PublicDesktopSettings>;
  /** Fails with the host's message; then nothing has changed. */
  save(patch: SettingsPatch): Promise<void>;
  /** The host does not push the settings: code that changes them passes on the answer, or reads them again. */
  take(settings: PublicDesktopSettings): void;
  read(): Promise<void>;
}

export function createSettings(host: Host): Settings {
  const current = signal(host.bootstrap.settings);
  const take = (settings: PublicDesktopSettings) => {
    // Only replaced when they differ, since nearly everything shown depends on them.
    if (JSON.stringify(settings) !== JSON.stringify(current.peek())) current.value = settings;
  };
  return {
    current,
    take,
    save: async (patch) => take((await host.request("app/settings/save", { patch })).settings),
    read: async () => take((await host.request("app/settings/get")).settings),
  };
}

/** Without a credential, none of the account's models can be used. */
export const isSignedIn = ({ hasSession, hasApiKey }: PublicDesktopSettings) => hasSession || hasApiKey;

/** Whether new sessions can get an answer. The person's own models need no account. */
export const hasModel = (settings: PublicDesktopSettings) =>
  isSignedIn(settings) || isCustomModel(settings.model);
