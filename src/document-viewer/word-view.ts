import { renderAsync } from "docx-preview";
import type { Stage } from "./stage.ts";

/** The signs before list entries stand in fonts that only their makers have. */
const BULLETS: Record<string, string> = {
  "\uf0b7": "•",
  "\uf0a7": "▪",
  "\uf06e": "■",
  "\uf071": "❑",
  "\uf076": "❖",
  "\uf0d8": "➢",
  "\uf0fc": "✓",
  "\uf0e0": "→",
};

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
  // So are pictures in the text wider than the page is here.
  for (const frame of room.querySelectorAll<HTMLElement>('div[style*="inline-block"]')) {
    for (const { style } of [frame, ...frame.querySelectorAll("img")]) {
      Object.assign(style, { maxWidth: "100%", height: "" });
    }
  }
  for (const style of room.querySelectorAll("style")) {
    style.textContent = style.textContent.replace(/[\uf000-\uf0ff]/g, (sign) => BULLETS[sign] ?? "•");
  }
}
