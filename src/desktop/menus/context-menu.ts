import { asArray, asRecord, asString } from "../../shared/text/json-values.ts";
import type { MenuItem, Shell, ShellWindow } from "../../shell/contract.ts";
import { menuPoint } from "./application-menu.ts";

const MAX_ITEMS = 64;
const MAX_DEPTH = 2;
const CHECK = "✓";

/** Shows the menu that the page describes; answers the id of the picked item, or null. */
export async function showContextMenu(
  shell: Shell,
  window: ShellWindow,
  raw: unknown,
): Promise<string | null> {
  const params = asRecord(raw) ?? {};
  const items = readItems(params.items);
  return items.length > 0 ? shell.menus.popup(window, items, menuPoint(params)) : null;
}

function readItems(value: unknown, depth = 0): MenuItem[] {
  if (depth > MAX_DEPTH) return [];
  return (asArray(value) ?? []).slice(0, MAX_ITEMS).flatMap((entry): MenuItem[] => {
    const item = asRecord(entry);
    if (!item) return [];
    if (item.kind === "separator") return [{ kind: "separator" }];
    const label = asString(item.label);
    if (!label) return [];
    if (item.kind === "submenu") {
      const items = readItems(item.items, depth + 1);
      return items.length > 0 ? [{ kind: "submenu", label, items }] : [];
    }
    const id = asString(item.id);
    if (!id) return [];
    return [
      { id, label: item.checked === true ? `${label}   ${CHECK}` : label, enabled: item.enabled !== false },
    ];
  });
}
