import { isElsewhere } from "../../../shared/places/place.ts";
import type { MenuEntry } from "../../../shared/protocol/requests.ts";
import type { Host } from "../../host/bridge.ts";
import { text } from "../../language.ts";

const OPEN_IN = "open-in:";

/** Menu entries for the programs that can open this folder. */
export async function folderAppEntries(host: Host, folder: string): Promise<MenuEntry[]> {
  if (folder === "" || isElsewhere(folder)) return [];
  const { apps } = await host.request("app/folders/apps");
  const items = apps.map(({ id, name }) => ({ id: OPEN_IN + id, label: name, appIcon: id }));
  return [{ kind: "submenu", label: text("Abrir a pasta em", "Open the folder in"), items }];
}

/** False when the chosen entry is not one of these. */
export function openPickedApp(host: Host, folder: string, id: string): boolean {
  if (!id.startsWith(OPEN_IN)) return false;
  void host.request("app/folders/open", { appId: id.slice(OPEN_IN.length), path: folder });
  return true;
}
