import { type ReadonlySignal, signal } from "@preact/signals";
import type { SettingsPatch } from "../../shared/protocol/requests.ts";
import type { PublicDesktopSettings } from "../../shared/settings/settings.ts";
import type { Host } from "../host/bridge.ts";
import { isOfOwnProvider } from "./models.ts";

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
    current.value = settings;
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
  isSignedIn(settings) || isOfOwnProvider(settings.model);
