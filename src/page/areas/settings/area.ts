import { commands, mainArea } from "../../store/area.ts";
import { Settings, SettingsSidebar } from "./settings.tsx";

export const settings = mainArea({ tab: "settings", sidebar: SettingsSidebar, main: Settings });

export const accountCommands = commands({
  signOut: ({ host }) => void host.request("app/auth/signOut"),
});
