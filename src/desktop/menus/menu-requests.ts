/*
 * Answers a page's requests for menus and for leaving full screen, always in the window of the
 * asking page; a page without one still gets an answer.
 */
import type { Requests } from "../../shared/protocol/requests.ts";
import type { Shell, Submenu } from "../../shell/contract.ts";
import { showApplicationMenu } from "./application-menu.ts";
import { type AppIcons, showContextMenu } from "./context-menu.ts";

export function menuRequests(shell: Shell, menus: () => Submenu[], icons: AppIcons) {
  return {
    "app/menu/show": async (params, page) => {
      const window = shell.windowOf(page);
      // Stays open until the menu is answered; `null` also covers a page without a window.
      return { id: window ? await showContextMenu(shell, window, params, icons) : null };
    },
    "app/chrome/menu": (params, page) => {
      const window = shell.windowOf(page);
      if (window) showApplicationMenu(shell, menus(), window, params);
      return {};
    },
    "app/chrome/leaveFullScreen": (_, page) => {
      shell.windowOf(page)?.leaveFullScreen();
      return {};
    },
  } satisfies Requests;
}
