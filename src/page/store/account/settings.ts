import { type ReadonlySignal, signal } from "@preact/signals";
import { isCustomModel } from "../../../shared/models/harness-provider.ts";
import type { SettingsPatch } from "../../../shared/protocol/requests.ts";
import type { PublicDesktopSettings } from "../../../shared/settings/settings.ts";
import type { Host } from "../../host/bridge.ts";

export interface Settings {
  readonly current: ReadonlySignal<PublicDesktopSettings>;
  /** Fails with the host's message; nothing has changed then. */
  save(patch: SettingsPatch): Promise<void>;
  /** Nobody pushes the desktop's settings: whoever causes a change takes the answer, or reads them again. */
  take(settings: PublicDesktopSettings): void;
  read(): Promise<void>;
}

export function createSettings(host: Host): Settings {
  const current = signal(host.bootstrap.settings);
  const take = (settings: PublicDesktopSettings) => {
    // Nearly everything shown depends on them, and they are read often.
    if (JSON.stringify(settings) !== JSON.stringify(current.peek())) current.value = settings;
  };
  return {
    current,
    take,
    save: async (patch) => take((await host.request("app/settings/save", { patch })).settings),
    read: async () => take((await host.request("app/settings/get")).settings),
  };
}

/** Without a credential no model of the account answers. */
export const isSignedIn = ({ hasSession, hasApiKey }: PublicDesktopSettings) => hasSession || hasApiKey;

/** Whether new sessions get an answer: models of the person's own need no account. */
export const hasModel = (settings: PublicDesktopSettings) =>
  isSignedIn(settings) || isCustomModel(settings.model);
