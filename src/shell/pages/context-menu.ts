import type { PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;

/**
 * The engine's own menu serves for editing: spelling, cut, copy, paste. Elsewhere it offers what makes sense in a
 * browser only, so there it stays closed unless text is selected. Pages may show menus of their own everywhere.
 */
export function limitContextMenu(): void {
  window.addEventListener("contextmenu", (event) => {
    const target = event.composedPath()[0] as unknown as {
      isContentEditable?: boolean;
      matches?(css: string): boolean;
    };
    const field = target.matches?.(
      "textarea, input:not([type=button], [type=checkbox], [type=radio], [type=range])",
    );
    const selected = String(window.getSelection()).trim() !== "";
    if (!field && !target.isContentEditable && !selected) event.preventDefault();
  });
}
