import { renderAsync } from "docx-preview";
import type { Stage } from "./stage.ts";
import { withKnownSigns } from "./symbol-signs.ts";

/** Shows the pages of a text document, as wide as the panel so that they are readable. */
export async function showWord({ room }: Stage, bytes: ArrayBuffer): Promise<void> {
  room.classList.add("desk", "word");
  await renderAsync(bytes, room, undefined, {
    inWrapper: false,
    ignoreWidth: true,
    ignoreHeight: true,
    useBase64URL: true,
    renderAltChunks: false,
  });
  // The printed margins would take too much room.
  for (const page of room.querySelectorAll("section")) page.style.padding = "";
  // Headers and footers in the margins would partly be above the page.
  for (const edge of room.querySelectorAll("header, footer")) edge.removeAttribute("style");
  // Pictures in the text have their printed width.
  for (const frame of room.querySelectorAll<HTMLElement>('div[style*="inline-block"]')) {
    for (const { style } of [frame, ...frame.querySelectorAll("img")]) {
      Object.assign(style, { maxWidth: "100%", height: "" });
    }
  }
  for (const style of room.querySelectorAll("style")) {
    style.textContent = withKnownSigns(style.textContent);
  }
}
