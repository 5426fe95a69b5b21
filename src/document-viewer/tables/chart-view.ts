import { Chart as Canvas, registerables } from "chart.js";
import { chartOptions, type Look } from "./chart-options.ts";
import type { Chart } from "./drawings.ts";

Canvas.register(...registerables);

interface Drawn {
  canvas: HTMLCanvasElement;
  chart: Chart;
}

/** The charts on the page, by the element that they fill. */
const drawn = new Map<Element, Drawn>();
const sizes = new ResizeObserver((entries) => {
  drawSoon(entries.map(({ target }) => target));
});
new MutationObserver(() => drawSoon(drawn.keys())).observe(document.documentElement, {
  attributeFilter: ["data-theme", "style"],
});

/** Draws a chart that fills an element, and again when that or the colours of the page change. */
export function drawChart(frame: Element, chart: Chart, canvas: HTMLCanvasElement): void {
  drawn.set(frame, { canvas, chart });
  sizes.observe(frame);
}

const waiting = new Set<Element>();

/** Draws one chart after the other, so that the page answers in between. */
function drawSoon(frames: Iterable<Element>): void {
  if (waiting.size === 0) requestAnimationFrame(drawNext);
  for (const frame of frames) waiting.add(frame);
}

function drawNext(): void {
  const [frame] = waiting;
  if (!frame) return;
  waiting.delete(frame);
  if (waiting.size > 0) requestAnimationFrame(drawNext);
  draw(frame);
}

function draw(frame: Element): void {
  const { canvas, chart } = drawn.get(frame) ?? {};
  if (!canvas || !chart) return;
  Canvas.getChart(canvas)?.destroy();
  const size = { width: frame.clientWidth, height: frame.clientHeight };
  if (frame.isConnected) {
    new Canvas(Object.assign(canvas, size), chartOptions(chart, look(), size));
  } else {
    sizes.unobserve(frame);
    drawn.delete(frame);
  }
}

function look(): Look {
  const style = getComputedStyle(document.documentElement);
  const value = (name: string) => style.getPropertyValue(name).trim();
  return {
    ...{ text: value("--text"), muted: value("--text-2"), line: value("--line"), page: value("--page") },
    series: value("--series").split(/\s*,\s*/),
    font: value("--document-font-ui") || "system-ui, sans-serif",
  };
}
