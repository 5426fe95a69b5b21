import type { PageWindow } from "../frame/surrounding.ts";

declare const window: PageWindow;

/**
 * Limits the engine's own context menu to text fields and selected text, where it offers spelling, cut, copy and
 * paste. Elsewhere its entries only make sense in a browser. Pages may show their own menus everywhere.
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
