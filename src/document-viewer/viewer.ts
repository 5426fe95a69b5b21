/*
 * Runs a page that shows documents inside another page. Messages from the parent set the look,
 * load a view ahead of time or hand over bytes to draw; the answers report readiness, focus, key
 * presses and the outcome. Drawing goes through `VIEWS` to a function that fills the stage, whose
 * place a newer document may take meanwhile.
 */
import "./viewer.css";
import type { DocumentKind } from "../shared/documents/documents.ts";
import type { FromViewer, ToViewer, ViewerLook } from "../shared/documents/viewer-messages.ts";
import { setLanguage } from "../shared/language/ui-language.ts";
import { element } from "./element.ts";
import { openStage, type Stage } from "./stage.ts";
import { texts } from "./texts.ts";

type Show = (stage: Stage, bytes: ArrayBuffer) => Promise<void>;

/**
 * Views are imported on demand, so a document loads only the code for its kind. A "prepare"
 * message starts that import early, and the later call gets the same module.
 */
const VIEWS: Record<DocumentKind, () => Promise<Show>> = {
  pdf: async () => (await import("./pdf-view.ts")).showPdf,
  docx: async () => (await import("./word-view.ts")).showWord,
  pptx: async () => (await import("./slides-view.ts")).showSlides,
  xlsx: async () => (await import("./tables/sheet-view.ts")).showWorkbook,
  csv: async () => (await import("./tables/csv-view.ts")).showCsv,
};

const root = document.querySelector<HTMLElement>("#root") ?? document.body;
// "*", since this page can't name the origin of the page around it.
const tell = (message: FromViewer) => parent.postMessage(message, "*");

addEventListener("message", ({ data, source }: MessageEvent<ToViewer>) => {
  if (source !== parent) return;
  // Comes first, so that the texts made by `show` are already in the right language.
  wear(data.look);
  if (data.type === "prepare") void VIEWS[data.kind]();
  if (data.type === "show") void show(data);
});
// Links are disabled.
addEventListener("click", (event) => {
  const link = event.target instanceof Element ? event.target.closest("a") : null;
  if (link && !link.getAttribute("href")?.startsWith("#")) event.preventDefault();
});
addEventListener("keydown", ({ key, code, ctrlKey, metaKey, shiftKey, altKey }) => {
  // Key events in a frame don't reach the parent, so shortcuts are passed on, except those for
  // selecting, the clipboard and undo. Lower case, since Shift gives "C".
  const isForText = ["a", "c", "x", "v", "z"].includes(key.toLowerCase());
  if (((ctrlKey || metaKey) && !isForText) || key === "F6" || key === "Escape") {
    tell({ type: "key", press: { key, code, ctrlKey, metaKey, shiftKey, altKey } });
  }
});
// The browser copies colours too, and those of the dark theme can't be read on paper.
addEventListener("copy", () => {
  const { dataset } = document.body;
  // `wear` keeps its theme on the root element, so removing this one from the body a frame later
  // leaves that untouched.
  dataset.theme = "light";
  requestAnimationFrame(() => delete dataset.theme);
});
addEventListener("focus", () => tell({ type: "focus" }));
// Sent once the listeners above are in place, so that the parent's reply can't be missed.
tell({ type: "ready" });

function wear({ language, dark, accent, font }: ViewerLook): void {
  setLanguage(language);
  const { dataset, style } = document.documentElement;
  dataset.theme = dark ? "dark" : "light";
  style.setProperty("--document-accent", accent);
  style.setProperty("--document-font-ui", font);
}

async function show({ name, kind, bytes }: Extract<ToViewer, { type: "show" }>): Promise<void> {
  // When the document has changed, the person stays where they were.
  const { scrollLeft = 0, scrollTop = 0 } = root.querySelector(".room") ?? {};
  const stage = openStage(root, name);
  const status = element("p", { className: "status", role: "status" }, texts.loading());
  stage.room.append(status);
  try {
    const draw = await VIEWS[kind]();
    await draw(stage, bytes);
    // Only now is there content to scroll through; earlier, the position would be cut to the
    // shorter height.
    stage.room.scrollTo(scrollLeft, scrollTop);
    tell({ type: "shown" });
  } catch (error) {
    console.error(error);
    // A newer state of the document has taken this one's place.
    if (!stage.room.isConnected) return;
    // The view's code is loaded in the same `try`, so a failed import is reported as "damaged"
    // too.
    const isLocked = error instanceof Error && error.name === "PasswordException";
    tell({ type: "failed", reason: isLocked ? "password" : "damaged" });
  }
  // Does nothing if the view has already replaced the room's content, as `showTable` does.
  status.remove();
}
