/*
 * Lays out a PDF's pages in one scrolling column and keeps only those near the visible area in the
 * document. Pages sit in stacks of up to fifty: one observer opens and closes stacks, which
 * inserts or removes page elements, and another draws or clears single pages. All sizes come from
 * the shared zoom through a callback, so a new zoom needs only another round of resizing. The
 * first page's size serves as a guess for each page until that page is drawn.
 */
import {
  getDocument,
  type PageViewport,
  type PDFDocumentLoadingTask,
  type PDFDocumentProxy,
  type PDFPageProxy,
  PDFWorker,
  TextLayer,
} from "pdfjs-dist";
import { element } from "./element.ts";
import { addPager, type Stage } from "./stage.ts";
import { texts } from "./texts.ts";
import { workerFrom } from "./worker-from.ts";

const MARGIN = 40;
const LARGEST_FIT = 1.5;
const ZOOMS = [0.5, 0.75, 1, 1.25, 1.5, 2, 3];
/** A larger canvas would need too much memory. */
const MAX_CANVAS_PIXELS = 16_000_000;
/** PDF sizes are in points, screen sizes in pixels. */
const PIXELS_PER_POINT = 96 / 72;

interface PageSize {
  width: number;
  height: number;
}

/** Started while the document is still being loaded. */
const worker = PDFWorker.create({ port: workerFrom("pdf.worker.mjs") });

/** What the viewer shows. Its worker would keep every earlier state of a document that changes. */
let shown: PDFDocumentLoadingTask | undefined;

/** The gap between two pages, as in the style sheet. */
const GAP = 16;
const PAGES_IN_STACK = 50;

/** Shows the pages below each other; only those near the visible area are drawn. */
export async function showPdf(stage: Stage, bytes: ArrayBuffer): Promise<void> {
  const base = new URL("assets/", document.baseURI).href;
  // Not awaited, so a slow or failing cleanup of the previous document doesn't hold up the new
  // one.
  shown?.destroy().catch(console.error);
  shown = getDocument({
    data: bytes,
    worker,
    cMapUrl: `${base}cmaps/`,
    cMapPacked: true,
    standardFontDataUrl: `${base}standard_fonts/`,
    wasmUrl: `${base}wasm/`,
    iccUrl: `${base}iccs/`,
  });
  const file = await shown.promise;
  const first = (await file.getPage(1)).getViewport({ scale: PIXELS_PER_POINT });
  const { room } = stage;
  let zoom: number | "fit" = "fit";
  // Reads the zoom at each call, so pages follow a change without being given the new value. A
  // page 800 pixels wide in a room of 1040 gets (1040 - 40) / 800 = 1.25.
  const scaleOf = ({ width }: PageSize) =>
    zoom === "fit" ? Math.min(LARGEST_FIT, Math.max(0.1, (room.clientWidth - MARGIN) / width)) : zoom;
  const pages = Array.from(
    { length: file.numPages },
    (_, index) => new PdfPage(file, index + 1, first, scaleOf),
  );
  const stacks = Array.from(
    { length: Math.ceil(pages.length / PAGES_IN_STACK) },
    (_, index) => new Stack(pages.slice(index * PAGES_IN_STACK, (index + 1) * PAGES_IN_STACK)),
  );
  const lay = () => {
    for (const stack of stacks) stack.resize();
  };
  // Closed stacks are empty, so they need these heights before they are observed; otherwise they
  // could all lie near the visible area and open together.
  lay();
  room.classList.add("desk");
  room.append(...stacks.map(({ place }) => place));

  const pager = addPager(stage.tools, texts.page(), pages.length, (number) => {
    // A page in a closed stack has no position to scroll to, so its stack opens first. Page 51 is
    // in stack floor(50 / 50) = 1.
    stacks[Math.floor((number - 1) / PAGES_IN_STACK)]?.open();
    pages[number - 1]?.place.scrollIntoView({ block: "start" });
  });
  stage.tools.append(
    zoomChoice((wanted) => {
      zoom = wanted;
      lay();
    }),
  );
  // The margin adds one room height on each side. Closing a stack takes its pages out of the
  // document, which counts as leaving too, so their canvases are also dropped.
  const near = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const page = pages[Number((target as HTMLElement).dataset.page) - 1];
        if (isIntersecting) void page?.draw();
        else page?.clear();
      }
    },
    { root: room, rootMargin: "100%" },
  );
  const nearStacks = new IntersectionObserver(
    (entries) => {
      for (const { target, isIntersecting } of entries) {
        const stack = stacks.find(({ place }) => place === target);
        if (isIntersecting) stack?.open();
        else stack?.close();
      }
    },
    { root: room, rootMargin: "100%" },
  );
  for (const { place } of pages) near.observe(place);
  for (const { place } of stacks) nearStacks.observe(place);
  // The current page is the last one that starts above a line a third of the way down. Its stack
  // must be open before its pages are compared, since detached elements report an offset of 0 and
  // the last page would win.
  room.addEventListener("scroll", () => {
    const middle = room.scrollTop + room.clientHeight / 3;
    const isAbove = ({ place }: Stack | PdfPage) => place.offsetTop <= middle;
    const stack = Math.max(0, stacks.findLastIndex(isAbove));
    stacks[stack]?.open();
    const page = Math.max(0, stacks[stack]?.pages.findLastIndex(isAbove) ?? 0);
    pager.show(stack * PAGES_IN_STACK + page + 1);
  });
  new ResizeObserver(() => {
    if (zoom === "fit") lay();
  }).observe(room);
  // Doesn't wait for the observers, so the returned promise settles only once the first page's
  // drawing has ended. A failed drawing is logged by the page and doesn't reject here.
  stacks[0]?.open();
  await pages[0]?.draw();
}

function zoomChoice(choose: (zoom: number | "fit") => void): HTMLElement {
  const choice = element(
    "select",
    { ariaLabel: texts.zoom(), title: texts.zoom() },
    element("option", { value: "fit" }, texts.fitWidth()),
    ...ZOOMS.map((zoom) => element("option", { value: String(zoom) }, `${zoom * 100}%`)),
  );
  choice.onchange = () => choose(choice.value === "fit" ? "fit" : Number(choice.value));
  return choice;
}

/** A group of pages that are in the document together, since thousands of pages would slow down every frame. */
class Stack {
  readonly place = element("div", { className: "stack" });
  readonly pages: readonly PdfPage[];

  constructor(pages: readonly PdfPage[]) {
    this.pages = pages;
  }

  resize(): void {
    for (const page of this.pages) page.resize();
    if (!this.#isOpen) this.#keepRoom();
  }

  /**
   * Clears the reserved height so that the pages themselves determine it, also when their real
   * sizes turn out to differ from the guess.
   */
  open(): void {
    if (this.#isOpen) return;
    this.place.style.height = "";
    this.place.append(...this.pages.map(({ place }) => place));
  }

  close(): void {
    this.place.replaceChildren();
    this.#keepRoom();
  }

  get #isOpen(): boolean {
    return this.place.hasChildNodes();
  }

  /**
   * Starts at minus one gap because the last page has none after it: three pages of 1000 pixels
   * need 3 * 1016 - 16 = 3032.
   */
  #keepRoom(): void {
    const height = this.pages.reduce((sum, page) => sum + page.height + GAP, -GAP);
    this.place.style.height = `${height}px`;
  }
}

class PdfPage {
  readonly place: HTMLElement;
  readonly #file: PDFDocumentProxy;
  readonly #number: number;
  readonly #scaleOf: (size: PageSize) => number;
  #size: PageSize;
  /** The scale of the present drawing, or of the one in progress. */
  #drawn: number | undefined;
  #drawing: Promise<void> = Promise.resolve();

  constructor(file: PDFDocumentProxy, number: number, guess: PageSize, scaleOf: (size: PageSize) => number) {
    this.#file = file;
    this.#number = number;
    this.#size = guess;
    this.#scaleOf = scaleOf;
    this.place = element("div", { className: "paper" });
    this.place.dataset.page = String(number);
  }

  /**
   * A page that isn't drawn changes only its box; its canvas is made when it comes near.
   */
  resize(): void {
    this.#fit();
    if (this.#drawn !== undefined) void this.draw();
  }

  get #scale(): number {
    return this.#scaleOf(this.#size);
  }

  get height(): number {
    return this.#size.height * this.#scale;
  }

  #fit(): void {
    const { style } = this.place;
    style.width = `${this.#size.width * this.#scale}px`;
    style.height = `${this.height}px`;
  }

  draw(): Promise<void> {
    // The scale can change before the drawing begins: the page's real size may only be known by then.
    const scale = this.#scale;
    if (this.#drawn === scale) return this.#drawing;
    this.#drawn = scale;
    // One drawing after the other, since a canvas allows only one at a time.
    this.#drawing = this.#drawing.then(() => this.#paint(scale)).catch(console.error);
    return this.#drawing;
  }

  /**
   * This also cancels a waiting or running drawing, since the painting compares this field with
   * its own scale at the start and after waiting for the page and the rendering.
   */
  clear(): void {
    this.#drawn = undefined;
    this.place.replaceChildren();
  }

  async #paint(wanted: number): Promise<void> {
    if (this.#drawn !== wanted) return;
    const page = await this.#file.getPage(this.#number);
    this.#size = page.getViewport({ scale: PIXELS_PER_POINT });
    this.#fit();
    if (this.#drawn !== wanted) return;
    // The real size can change the fitting scale: in a room of 1040, a guessed width of 800 gives
    // 1.25, a real one of 1000 gives 1. Recording the new scale keeps later calls from drawing the
    // same thing again.
    const scale = this.#scale;
    this.#drawn = scale;
    const viewport = page.getViewport({ scale: PIXELS_PER_POINT * scale });
    const area = viewport.width * viewport.height;
    // A page of 2000 by 3000 pixels on a screen with ratio 2 gets sqrt(16 / 6), about 1.63, which
    // keeps the canvas within the limit.
    const sharpness = Math.min(devicePixelRatio, Math.sqrt(MAX_CANVAS_PIXELS / area));
    const canvas = element("canvas", {
      width: Math.floor(viewport.width * sharpness),
      height: Math.floor(viewport.height * sharpness),
    });
    await page.render({ canvas, viewport: page.getViewport({ scale: PIXELS_PER_POINT * scale * sharpness }) })
      .promise;
    // The earlier canvas stays visible until this point, so changing the zoom leaves no blank page
    // meanwhile.
    if (this.#drawn !== scale) return;
    this.place.replaceChildren(canvas);
    void this.#addText(page, viewport).catch(console.error);
  }

  /** Adds invisible text above the drawing, so that it can be selected. */
  async #addText(page: PDFPageProxy, viewport: PageViewport): Promise<void> {
    const container = element("div", { className: "textLayer" });
    container.style.setProperty("--total-scale-factor", String(viewport.scale));
    this.place.append(container);
    await new TextLayer({ textContentSource: page.streamTextContent(), container, viewport }).render();
  }
}
