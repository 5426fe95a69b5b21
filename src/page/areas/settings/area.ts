import { commands, mainArea } from "../../store/area.ts";
import { Settings, SettingsSidebar } from "./settings.tsx";

export const settings = mainArea({ tab: "settings", sidebar: SettingsSidebar, main: Settings });

export const accountCommands = commands({
  // Signing out would delete an API key for good, so its page asks first.
  signOut: ({ go, host, settings }) => {
    if (settings.current.peek().hasSession) void host.request("app/auth/signOut");
    else go.toTab("settings", "account");
  },
});
