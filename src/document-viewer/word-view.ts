import { renderAsync } from "docx-preview";
import type { Stage } from "./stage.ts";
import { withKnownSigns } from "./symbol-signs.ts";

/** The pages of a text document, each as wide as the room allows so that one can read them. */
export async function showWord({ room }: Stage, bytes: ArrayBuffer): Promise<void> {
  room.classList.add("desk", "word");
  await renderAsync(bytes, room, undefined, {
    inWrapper: false,
    ignoreWidth: true,
    ignoreHeight: true,
    useBase64URL: true,
    renderAltChunks: false,
  });
  // The margins of printed pages would leave little room for the text.
  for (const page of room.querySelectorAll("section")) page.style.padding = "";
  // What is printed in the margins would stand half above the page.
  for (const edge of room.querySelectorAll("header, footer")) edge.removeAttribute("style");
  // Pictures in the text are as wide as on paper.
  for (const frame of room.querySelectorAll<HTMLElement>('div[style*="inline-block"]')) {
    for (const { style } of [frame, ...frame.querySelectorAll("img")]) {
      Object.assign(style, { maxWidth: "100%", height: "" });
    }
  }
  for (const style of room.querySelectorAll("style")) {
    style.textContent = withKnownSigns(style.textContent);
  }
}
