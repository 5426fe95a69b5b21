import type { Box } from "./read-page.ts";
import type { PageDocument, PageElement, PageStyle } from "./surrounding.ts";

declare const document: PageDocument;
declare const getComputedStyle: (element: PageElement) => PageStyle;
declare const DOMMatrixReadOnly: new (
  transform: string,
) => Readonly<Record<"a" | "b" | "c" | "d", number>> & { readonly is2D: boolean };

// These functions run on a frame's element, in the page around it.

/** The position of the frame's content, and whether the focus is in it; null when it is invisible or rotated. */
export function frameGeometry(this: PageElement): (Box & { hasFocus: boolean }) | null {
  if (!this.isConnected || this.closest("[inert], [aria-hidden='true']")) return null;
  for (let element: PageElement | null = this; element; element = element.parentElement) {
    const { visibility, display, opacity, transform } = getComputedStyle(element);
    if (visibility === "hidden" || display === "none" || opacity === "0") return null;
    if (transform === "none") continue;
    const { is2D, a, b, c, d } = new DOMMatrixReadOnly(transform);
    if (!is2D || b !== 0 || c !== 0 || a <= 0 || d <= 0) return null;
  }
  const box = this.getBoundingClientRect();
  const [scaleX, scaleY] = [box.width / this.offsetWidth, box.height / this.offsetHeight];
  const style = getComputedStyle(this);
  const [left, top, right, bottom] = [
    style.paddingLeft,
    style.paddingTop,
    style.paddingRight,
    style.paddingBottom,
  ].map(Number.parseFloat) as [number, number, number, number];
  return {
    x: box.left + (Number.parseFloat(style.borderLeftWidth) + left) * scaleX,
    y: box.top + (Number.parseFloat(style.borderTopWidth) + top) * scaleY,
    width: (this.clientWidth - left - right) * scaleX,
    height: (this.clientHeight - top - bottom) * scaleY,
    hasFocus: this.getRootNode().activeElement === this,
  };
}

export function isTopmostAt(this: PageElement, x: number, y: number): boolean {
  return this.isConnected && this.getRootNode().elementFromPoint(x, y) === this;
}

export function hasFocus(this: PageElement): boolean {
  return this.getRootNode().activeElement === this;
}

/** Runs in a page: the focused field. */
export function focusedField(): { isFrame: boolean; type: string } {
  let focused: PageElement | null = document.activeElement;
  while (focused?.shadowRoot?.activeElement) focused = focused.shadowRoot.activeElement;
  return { isFrame: focused?.matches("iframe, frame") === true, type: focused?.type ?? "" };
}
