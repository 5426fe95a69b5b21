import { commands, mainArea } from "../../store/area.ts";
import { Settings, SettingsSidebar } from "./settings.tsx";

export const settings = mainArea({ tab: "settings", sidebar: SettingsSidebar, main: Settings });

export const accountCommands = commands({
  // An API key would be gone for good: its page asks first.
  signOut: ({ go, host, settings }) => {
    if (settings.current.peek().hasSession) void host.request("app/auth/signOut");
    else go.toTab("settings", "account");
  },
});
