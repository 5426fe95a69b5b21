/*
 * Turns each slide into an SVG image with an object URL, which the large view and the thumbnail
 * share. Thumbnail clicks, the pager and the keys all lead to one function that updates image,
 * pager and marked thumbnail together. The key handler reads the present slide back from that
 * mark.
 */
import { renderPptxSourceModelToSvg } from "pptx-glimpse";
import { element } from "./element.ts";
import { readSlides } from "./read-slides.ts";
import { addPager, type Stage } from "./stage.ts";
import { withKnownSigns } from "./symbol-signs.ts";
import { texts } from "./texts.ts";

/** Shows one slide, with small ones of all slides beside it. */
export async function showSlides(stage: Stage, bytes: ArrayBuffer): Promise<void> {
  const { slides } = await renderPptxSourceModelToSvg(readSlides(bytes));
  if (slides.length === 0) throw new Error("There are no slides.");
  const addresses = slides.map(({ svg }) =>
    URL.createObjectURL(new Blob([withKnownSigns(svg)], { type: "image/svg+xml" })),
  );
  const current = element("img", { className: "slide" });
  const thumbnails = addresses.map((src, index) =>
    element(
      "button",
      { type: "button", ariaLabel: `${texts.slide()} ${index + 1}`, onclick: () => show(index + 1) },
      element("img", { src, alt: "", loading: "lazy" }),
      element("span", {}, String(index + 1)),
    ),
  );
  // The wrapper is needed because the function it calls is only declared below; naming it directly
  // here would throw.
  const pager = addPager(stage.tools, texts.slide(), slides.length, (number) => show(number));
  const show = (number: number) => {
    current.src = addresses[number - 1] ?? "";
    current.alt = `${texts.slide()} ${number}`;
    pager.show(number);
    for (const [index, thumbnail] of thumbnails.entries()) {
      thumbnail.ariaCurrent = index + 1 === number ? "true" : null;
      if (index + 1 === number) thumbnail.scrollIntoView({ block: "nearest" });
    }
  };
  stage.room.classList.add("slides");
  stage.room.onkeydown = ({ key, target }) => {
    const step = { ArrowDown: 1, PageDown: 1, ArrowRight: 1, ArrowUp: -1, PageUp: -1, ArrowLeft: -1 }[key];
    if (!step || target instanceof HTMLInputElement) return;
    const at = thumbnails.findIndex(({ ariaCurrent }) => ariaCurrent === "true");
    // Before the first and after the last slide there is no thumbnail, so the key does nothing.
    if (thumbnails[at + step]) show(at + step + 1);
  };
  const list = element("nav", { ariaLabel: texts.slides() }, ...thumbnails);
  stage.room.replaceChildren(list, element("div", { className: "desk" }, current));
  show(1);
  // Waits until the first slide can be painted; an image that can't be decoded makes the whole
  // call reject.
  await current.decode();
}
