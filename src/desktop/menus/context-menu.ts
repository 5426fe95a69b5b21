/*
 * Turns a menu that the page describes into items for the shell's popup. Every entry is checked on
 * the way, and those that don't fit are left out.
 */
import { asArray, asRecord, asString, str } from "../../shared/text/json-values.ts";
import type { MenuItem, Shell, ShellWindow } from "../../shell/contract.ts";
import { menuPoint } from "./application-menu.ts";

const MAX_ITEMS = 64;
/**
 * The menu itself has depth 0, so two levels of submenus are shown. A third reads as empty and is
 * dropped.
 */
const MAX_DEPTH = 2;
const CHECK = "✓";

/** The icons of applications, which the page refers to by id. */
export interface AppIcons {
  iconOf(id: string): string | undefined;
}

/** Shows a menu described by the page; answers the chosen item's id, or null. */
export async function showContextMenu(
  shell: Shell,
  window: ShellWindow,
  raw: unknown,
  icons: AppIcons,
): Promise<string | null> {
  const params = asRecord(raw) ?? {};
  const items = readItems(params.items, icons);
  return items.length > 0 ? shell.menus.popup(window, items, menuPoint(params)) : null;
}

function readItems(value: unknown, icons: AppIcons, depth = 0): MenuItem[] {
  if (depth > MAX_DEPTH) return [];
  // The limit counts entries before the unfit ones go: with 10 unfit among the first 64, 54
  // remain.
  return (asArray(value) ?? []).slice(0, MAX_ITEMS).flatMap((entry): MenuItem[] => {
    const item = asRecord(entry);
    if (!item) return [];
    if (item.kind === "separator") return [{ kind: "separator" }];
    const label = asString(item.label);
    if (!label) return [];
    if (item.kind === "submenu") {
      const items = readItems(item.items, icons, depth + 1);
      return items.length > 0 ? [{ kind: "submenu", label, items }] : [];
    }
    const id = asString(item.id);
    if (!id) return [];
    const icon = icons.iconOf(str(item.appIcon));
    // Only an explicit false disables an item, and only an explicit true checks it.
    return [
      {
        id,
        label: item.checked === true ? `${label}   ${CHECK}` : label,
        enabled: item.enabled !== false,
        ...(icon && { icon }),
      },
    ];
  });
}
