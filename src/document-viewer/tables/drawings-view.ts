/*
 * Turns the charts and pictures of a sheet into page elements that keep the place they had in the
 * drawing, and puts off the costly work until an element comes into view. The element and its
 * label are made at once; a picture's source, or the module that draws charts, is loaded only when
 * whenSeen reports the element.
 */
import { element } from "../element.ts";
import { texts } from "../texts.ts";
import type { Chart, Drawing } from "./drawings.ts";
import type { Overlay } from "./table-view.ts";

/** The elements for charts and pictures. They are drawn when the person first sees them. */
export function overlaysOf(drawings: readonly Drawing[]): Overlay[] {
  return drawings.map(({ content, description, ...place }) => ({
    ...place,
    element: content instanceof Blob ? picture(content, description) : chart(content, description),
  }));
}

function picture(image: Blob, description: string): HTMLElement {
  const shown = element("img", { className: "picture", alt: description || texts.picture() });
  whenSeen(shown, () => {
    const src = URL.createObjectURL(image);
    // The URL holds on to the blob until it is revoked, which must wait until the image has
    // loaded.
    shown.onload = () => URL.revokeObjectURL(src);
    shown.src = src;
  });
  return shown;
}

function chart(read: Chart, description: string): HTMLElement {
  // Unnamed series are numbered from 1. A lone one stays unnamed, and the filter below drops it
  // from the label.
  const nameOf = (name: string, index: number) =>
    name || (read.series.length > 1 ? texts.series(index + 1) : "");
  const series = read.series.map((one, index) => ({ ...one, name: nameOf(one.name, index) }));
  const chart = { ...read, series };
  const names = series.map(({ name }) => name).filter(Boolean);
  const canvas = element("canvas", {
    role: "img",
    ariaLabel: texts.chart(description || chart.title, names),
  });
  const title = chart.title ? [element("figcaption", {}, chart.title)] : [];
  const frame = element("div", {}, canvas);
  const figure = element("figure", { className: "chart" }, ...title, frame);
  whenSeen(figure, async () => (await import("./chart-view.ts")).drawChart(frame, chart, canvas));
  return figure;
}

function whenSeen(shown: HTMLElement, draw: () => unknown): void {
  const observer = new IntersectionObserver((entries) => {
    if (!entries.some(({ isIntersecting }) => isIntersecting)) return;
    // Disconnecting before drawing makes this happen once, however often the element scrolls into
    // view.
    observer.disconnect();
    draw();
  });
  observer.observe(shown);
}
